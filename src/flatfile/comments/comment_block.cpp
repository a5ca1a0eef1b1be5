// The COMMENT block: a paragraph for each thing that is to be said of the whole record.
#include <algorithm>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/comments/comment_text.h"
#include "flatfile/comments/sentences.h"
#include "flatfile/comments/tracking.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/annotation.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "record_utils/texts.h"
#include "runtime/text/text.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {

namespace {

// Two sorts of block share this type. Most arrive with their text finished by add_by; those of
// add_descriptors carry just an item, and their empty text tells FormatCommentBlock to read that
// item.
struct FFCommentBlock : FFBlock {
  explicit FFCommentBlock(bool is_first) : FFBlock(BLOCK_COMMENT), is_first(is_first) {}
  bool is_first;      // comment of the page, which has the label
  std::string plain;  // what a finished one says, for the exchange record
};

// Both the builder and FormatCommentBlock open their paragraphs here, so a comment looks the same
// whichever of them writes it. Label and separator go to the first one alone.
Paragraph comment_paragraph(const FFJob& job, bool is_first) {
  return job.FFStartPrint(
      {.label = is_first ? "COMMENT" : "", .code = "CC", .separator = is_first});
}

// What the identifiers of a sequence tell of it.
struct IdFacts {
  // Points into the sequence's own list of identifiers, so it is good as long as the record is. It
  // stays null unless note_wgs meets a number of nothing but zeros.
  const TextSeqId* wgs_master = nullptr;
  const ObjectId *local = nullptr, *file = nullptr;
  // Stays 0 when the sequence has no such identifier; names_number then matches nothing.
  int32_t number = 0;
  bool is_wgs = false, database = false, old_accession = false, reference_collection = false;
};

// A gap of length 0 doesn't count. The order of the two tests matters: a piece is read as a
// literal only after IsDeltaSeqGap has accepted it.
bool holds_gap(const Bioseq& sequence) {
  if (sequence.repr != REPR_DELTA || sequence.seq_ext_type != SEQEXT_DELTA) return false;
  const auto pieces = each(static_cast<const DeltaSeq*>(sequence.seq_ext));
  return std::any_of(pieces.begin(), pieces.end(), [](const DeltaSeq& piece) {
    return IsDeltaSeqGap(&piece) && record_of<SeqLit>(&piece)->length > 0;
  });
}

// Lets add_history drop a change that names the sequence itself. Without the test for a positive
// number, a sequence that has none would match an identifier holding 0.
bool names_number(const SeqId* ids, int32_t number) {
  const auto all = each(ids);
  return number > 0 && std::any_of(all.begin(), all.end(), [&](const SeqId& id) {
           return id.choice == SEQID_KX && id.data.int_value == number;
         });
}

class CommentBuilder {
 public:
  explicit CommentBuilder(FFWork& work) : work_(work), job_(work.job), sequence_(work.bioseq) {}

  // The order of the calls is the order of the paragraphs, and later steps rest on earlier ones.
  // look_at_user_objects must run before the identifiers, as add_for_reference_id reads
  // has_status_, build_ and encode_. The whole loop over the identifiers must end before the steps
  // that read ids_.
  void build() {
    look_at_user_objects();
    for (const SeqId& id : each(sequence_->id)) add_for_id(id);
    add_own_names();
    add_user_objects();
    if (ids_.is_wgs && holds_gap(*sequence_)) {
      add("The strings of n's in this record represent gaps between contigs or uncallable bases.");
    }
    add_history();
    add_wgs_master();
    add_old_source();
    add_descriptors();
    add_structured_comments();
    add_molecule_facts();
    add_annotation_comments();
  }

 private:
  // Runs the writer at once, so the callers' lambdas may capture their locals by reference. A
  // block is added even if the writer wrote nothing; callers therefore check that there is
  // something to say first.
  template <class Write>
  void add_by(const ItemRef& item, Write write) {
    Paragraph text = comment_paragraph(job_, is_first_);
    // Taken after the paragraph has been opened, so that the exchange record gets the writer's
    // words without the label before them.
    const size_t start = text.size();
    write(text);
    auto block = std::make_unique<FFCommentBlock>(is_first_);
    if (work_.exchange()) block->plain = text.text().substr(start);
    block->item = item;
    block->text = text.FFEndPrint();
    // Cleared only after the writer has run, because add_structured_comments asks inside its
    // writer whether its paragraph is the first.
    is_first_ = false;
    Asn2vqAddBlock(work_, std::move(block));
  }
  void add(std::string_view sentence) {
    add_by({}, [&](Paragraph& text) { text.add(sentence); });
  }

  void look_at_user_objects();
  void add_for_id(const SeqId& id);
  void add_for_reference_id(const TextSeqId& id);
  // A contig of a genome project; the number behind its prefix is 0 for the project itself.
  void note_wgs(const TextSeqId& id, size_t prefix) {
    // With prefix 6, "ABCD01000000" leaves "000000" and becomes the master, while "ABCD01000123"
    // leaves "000123" and marks the sequence as a contig and no more.
    ids_.is_wgs = true;
    if (view(id.accession).find_first_not_of('0', prefix) == std::string_view::npos) {
      ids_.wgs_master = &id;
    }
  }
  void add_own_names();
  void add_user_objects();
  void add_history();
  void add_wgs_master();
  void add_old_source();
  void add_descriptors();
  void add_structured_comments();
  void add_molecule_facts();
  void add_annotation_comments();

  FFWork& work_;
  const FFJob& job_;
  Bioseq* sequence_;
  bool is_first_ = true;
  IdFacts ids_;
  bool has_status_ = false;
  GenomeBuild build_;
  // Points to a descriptor of the record; when several objects fit, the last one visited stays.
  const UserObject* encode_ = nullptr;
};

// Gathers what add_for_reference_id has to know before it picks a sentence. The status is only
// noted here; its paragraph comes later, from add_user_objects.
void CommentBuilder::look_at_user_objects() {
  build_ = genome_build(sequence_);
  each_descriptor<UserObject>(sequence_, DESCR_USER, [&](const UserObject& object, const ItemRef&) {
    has_status_ |= GetStatusForRefTrack(object) != nullptr;
    if (is_type(object, "ENCODE")) encode_ = &object;
  });
}

// Chooses by the first three letters of the accession, and at most one paragraph comes of it. The
// branches for the known prefixes all return, so the test of the length at the end sees other
// accessions only.
void CommentBuilder::add_for_reference_id(const TextSeqId& id) {
  const std::string_view accession = view(id.accession);
  const std::string_view kind = accession.substr(0, 3);
  const bool is_contig = kind == "NT_" || kind == "NW_";
  if (kind == "NC_" || is_contig) {
    if (is_contig && encode_) {
      return add_by({}, [&](Paragraph& text) {
        text.add(kReferenceCollection).add(":  This record was provided by the ");
        text.add_link(page_address(job_, Page::encode), "ENCODE").add(" project.");
        const std::string sentence = GetEncodeString(*encode_, sequence_);
        if (!sentence.empty()) text.add("  ").FFAddOneString(sentence, Tildes::to_newline);
      });
    }
    const bool has_build = has_text(build_.number);
    // A status gets its own paragraph in add_user_objects, so none is written here. An "NC_"
    // record without a build has nothing to tell, whereas a contig without one still gets the
    // general sentence below.
    if (has_status_ || (!is_contig && !has_build)) return;
    return add_by({}, [&](Paragraph& text) {
      text.add("GENOME ANNOTATION ");
      add_collection(job_, text);
      text.add(is_contig ? ":  " : ": ");
      // Leaves the writer, not just the branch: the sentence on derived contigs and the "Also see"
      // lines are for contigs without a build.
      if (has_build) return add_build_sentence(job_, text, build_);
      text.add("ZORV contigs are derived from assembled genomic sequence data.");
      add_also_see(job_, text);
    });
  }
  if (kind == "XP_" || kind == "XM_" || kind == "XR_" || kind == "ZP_") {
    const ModelEvidence evidence = GetAnnotationComment(sequence_);
    if (evidence.contig.empty()) return;
    return add_by({},
                  [&](Paragraph& text) { add_model_sentence(job_, text, sequence_, evidence); });
  }
  // Nine characters go before the number, so "NZ_ABCD01000000" is judged by its last six digits.
  if (accession.size() == 15) note_wgs(id, 9);
}

// Some identifiers add a paragraph on the spot, others just leave facts in ids_ for the later
// steps. A sequence may have several, and the flags are never taken back by a later one.
void CommentBuilder::add_for_id(const SeqId& id) {
  if (id.choice == SEQID_KX) ids_.number = id.data.int_value;
  if (id.choice == SEQID_LOCAL) ids_.local = record_of<ObjectId>(&id);
  if (id.choice == SEQID_GENERAL) {
    const auto& tag = *record_of<Dbtag>(&id);
    if (tag.tag && view(tag.db) == "GSDB") add("GSDB:S:" + std::to_string(tag.tag->id) + ".");
    if (tag.tag && view(tag.db) == "ZORVFILE") ids_.file = tag.tag;
  }
  const TextSeqId* text = text_id(&id);
  if (!text) return;
  if (id.choice == SEQID_OTHER) {
    ids_.reference_collection = true;
    return add_for_reference_id(*text);
  }
  if (!is_international(id.choice)) return;
  ids_.database = true;
  const std::string_view accession = view(text->accession);
  // Six characters go before the number here, which leaves six digits of an accession of 12 and
  // seven of one of 13.
  if (accession.size() == 12 || accession.size() == 13) note_wgs(*text, 6);
  // True for a six-character accession whose first letter is J, K, L or M, such as "L12345", and
  // only in the database style. add_old_source depends on it.
  ids_.old_accession |=
      job_.database_style && accession.size() == 6 && accession.find_first_of("JKLM") == 0;
}

// The names that submitters gave.
void CommentBuilder::add_own_names() {
  // Needs the facts of all identifiers, since the one that sets the database flag may stand behind
  // the local one in the list.
  if (job_.is_strict() || !ids_.database) return;
  const auto add_name = [&](const std::string& label, const ObjectId* id) {
    if (!id) return;
    const std::string name = number_text(id);
    // A name of 999 characters is still shown; from 1000 on, a fixed phrase such as "LocalID
    // string too large" takes its place.
    add(name.size() < 1000 ? label + ": " + name : label + " string too large");
  };
  add_name("LocalID", ids_.local);
  add_name("FileID", ids_.file);
}

// At most one assembly text and one status are shown, from the first objects that yield them,
// while submission notes come from each object that has some. For a single object the order is
// assembly, notes, status.
void CommentBuilder::add_user_objects() {
  bool has_assembly = false, has_status = false;
  each_descriptor<UserObject>(
      sequence_, DESCR_USER, [&](const UserObject& object, const ItemRef& item) {
        const std::string assembly = has_assembly ? "" : GetStrForTPA(object, sequence_);
        if (!assembly.empty()) {
          has_assembly = true;
          add_by(item, [&](Paragraph& text) { text.FFAddOneString(assembly, Tildes::to_newline); });
        }
        const std::string notes =
            job_.has(ModeFlag::hide_submission_notes) ? "" : GetStrForDorvex(object);
        if (!notes.empty()) {
          add_by(item, [&](Paragraph& text) {
            text.FFAddOneString(notes, Tildes::to_newline).FFAddPeriod();
          });
        }
        const char* status = has_status ? nullptr : GetStatusForRefTrack(object);
        // Ends the visit of this object only; the walk goes on to the next descriptor.
        if (!status) return;
        has_status = true;
        add_by(item, [&](Paragraph& text) {
          // This one status is not written out itself, but AddStrForRefTrack is called for it as
          // for the others.
          if (std::string_view(status) != "Pipeline ") text.add(status);
          AddStrForRefTrack(job_, text, object, is_nucleotide(sequence_->mol), build_);
        });
      });
}

void CommentBuilder::add_history() {
  const SeqHist* history = sequence_->hist;
  if (!history) return;
  const auto add_change = [&](const char* prefix, const char* message, const Date* date,
                              const SeqId* ids) {
    // A change needs both a date and identifiers. One that lists the sequence's own number is left
    // out, or the record would be said to replace itself.
    if (!date || !ids || names_number(ids, ids_.number)) return;
    add_by({}, [&](Paragraph& text) {
      AddHistCommentString(job_, text, prefix, message, date, ids, is_nucleotide(sequence_->mol));
    });
  };
  add_change("[WARNING] On", "this sequence was replaced by", history->replaced_by_date,
             history->replaced_by_ids);
  if (job_.mode != FLATMODE_TOOL) {
    add_change("On", "this sequence version replaced", history->replace_date, history->replace_ids);
  }
}

void CommentBuilder::add_wgs_master() {
  const auto info = first_descriptor<MolInfo>(sequence_, DESCR_MOLINFO);
  const TextSeqId* master = ids_.wgs_master;
  // Four things must come together: a molecule descriptor, the WGS technique, a master found by
  // note_wgs, and a name on that master, which the sentence quotes as its accession number.
  if (!info || info->tech != TECH_WGS || !master || !has_text(view(master->name))) return;
  // Who reads along hears where the text comes from; the block belongs to no item.
  add_by(job_.streaming ? info.item : ItemRef(), [&](Paragraph& text) {
    AddWGSMasterCommentString(text, sequence_, view(master->accession), view(master->name));
  });
}

void CommentBuilder::add_old_source() {
  const auto block = first_descriptor<VQBlock>(sequence_, DESCR_MARDECK);
  if (!ids_.old_accession || !block || !has_text(view(block->source))) return;
  add_by(block.item, [&](Paragraph& text) {
    text.add("Original source text: ");
    text.FFAddOneString(block->source, Tildes::to_newline, Quotes::to_apostrophes).FFAddPeriod();
  });
}

// Their texts are written when the block is.
void CommentBuilder::add_descriptors() {
  // One walk for each kind, so the paragraphs are grouped by kind in this order, wherever the
  // descriptors stand in the record.
  for (const uint8_t kind : {DESCR_COMMENT, DESCR_MAPLOC, DESCR_REGION, DESCR_NAME}) {
    each_descriptor<char>(sequence_, kind, [&](const char& value, const ItemRef& item) {
      // A map location holds a Dbtag and not characters, so it must not be tested as a string;
      // text_of_item decides later whether it says anything.
      if (kind != DESCR_MAPLOC && !has_text(&value)) return;
      auto block = std::make_unique<FFCommentBlock>(is_first_);
      block->item = item;
      is_first_ = false;
      Asn2vqAddBlock(work_, std::move(block));
    });
  }
}

void CommentBuilder::add_structured_comments() {
  each_descriptor<UserObject>(sequence_, DESCR_USER,
                              [&](const UserObject& object, const ItemRef& item) {
                                const FFString table = GetStrForStructuredComment(job_, object);
                                if (table.empty()) return;
                                add_by(item, [&](Paragraph& text) {
                                  // add_by has not yet cleared is_first_, so this still speaks of
                                  // the paragraph being written: a table behind another comment
                                  // gets a line break before it.
                                  if (!is_first_) text.add("\n");
                                  text.FFCatenateSubString(table, 0, table.size());
                                });
                              });
}

void CommentBuilder::add_molecule_facts() {
  const auto info = first_descriptor<MolInfo>(sequence_, DESCR_MOLINFO);
  if (!info) return;
  if (info->completeness != COMPLETENESS_UNKNOWN && ids_.reference_collection) {
    add_by(info.item, [&](Paragraph& text) {
      text.add(GetMolInfoCommentString(*info.record, sequence_->mol == MOL_AA)).FFAddPeriod();
    });
  }
  // Written on trial, because a block opened for an empty text would use up the label of the first
  // comment.
  FFString probe;
  AddHTGSCommentString(probe, sequence_, info->tech);
  if (!probe.empty()) {
    add_by({}, [&](Paragraph& text) { text.add(probe.text()); });
  }
}

// Takes two passes: a single "ShowInComment" policy on any annotation lets out the comments of all
// of them, so the policies must be read to the end first.
void CommentBuilder::add_annotation_comments() {
  bool is_shown = false;
  for (const AnnotDescIndexContext& at : annotation_descriptors_of(sequence_, ANNOTDESC_USER)) {
    const auto* object = record_of<UserObject>(at.annot_desc);
    is_shown |=
        object && is_type(*object, "AnnotDescCommentPolicy") &&
        Qel_StringICmp(std::string(field_text(*object, "Policy")).c_str(), "ShowInComment") == 0;
  }
  if (!is_shown) return;
  for (const AnnotDescIndexContext& at : annotation_descriptors_of(sequence_, ANNOTDESC_COMMENT)) {
    const std::string_view comment = view(record_of<char>(at.annot_desc));
    if (!has_text(comment)) continue;
    add_by({}, [&](Paragraph& text) {
      text.FFAddOneString(comment, Tildes::to_newline).FFAddPeriod();
    });
  }
}

// The text that a comment's item holds, with the words around it.
struct CommentText {
  std::string prefix, suffix;
  std::string text;
};

// Returns copies, which FormatCommentBlock can trim without changing the record. An empty result
// means that there is nothing to show.
CommentText text_of_item(const ItemRef& item) {
  const SeqDescr* descriptor = descriptor_at(item);
  // The pointer is tested for all kinds here, as the cases below build strings from it, and a
  // string can't be made from null.
  if (!descriptor || !descriptor->data.pointer_value) return {};
  switch (descriptor->choice) {
    case DESCR_COMMENT:
      return {"", "", record_of<char>(descriptor)};
    case DESCR_REGION:
      return {"Region: ", "", record_of<char>(descriptor)};
    case DESCR_NAME:
      return {"Name: ", "", record_of<char>(descriptor)};
    case DESCR_MAPLOC: {
      const auto& tag = *record_of<Dbtag>(descriptor);
      if (!tag.tag) return {};
      if (has_text(view(tag.tag->str))) return {"Map location: ", "", tag.tag->str};
      if (!has_text(view(tag.db)) || tag.tag->id == 0) return {};
      // With database "X" and number 7 the parts join to "Map location: (Database X; id # 7)."
      return {"Map location: (Database ", "; id # " + std::to_string(tag.tag->id) + ").", tag.db};
    }
    default:
      return {};
  }
}

}  // namespace

void AddCommentBlock(FFWork& work) {
  add_anchor(work, "comment");
  CommentBuilder(work).build();
}

std::string FormatCommentBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  const auto& shown = static_cast<const FFCommentBlock&>(block);
  // A finished block passes on the two forms that add_by stored. The rest of the function is for
  // blocks of add_descriptors, whose words are read and linked only now.
  if (!shown.text.empty()) {
    if (section.exchange) section.exchange->CatenateCommentInVqseq(shown.plain);
    return shown.text;
  }
  CommentText comment = text_of_item(block.item);
  if (!has_text(comment.text)) return "";
  TrimSpacesAndJunkFromEnds(comment.text.data(), true);
  // The trimming works on the characters in place, so the string must be cut to the new end, or
  // the old tail would stay in its size.
  comment.text.resize(Qel_StringLen(comment.text.c_str()));
  Paragraph text = comment_paragraph(job, shown.is_first);
  if (section.exchange) {
    section.exchange->CatenateCommentInVqseq(comment.prefix + comment.text + comment.suffix);
  }
  text.add(comment.prefix);
  AddCommentWithURLlinks(text, comment.text);
  text.add(comment.suffix);
  const std::string_view sentence = without_period(comment.text);
  if (!sentence.empty() && !sentence.ends_with('.')) text.FFAddPeriod();  // "..." and "." stay
  return text.FFEndPrint();
}

}  // namespace quorl
