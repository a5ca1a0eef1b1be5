// Finds and reads print templates, among them this generator's own.
#include <cstdio>
#include <string_view>

#include "flatfile/legacy/template_print.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/print_template.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/settings/command_line.h"
#include "runtime/settings/config_values.h"

namespace quorl {

namespace {

// Identifiers in words: "embl locus HSABC, accession X12345". There are two sets of these: "Std..."
// and, with the version behind the accession, "Version...". KIND and ACCESSION stand for what
// differs.
constexpr std::string_view kIdTemplates = R"asn(
  { name "KINDTextSeqId" , format { asn1 "Textseq-id" , form block { separator " " , components {
      { asn1 "Textseq-id.name" , prefix "locus " , form text { } } ,
      ACCESSION ,
      { asn1 "Textseq-id.release" , prefix "release " , form text { } } } } } } ,
  { name "KINDEmblSeqId" , format { asn1 "Textseq-id" , form block { separator ", " , components {
      { asn1 "Textseq-id.name" , prefix "locus " , form text { } } ,
      { asn1 "Textseq-id" , form block { separator " " , components {
          ACCESSION ,
          { asn1 "Textseq-id.release" , prefix "release " , form text { } } } } } } } } } ,
  { name "KINDSeqId" , format { asn1 "Seq-id" , form block { components {
      { asn1 "Seq-id.local" , form use-template "ObjectId" } ,
      { asn1 "Seq-id.mardeck" , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.embl" , prefix "embl " , form use-template "KINDEmblSeqId" } ,
      { asn1 "Seq-id.pir" , prefix "UniProtKB: " , suffix ";" ,
        form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.swissprot" , prefix "UniProtKB: " , suffix ";" ,
        form use-template "SwissProtSeqId" } ,
      { asn1 "Seq-id.other" , prefix "TOVLITH: " , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.kx" , prefix "kx: " , form text { } } ,
      { asn1 "Seq-id.ddbj" , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.prf" , prefix "prf: " , suffix ";" , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.pdb" , prefix "pdb: " , suffix ";" , form use-template "PdbSeqId" } ,
      { asn1 "Seq-id.tpv" , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.tpe" , form use-template "KINDTextSeqId" } ,
      { asn1 "Seq-id.tpd" , form use-template "KINDTextSeqId" } } } } } ,
)asn";
// Takes the place of ACCESSION in the "Std" set. It is a single component without a comma, because
// kIdTemplates already has the comma behind the placeholder.
constexpr std::string_view kAccession =
    R"asn({ asn1 "Textseq-id.accession" , prefix "accession " , form text { } })asn";
// The counterpart for the "Version" set: a block without a separator, whose second part brings its
// own ".", so accession X12345 with version 2 reads "accession X12345.2". Like kAccession it has
// to stay one component with no comma at its end.
constexpr std::string_view kAccessionVersion =
    R"asn({ asn1 "Textseq-id" , prefix "accession " , form block { components {
          { asn1 "Textseq-id.accession" , form text { } } ,
          { asn1 "Textseq-id.version" , prefix "." , form text { } } } } })asn";

// Templates without placeholders, which are needed only once. Both id sets refer by name to
// "ObjectId", "SwissProtSeqId" and "PdbSeqId" here, and "StdBioseqId" refers back to
// "VersionSeqId", so a renamed template must be changed in all these places. In a raw string "\n"
// stays a backslash and an n, which TextWriter in template_print.cpp turns into a line break. A
// printfunc must be a name that user_text there knows, or its value comes out empty.
constexpr std::string_view kOtherTemplates = R"asn(
  { name "ObjectId" , format { asn1 "Object-id" , form block { components {
      { asn1 "Object-id.id" , form text { } } ,
      { asn1 "Object-id.str" , form text { } } } } } } ,
  { name "SwissProtSeqId" , format { asn1 "Textseq-id" ,
    form block { separator ", " , components {
      { asn1 "Textseq-id.name" , prefix "locus " , form text { } } ,
      { asn1 "Textseq-id" , form block { separator "; " , components {
          { asn1 "Textseq-id.accession" , prefix "accession " , form text { } } ,
          { asn1 "Textseq-id.release" , prefix "release " , form text { } } } } } } } } } ,
  { name "PdbSeqId" , format { asn1 "PDB-seq-id" , form block { separator ", " , components {
      { asn1 "PDB-seq-id.mol" , prefix "molecule " , form text { } } ,
      { asn1 "PDB-seq-id.chain" , prefix "chain " , form text { } } ,
      { asn1 "PDB-seq-id.rel" , prefix "release " ,
        form user { printfunc "StdDatePrint" } } } } } } ,
  { name "StdBioseqId" , format { asn1 "Bioseq" , form block { separator " " , components {
      { asn1 "Bioseq.id.E" , form use-template "VersionSeqId" } } } } } ,
  { name "TableIdPrintProcStdBioseqId" , format { asn1 "Bioseq" ,
    form block { separator " " , components {
      { asn1 "Bioseq.id.E" , form use-template "VersionSeqId" } } } } } ,
  { name "ReferenceSeqId" , format { asn1 "Seq-id" , form block { components {
      { asn1 "Seq-id.mardeck" , prefix "mardeck " , form use-template "Accession" } ,
      { asn1 "Seq-id.embl" , prefix "embl " , form use-template "Accession" } ,
      { asn1 "Seq-id.pir" , prefix "UniProtKB " , form use-template "Accession" } ,
      { asn1 "Seq-id.swissprot" , prefix "UniProtKB " , form use-template "Accession" } ,
      { asn1 "Seq-id.kx" , prefix "kx: " , form text { } } ,
      { asn1 "Seq-id.ddbj" , prefix "ddbj " , form use-template "Accession" } ,
      { asn1 "Seq-id.prf" , prefix "prf " , form use-template "Accession" } } } } } ,
  { name "Accession" , format { asn1 "Textseq-id" , form block { components {
      { asn1 "Textseq-id.accession" , form text { } } ,
      { asn1 "Textseq-id.version" , prefix "." , form text { } } } } } } ,
  { name "StdPirBlock" , format { asn1 "PIR-block" , form block { separator ";\n" , components {
      { asn1 "PIR-block.host" , prefix "host:" , form text { } } ,
      { asn1 "PIR-block.source" , prefix "source: " , form text { } } ,
      { asn1 "PIR-block.summary" , prefix "summary: " , form text { } } ,
      { asn1 "PIR-block.genetic" , prefix "genetic: " , form text { } } ,
      { asn1 "PIR-block.includes" , prefix "includes: " , form text { } } ,
      { asn1 "PIR-block.placement" , prefix "placement: " , form text { } } ,
      { asn1 "PIR-block.superfamily" , prefix "superfamily: " , form text { } } ,
      { asn1 "PIR-block.cross-reference" , prefix "xref: " , form text { } } ,
      { asn1 "PIR-block.date" , prefix "PIR dates: " , form text { } } ,
      { asn1 "PIR-block.had-punct" , form boolean { true "punctuation in sequence" } } ,
      { asn1 "PIR-block.seqref" , prefix "xrefs: " , form block { separator ", " , components {
          { asn1 "PIR-block.seqref.E" , form use-template "ReferenceSeqId" } } } } } } } } ,
  { name "StdPRFBlock" , format { asn1 "PRF-block" , form block { separator ";\n" , components {
      { asn1 "PRF-block.extra-src.host" , prefix "host:" , form text { } } ,
      { asn1 "PRF-block.extra-src.part" , prefix "part: " , form text { } } ,
      { asn1 "PRF-block.extra-src.state" , prefix "state: " , form text { } } ,
      { asn1 "PRF-block.extra-src.strain" , prefix "strain: " , form text { } } ,
      { asn1 "PRF-block.extra-src.taxon" , prefix "taxonomy: " , form text { } } } } } } ,
  { name "StdPDBBlock" , format { asn1 "PDB-block" , form block { separator ";\n" , components {
      { asn1 "PDB-block.deposition" , prefix "deposition: " ,
        form user { printfunc "StdDatePrint" } } ,
      { asn1 "PDB-block.class" , prefix "class: " , form text { } } ,
      { asn1 "PDB-block.source" , prefix "source: " , form block { separator ", " , components {
          { asn1 "PDB-block.source.E" , form text { } } } } } ,
      { asn1 "PDB-block.exp-method" , prefix "Exp. method: " , form text { } } ,
      { asn1 "PDB-block.replace.ids" , prefix "ids replaced: " ,
        form block { separator ", " , components {
          { asn1 "PDB-block.replace.ids.E" , form text { } } } } } ,
      { asn1 "PDB-block.replace.date" , prefix "replacement date: " ,
        form user { printfunc "StdDatePrint" } } } } } }
)asn";

// Replaces every occurrence in place. The search goes on behind the inserted text, so a
// replacement that contains old_text is not replaced again. old_text must not be empty, since find
// would then match again and again without end.
void replace_all(std::string& text, std::string_view old_text, std::string_view new_text) {
  for (size_t at = 0; (at = text.find(old_text, at)) != text.npos; at += new_text.size()) {
    text.replace(at, old_text.size(), new_text);
  }
}

// Makes one set out of the shared pattern. With the kind "Std", "KINDTextSeqId" becomes
// "StdTextSeqId" both where it is defined and where use-template names it, so the references stay
// within their own set.
std::string id_templates(std::string_view kind, std::string_view accession) {
  std::string text(kIdTemplates);
  replace_all(text, "KIND", kind);
  replace_all(text, "ACCESSION", accession);
  return text;
}

// Puts the whole set together as ASN.1 value notation. The order matters: each id set ends with a
// comma and kOtherTemplates does not, so the latter has to come last, before the closing brace.
std::string flatfile_templates() {
  return "PrintTemplateSet ::= {" + id_templates("Std", kAccession) +
         id_templates("Version", kAccessionVersion) + std::string(kOtherTemplates) + "}\n";
}

// Closes the stream whether or not the reading succeeded, so callers must not use or close it
// afterwards.
bool read_set(AsnIo* stream) {
  const bool read = PrintTemplateSetAsnRead(stream);
  AsnIoClose(stream);
  return read;
}

// Tests by opening the file, so one that exists but may not be read counts as not there.
bool is_readable(const std::string& path) {
  std::FILE* file = std::fopen(path.c_str(), "r");
  if (file) std::fclose(file);
  return file;
}

// Where a template file stands; empty when there is none.
std::string template_path(std::string name) {
  // The places are tried in a fixed order: a name with a slash as it stands, then the program's
  // own folder, then the configured data folder.
  if (name.empty()) name = "prt.prt";
  // Returned without a test; the callers find out whether the file can be read.
  if (name.find('/') != name.npos) return name;
  char folder[4096] = "";
  Qel_ProgramPath(folder, sizeof folder);
  const std::string program = folder;
  // Keeps the program's path up to its last slash: "/opt/bin/tool" and "prt.prt" give
  // "/opt/bin/prt.prt". Without a slash rfind gives npos, npos + 1 wraps to 0, and the bare name
  // is left, which is then sought in the working directory.
  const std::string beside = program.substr(0, program.rfind('/') + 1) + name;
  if (is_readable(beside)) return beside;
  // The buffer can be used again because program holds its own copy. This is the one way to an
  // empty result: no data folder could be found.
  if (!Qel_FindPath("zorv", "ZORV", "DATA", folder, sizeof folder)) return "";
  std::string path = folder;
  if (!path.ends_with('/')) path += '/';
  // Not tested either, so a path can come back for a file that is not there.
  return path + name;
}

}  // namespace

bool PrintTemplateSetLoad(const char* name) {
  // A null name is treated like an empty one, and template_path turns both into "prt.prt".
  const std::string path = template_path(name ? name : "");
  if (path.empty()) {
    // An empty path points to the configuration and not to a single file, so it gets a message of
    // its own.
    post_error("templates", SEV_ERROR, 67, 1,
               "FindPath failed in PrintTemplateSetLoad - zorv configuration file missing or "
               "incorrect");
    return false;
  }
  AsnIo* stream = is_readable(path) ? AsnIoOpen(path.c_str(), "r") : nullptr;
  // When a file opens but its content cannot be read as templates, the result is false and neither
  // message is posted here.
  if (stream) return read_set(stream);
  post_error("templates", SEV_ERROR, 67, 1, "Couldn't open [%s]", path.c_str());
  return false;
}

// A file on disk goes before the given text, so templates can be replaced without a new build. The
// text is used when the file is missing, cannot be opened or cannot be read.
bool PrintTemplateSetLoadEx(const char* name, const char* text) {
  // With no text to fall back on, this is the plain load, which posts an error when it finds no
  // file.
  if (!text || !*text) return PrintTemplateSetLoad(name);
  const std::string path = template_path(name ? name : "");
  // A missing file is no error here, so nothing is posted and control goes on to the text.
  if (!path.empty() && is_readable(path)) {
    AsnIo* stream = AsnIoOpen(path.c_str(), "r");
    if (stream && read_set(stream)) return true;
  }
  // The memory stream has a closing call of its own, so read_set, which ends with AsnIoClose, is
  // not used for it.
  AsnIoMem* memory = AsnIoMemOpen("r", text, std::string_view(text).size());
  const bool read = PrintTemplateSetAsnRead(memory->stream);
  AsnIoMemClose(memory);
  return read;
}

void load_flatfile_templates() {
  // A local static is initialised on the first call only, even when several threads arrive
  // together. A failed load is not tried again, and callers are not told of it.
  static const bool loaded = [] {
    // The templates name types such as Bioseq and Seq-id in their asn1 paths; these two loads run
    // before the templates are read.
    SeqEntryLoad();
    SubmitAsnLoad();
    // The temporary string lives until the end of this statement, which is long enough because the
    // text is read before the call returns.
    return PrintTemplateSetLoadEx("doz2az.prt", flatfile_templates().c_str());
  }();
  (void)loaded;
}

}  // namespace quorl
