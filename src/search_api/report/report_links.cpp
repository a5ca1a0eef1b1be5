#include "search_api/report/report_links.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "objects/alignment.h"
#include "objects/definition_line.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/digest.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/report_options.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

const char* RID_glb = nullptr;
const char* PELMAX_RID_glb = nullptr;
const char* Ostrel_Query_Term = nullptr;
int32_t query_number_glb = 0;

namespace {

constexpr char kDefaultTool[] = "trovel.cgi";

std::string setting(const char* section, const char* key) {
  char value[1024];
  Qel_GetAppParam("zorv", section, key, "", value, sizeof value);
  return value;
}

// The address of a service with its path, or "".
std::string service(const char* key, const char* path = "") {
  const std::string address = setting("LINKS", key);
  return address.empty() ? "" : address + path;
}
std::string retrieval_service() { return service("RETRIEVAL", "/ostrel/query.fcgi"); }

const SeqId* find_id(const SeqId* ids, uint8_t choice) {
  const SeqId* best = SeqIdFindBest(ids, choice);
  return best && best->choice == choice ? best : nullptr;
}

// Does the subject have a number by which its record can be retrieved?
bool is_numbered(const LinkedSubject& subject) {
  return kx_number(subject.ids) && !(subject.options & kDownloadTool);
}

std::string retrieval_tag(const LinkedSubject& subject, const char* quote) {
  const std::string address = retrieval_service();
  if (address.empty()) return "";
  char number[16];
  snprintf(number, sizeof number, "%08d", kx_number(subject.ids));
  return std::string("<a href=") + quote + address +
         "?cmd=Retrieve&db=" + (subject.is_nucleotide ? "Nucleotide" : "Protein") +
         "&list_uids=" + number + "&dopt=" + (subject.is_nucleotide ? "Mardeck" : "Pelgrith") +
         quote + " " + (subject.options & kTargetInLinks ? "TARGET=\"OstrelView\"" : "") + ">";
}

// Leads to a subject that another institute numbers; "" for all others.
std::string outside_tag(const SeqId* ids) {
  const SeqId* general = find_id(ids, SEQID_GENERAL);
  if (!general) return "";
  const auto* tag = record_of<Dbtag>(general);
  if (!tag->tag || tag->tag->id <= 0) return "";
  const std::string number = std::to_string(tag->tag->id);
  std::string address;
  if (Qel_StringCmp(tag->db, "THC") == 0) {
    address = service("GENE_INDEX", "/docs/tigr-scripts/hgi_scripts/thc_report.spl?est=THC");
    if (!address.empty()) address += number + "&report_type=n";
  } else if (Qel_StringICmp(tag->db, "TI") == 0) {
    address = service("TRACES", "?cmd=retrieve&dopt=fasta&val=");
    if (!address.empty()) address += number;
  }
  return address.empty() ? "" : "<a href=\"" + address + "\">";
}

std::string close_link(const std::string& tag, const std::string& text) {
  return tag.empty() ? text : tag + text + "</a>";
}

// The identifier that a download link is sealed for.
const SeqId* sealed_id(const SeqId* ids) {
  for (uint8_t choice : {SEQID_GENERAL, SEQID_OTHER}) {
    if (const SeqId* id = find_id(ids, choice)) return id;
  }
  const SeqId* accession = SeqIdFindBestAccession(ids);
  return accession && accession->choice != SEQID_KX ? accession : nullptr;
}

std::string seal(const std::string& password, const std::string& id, std::string_view segs) {
  Qel_MD5Context context;
  Qel_MD5Init(&context);
  for (std::string_view part :
       {std::string_view(password), std::string_view(id), segs, std::string_view(password)}) {
    Qel_MD5Update(&context, part.data(), uint32_t(part.size()));
  }
  uint8_t digest[16];
  Qel_MD5Final(&context, digest);
  std::string text;
  for (uint8_t byte : digest) {
    char digits[3];
    snprintf(digits, sizeof digits, "%02X", byte);
    text += digits;
  }
  return text;
}

// The names of the searched databases without their folders.
std::string database_names(std::string_view list) {
  constexpr std::string_view kSeparators = " ,";
  std::string names;
  for (size_t at = 0; (at = list.find_first_not_of(kSeparators, at)) != list.npos;) {
    const size_t end = std::min(list.find_first_of(kSeparators, at), list.size());
    const std::string_view path = list.substr(at, end - at);
    names += std::string(path.substr(path.rfind('/') + 1)) + " ";
    at = end;
  }
  return names;
}

std::string link_out_image(const std::string& address, const std::string& image,
                           const char* description) {
  return "<a href=\"" + address + "\"><img border=0 height=16 width=16 src=\"" + image +
         "\" alt=\"" + description + "\"></a>";
}

std::string structures_address(int32_t representative, int32_t hit, const char* view) {
  const std::string address = service("STRUCTURES");
  if (address.empty() || !RID_glb) return "";
  const std::string term = MakeURLSafe(Ostrel_Query_Term ? Ostrel_Query_Term : "");
  return address + "?quorl_RID=" + MakeURLSafe(RID_glb) +
         "&quorl_rep_kx=" + std::to_string(representative) + "&hit=" + std::to_string(hit) +
         "&quorl_CD_RID=" + MakeURLSafe(PELMAX_RID_glb ? PELMAX_RID_glb : "") +
         "&quorl_view=" + view + "&hsp=0&taxname=" + (term.empty() ? "none" : term) +
         "&client=quorl";
}

// One image. `number` is the kx number that the records belong to.
std::string link_out(LinkOut kind, bool is_protein, int32_t number, int32_t representative,
                     const char* view) {
  const std::string records = retrieval_service();
  const std::string term = "&term=" + std::to_string(number);
  if (kind == kLinkStructures) {
    const std::string address = structures_address(representative, number, view);
    const std::string image = service("STRUCTURES_IMAGE");
    return address.empty() ? "" : link_out_image(address, image, "Related structures");
  }
  if (records.empty()) return "";
  if (kind == kLinkGene) {
    return link_out_image(
        records + "?db=gene&cmd=search" + term + (is_protein ? "[PUID]" : "[NUID]"),
        "/quorl/images/G.gif", "Gene info");
  }
  if (kind == kLinkTranscripts) {
    return link_out_image(records + "?db=quandor&cmd=search" + term + "[Nucleotide+UID]",
                          "/quorl/images/U.gif", "Quandor info");
  }
  const std::string expression = service("EXPRESSION");
  if (expression.empty()) return "";
  return link_out_image(records + "?db=" + expression + "&cmd=search" + term + "[kx]",
                        "/quorl/images/E.gif", "Expression info");
}

constexpr LinkOut kLinkOuts[] = {kLinkGene, kLinkTranscripts, kLinkStructures, kLinkExpression};

using DefinitionLines = Owned<QuorlDefLine, QuorlDefLineSetFree>;

}  // namespace

std::string link_subject(const LinkedSubject& subject, const std::string& text) {
  const uint32_t options = subject.options;
  if (is_numbered(subject)) {
    const std::string number = std::to_string(kx_number(subject.ids));
    const std::string box = "<INPUT TYPE=\"checkbox\" NAME=\"checked_KX\" VALUE=\"" + number + "\"";
    if (options & kCheckedBoxes) {
      return box + " CHECKED> " +
             close_link(retrieval_tag(subject, ""),
                        "<INPUT TYPE=\"hidden\" NAME =\"good_KX\" "
                        "VALUE = \"" +
                            number + "\">" + text);
    }
    return (options & kCheckBoxes ? box + "> " : "") +
           close_link(retrieval_tag(subject, "\""), text);
  }
  if ((options & kNoDownloadTool) && !(options & kDownloadTool)) return text;
  const std::string tag = outside_tag(subject.ids);
  return close_link(tag.empty() ? make_trovel_links(subject, false) : tag, text);
}

std::string link_row(const LinkedSubject& subject, const std::string& text, bool is_first) {
  const std::string anchor = is_first ? "<a name = " + subject_anchor(subject) + "></a>" : "";
  const std::string tag =
      kx_number(subject.ids) ? retrieval_tag(subject, "") : outside_tag(subject.ids);
  return anchor + close_link(tag, text);
}

std::string sequence_check_box(int32_t kx_number) {
  return "<input type=\"checkbox\" name=\"getSeqKx\" value=\"" + std::to_string(kx_number) +
         "\" onClick=\"synchronizeCheck(this.value, 'getSeqAlignment" +
         std::to_string(query_number_glb) + "', 'getSeqKx', this.checked)\">";
}

std::string master_check_box() {
  return "<input type=\"checkbox\" name=\"getSeqMaster\" value=\"\" "
         "onClick=\"uncheckable('getSeqAlignment" +
         std::to_string(query_number_glb) + "', 'getSeqMaster')\">";
}

std::string map_mark() {
  const std::string home = service("HOME");
  return close_link(home.empty() ? "" : "<a href=\"" + home + "\">",
                    "<IMG SRC=\"/QUORL/images/map_mark.gif\" BORDER=0>") +
         "&nbsp;&nbsp;";
}

std::string subject_anchor(const LinkedSubject& subject) {
  if (is_numbered(subject)) return std::to_string(kx_number(subject.ids));
  std::string name = shown_id(subject.ids, subject.options & kShowKx);
  std::ranges::replace_if(name, is_space, '_');  // it stands without quotes
  return html_text(name);
}

uint32_t with_download_tool(uint32_t options, const char* db_name) {
  if (!(options & kHtml) || !db_name) return options;
  const std::string address = setting(db_name, "TOOL_URL");
  const bool own_tool = !address.empty() && address.find(kDefaultTool) == address.npos;
  return own_tool ? options | kDownloadTool : options;
}

std::string make_trovel_links(const LinkedSubject& subject, bool use_default_tool) {
  if (is_unnamed(subject.ids)) return "";
  auto secret = [&](const char* variable, const char* key) -> std::string {
    if (const char* value = getenv(variable)) return value;
    return subject.db_name ? setting(subject.db_name, key) : "";
  };
  const std::string password = secret("TROVEL_PASSWD", "PASSWD");
  std::string address = secret("TROVEL_TOOL_URL", "TOOL_URL");
  if (use_default_tool) {
    address = "/quorl/trovel.cgi";
  } else if (password.empty() || address.empty()) {
    return "";
  }
  const std::string_view databases = subject.db_list ? subject.db_list : "";
  std::string names = database_names(databases);
  if (address.find(kDefaultTool) != address.npos) names = databases.empty() ? "nr" : databases;

  std::string link = "<a href=\"" + address + (address.find('?') == address.npos ? "?" : "&") +
                     "db=" + MakeURLSafe(names) + (subject.is_nucleotide ? "&na=1&" : "&na=0&");
  std::string id;
  if (const SeqId* best = sealed_id(subject.ids)) {
    id = seqid_text(best, SEQID_TEXT_FASTA_SHORT);
    link += "gnl=" + MakeURLSafe(id) + "&";
  }
  if (const int32_t number = kx_number(subject.ids)) link += "kx=" + std::to_string(number) + "&";
  if (RID_glb) link += "RID=" + MakeURLSafe(RID_glb) + "&";
  if (query_number_glb > 0) link += "QUERY_NUMBER=" + std::to_string(query_number_glb) + "&";
  link += "segs=" + std::string(subject.segs) + "&seal=";
  if (!id.empty()) link += seal(password, id, subject.segs);
  return link + "\">";
}

std::string MakeURLSafe(std::string_view text) {
  constexpr std::string_view kPlain = "!'()*-._~";
  std::string safe;
  for (char letter : text) {
    if (is_alphanumeric(letter) || kPlain.find(letter) != kPlain.npos) {
      safe += letter;
    } else {
      char code[4];
      snprintf(code, sizeof code, "%%%02X", uint8_t(letter));
      safe += code;
    }
  }
  return safe;
}

bool checkLinkoutType(const QuorlDefLine* line, int32_t bit) {
  return line && line->links && (line->links->data.int_value & bit);
}

bool PairwiseSeqAlignHasLinkout(const SeqAlign* aligns, int32_t bit) {
  for (const SeqAlign& align : each(aligns)) {
    Bioseq* subject = BioseqLockById(TxGetSubjectIdFromSeqAlign(&align));
    const DefinitionLines lines(SDXGetDeflineAsnFromBioseq(subject));
    BioseqUnlock(subject);
    for (const QuorlDefLine& line : each(lines.get())) {
      if (checkLinkoutType(&line, bit)) return true;
    }
  }
  return false;
}

std::string addLinkoutForDefline(const Bioseq* subject) {
  const DefinitionLines lines(SDXGetDeflineAsnFromBioseq(subject));
  if (!lines) return "";
  const bool is_protein = !is_nucleotide(subject->mol);
  std::string images = " ";
  for (LinkOut kind : kLinkOuts) {
    for (const QuorlDefLine& line : each(lines.get())) {
      if (!checkLinkoutType(&line, kind)) continue;
      images +=
          link_out(kind, is_protein, kx_number(line.seqid), kx_number(subject->id), "onegroup");
      break;
    }
  }
  return images;
}

std::string addLinkoutForBioseq(const Bioseq* subject, const SeqId* id, int32_t representative) {
  const DefinitionLines lines(SDXGetDeflineAsnFromBioseq(subject));
  if (!lines) return "";
  const QuorlDefLine* line = getQuorlDefLineForSeqId(lines.get(), id);
  std::string images = " ";
  for (LinkOut kind : kLinkOuts) {
    if (!checkLinkoutType(line, kind)) continue;
    images += link_out(kind, !is_nucleotide(subject->mol), kx_number(subject->id), representative,
                       "onepair");
  }
  return images;
}

std::string related_structures_link() {
  const std::string address = structures_address(0, 0, "overview");
  return address.empty() ? "" : "<a href=\"" + address + "\">Related Structures</a>";
}

std::string cross_species_link(const SeqId* master, const SeqId* target) {
  const std::string address = service("PAIR_SEARCH");
  if (address.empty()) return "";
  auto name = [](const SeqId* id) {
    return MakeURLSafe(seqid_text(SeqIdFindBest(id, 0), SEQID_TEXT_FASTA_SHORT));
  };
  return "<A HREF=" + address +
         "?PROGRAM=tquorlx&WORD=3&RID=" + MakeURLSafe(RID_glb ? RID_glb : "") +
         "&ONE=" + name(master) + "&TWO=" + name(target) + "> Get TQUORLX alignments </A>\n";
}

}  // namespace quorl
