// The text of a reference: its range, authors, title, journal and remarks.
#include <algorithm>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/citation/citation_parts.h"
#include "flatfile/citation/journal.h"
#include "flatfile/citation/references.h"
#include "flatfile/comments/comment_text.h"
#include "flatfile/features/column_table.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/lumedo_entry.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objmgr/entity_ids.h"
#include "record_utils/publication_list.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/value_node.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Holds either a description or a submission, or neither when the item wasn't found. The two
// pointers normally refer to data of the record, which this struct doesn't own. After
// fetch_article the description points into "fetched", so it is valid only as long as this struct
// is.
struct Publication {
  const Pubdesc* description = nullptr;
  const CitSub* submission = nullptr;   // of the record's own submission
  Owned<Pubdesc, PubdescFree> fetched;  // the description with what the literature database knows
  const Pub* citations() const { return description ? description->pub : nullptr; }
};

// A record may only name the number that the work has in the literature database.
void fetch_article(int32_t number, Publication& publication) {
  // When the database has no such entry, or the entry has no article, the publication stays as it
  // was.
  const Owned<LumedoEntry, LumedoEntryFree> entry(GetLumedoForUid(number));
  // The entry is freed at the end of this function, so the article has to be a copy of its own.
  CitArt* article = entry && entry->phrent
                        ? AsnIoMemCopy<CitArt>(entry->phrent->cit, CitArtAsnRead, CitArtAsnWrite)
                        : nullptr;
  if (!article) return;
  // The description is copied before the article is added, because the record's own list must not
  // change.
  publication.fetched.reset(
      AsnIoMemCopy<Pubdesc>(publication.description, PubdescAsnRead, PubdescAsnWrite));
  // The article goes to the end of the list, so GetPubJournal still tries the record's own
  // citations first. From here on the list owns it, and it is freed with the copied description.
  ValNodeAddPointer(&publication.fetched->pub, PUB_ARTICLE, article);
  publication.description = publication.fetched.get();
}

bool IsCitSub(const Publication& publication) {
  const auto citations = each(publication.citations());
  return publication.submission ||
         std::any_of(citations.begin(), citations.end(),
                     [](const Pub& citation) { return citation.choice == PUB_SUB; });
}

// The type of the item tells where to look, and the choice of what is found there is checked
// before its data is read. A missing item, or one of another kind, leaves both pointers null,
// which FormatReferenceBlock takes as nothing to say.
Publication find_publication(const ItemRef& item) {
  Publication found;
  const SeqDescr* descriptor = descriptor_at(item);
  const SeqFeat* feature = feature_at(item);
  if (descriptor && descriptor->choice == DESCR_PUB) {
    found.description = record_of<Pubdesc>(descriptor);
  } else if (feature && feature->data.choice == SEQFEAT_PUB) {
    found.description = record_of<Pubdesc>(feature->data);
  } else if (item.item_type == OBJ_ANNOTDESC) {
    const AnnotDesc* annotation =
        SeqMgrGetDesiredAnnotDesc(item.entity_id, nullptr, item.item_id, nullptr);
    if (annotation && annotation->choice == ANNOTDESC_PUB) {
      found.description = record_of<Pubdesc>(annotation);
    }
  } else if (item.item_type == OBJ_SEQSUB_CIT) {
    const ObjMgrData* data = ObjMgrGetData(item.entity_id);
    // An entity may hold other data than a submission, so its type is checked before the cast.
    const auto* submission = data && data->datatype == OBJ_SEQSUB
                                 ? static_cast<const SeqSubmit*>(data->dataptr)
                                 : nullptr;
    if (submission && submission->sub) found.submission = submission->sub->cit;
  }
  return found;
}

// Does the text name a place where people find the work?
bool names_journal(std::string_view text) {
  constexpr std::string_view kNone[] = {"submitted", "unpublished", "Online Publication",
                                        "Published Only in DataBase"};
  return !text.empty() && std::ranges::none_of(kNone, [&](std::string_view beginning) {
    return begins_with(text, beginning);
  });
}

// The pieces of a reference's location: "1 to 90; 200 to 300".
std::string ranges(const FFRefBlock& reference, const FFSection& section, const char* to,
                   const char* separator) {
  std::string text;
  const auto add = [&](int32_t start, int32_t stop) {
    // A piece with an unknown end is left out, and so is the whole range of a sequence without
    // positions.
    if (start < 0 || stop < 0) return;
    if (!text.empty()) text += separator;
    // Positions count from 0 inside and from 1 on the page: 0 and 89 give "1 to 90". The sum is
    // made in 64 bits, so the largest position can't overflow.
    text += std::to_string(int64_t{start} + 1) + to + std::to_string(int64_t{stop} + 1);
  };
  if (reference.location) {
    for (const SeqLoc& part : parts_of(reference.location.get())) {
      add(SeqLocStart(&part), SeqLocStop(&part));
    }
  }
  // Without a location, or when no piece of it was usable, the reference covers the whole
  // sequence.
  if (text.empty()) add(0, last_position(section.bioseq));
  return text;
}

// Writes one reference, and in passing fills the section's index and its exchange record. It holds
// references only, so the job, the section, the block and the publication must outlive it. Use an
// object for one call of write(), which moves the text out.
class ReferenceWriter {
 public:
  ReferenceWriter(const FFJob& job, const FFSection& section, const FFRefBlock& reference,
                  const Publication& publication)
      : job_(job),
        section_(section),
        reference_(reference),
        publication_(publication),
        embl_(is_embl_style(job.format)),
        exchange_(section.exchange ? &section.exchange->AddReferenceToVqseq() : nullptr) {
    // The constructor has already added the entry to the exchange record, so each writer that is
    // created adds one, even before write() runs.
    if (!exchange_) return;
    set_text(exchange_->reference, std::to_string(reference.serial));
    const bool has_range = reference.sites == REFTYPE_SEQ;
    // The same pieces as on the page, but with other signs: "1..90; 200..300".
    if (has_range) set_text(exchange_->position, ranges(reference, section, "..", "; "));
    if (reference.sites == REFTYPE_SITES || reference.sites == REFTYPE_FEATS) {
      set_text(exchange_->position, "sites");
    }
    exchange_->lumedo = reference.facts.lmid;
  }

  std::string write() {
    // The order of these calls is the order of the paragraphs in the text.
    add_range();
    add_authors();
    add_title();
    add_journal();
    add_literature_number();
    add_remarks();
    return std::move(text_);
  }

 private:
  Paragraph sub_paragraph(std::string_view label, std::string_view code, uint8_t indent = 2) const {
    return job_.FFStartPrint({.label = label, .indent = indent, .code = code, .separator = false});
  }
  void finish(const Paragraph& paragraph) { text_ += paragraph.FFEndPrint(); }

  void add_range() {
    Paragraph line = job_.FFStartPrint({.label = "REFERENCE", .code = "RN"});
    const bool sites = reference_.sites == REFTYPE_SITES || reference_.sites == REFTYPE_FEATS;
    const std::string number = std::to_string(reference_.serial);
    if (embl_) {
      line.add("[" + number + "]");
      finish(line);
      // In this style only a reference to a stretch of sequence gets a line of positions; "sites"
      // isn't written.
      if (reference_.sites != REFTYPE_SEQ) return;
      Paragraph positions = sub_paragraph("", "RP");
      positions.add(ranges(reference_, section_, "-", ", "));
      return finish(positions);
    }
    // A number of three digits may leave pad_to(15) nothing to fill, so it brings its own blank;
    // otherwise it could touch the parenthesis.
    line.add(reference_.serial >= 100 ? number + " " : number);
    // A reference without a target shows its number alone.
    if (reference_.sites != REFTYPE_NO_TARGET) {
      line.pad_to(15);
      if (sites) {
        line.add("(sites)");
      } else {
        line.add(job_.format == FLAT_PELGRITH ? "(residues " : "(bases ");
        line.add(ranges(reference_, section_, " to ", "; ")).add(")");
      }
    }
    finish(line);
  }

  void add_authors() {
    const FlatAuthors authors =
        GetAuthorsString(GetAuthListPtr(publication_.description, publication_.submission), embl_);
    const std::string_view names = flat_trimmed(authors.text);
    // The index and the exchange record get the names one by one, while the page gets them as one
    // joined text.
    if (FlatIndexRecord* index = section_.index.get()) {
      index->authors.insert(index->authors.end(), authors.names.begin(), authors.names.end());
    }
    if (exchange_) {
      for (const std::string& name : authors.names) {
        ValNodeCopyStr(&exchange_->authors, 0, name.c_str());
      }
      set_text(exchange_->consortium, authors.consortium);
    }
    std::string_view end;
    // The line of authors is left out only when a consortium stands alone. When nobody is named at
    // all it is still written, with just its closing sign.
    if (!names.empty() || authors.consortium.empty()) {
      Paragraph lines = sub_paragraph("AUTHORS", "RA");
      lines.FFAddOneString(names, Tildes::to_space);
      if (embl_) {
        // Names that end in a period get only the semicolon: "Smith J." becomes "Smith J.;", and
        // so does "Smith J".
        end = names.empty() || names.ends_with('.') ? ";" : ".;";
        lines.add(end);
      } else if (names.empty()) {
        lines.add(".");
      } else {
        lines.FFAddPeriod();
      }
      finish(lines);
    }
    if (has_text(authors.consortium)) {
      Paragraph lines = sub_paragraph("CONSRTM", "RG");
      lines.FFAddOneString(authors.consortium, Tildes::to_space).add(end);
      finish(lines);
    }
  }

  void add_title() {
    const std::string title = StrStripSpaces(
        CleanPubTitle(GetPubTitle(publication_.citations(), publication_.submission, embl_)));
    if (exchange_) set_text(exchange_->title, title);
    // This style always has a title paragraph, which is a lone semicolon when there is no title.
    // The other style leaves the paragraph out.
    if (embl_) {
      Paragraph lines = sub_paragraph("", "RT");
      if (has_text(title)) lines.add("\"").FFAddOneString(title, Tildes::to_space).add("\"");
      lines.add(";");
      finish(lines);
    } else if (has_text(title)) {
      Paragraph lines = sub_paragraph("TITLE", "");
      lines.FFAddOneString(title, Tildes::to_space);
      finish(lines);
    }
  }

  void add_journal() {
    const SeqId* ids = section_.bioseq->id;
    const auto all_ids = each(ids);
    // One international id among the sequence's ids is enough to make the ISO title necessary,
    // provided that the mode asks for it.
    const bool international = std::any_of(all_ids.begin(), all_ids.end(), [](const SeqId& id) {
      return is_international(id.choice);
    });
    const JournalRules rules = {
        .job = job_,
        .need_iso_title = job_.has(ModeFlag::need_iso_journal) && international,
        .sequence_ids = ids};
    std::string journal = GetPubJournal(rules, publication_.citations(), publication_.submission);
    // Comes before the fallback below, so a reference without a journal adds nothing to the index.
    if (section_.index && names_journal(journal)) section_.index->journals.push_back(journal);
    journal = StrStripSpaces(journal);
    Paragraph lines = sub_paragraph("JOURNAL", "RL");
    // From here on the page and the exchange record say the same, also when no citation had a
    // text.
    if (!has_text(journal)) journal = "Unpublished";
    if (exchange_) {
      // Books, patents and submissions can have line breaks in their text, which the exchange
      // record gets without.
      set_text(exchange_->journal, one_line(journal));
      add_digital_identifiers();
    }
    add_with_patent(lines, flat_trimmed(journal));
    // Submissions keep the ending that their address has.
    if (embl_ && !IsCitSub(publication_)) lines.FFAddPeriod();
    finish(lines);
  }

  // Of the country whose patents can be looked up; null for none.
  const CitPat* patent() const {
    // The first patent that qualifies is taken. It need not be the citation that gave the journal
    // text, so add_with_patent has to cope with not finding its number there.
    for (const Pub& citation : each(publication_.citations())) {
      const auto* found = citation.choice == PUB_PATENT ? record_of<CitPat>(&citation) : nullptr;
      if (found && view(found->country) == "US" && has_text(view(found->number))) return found;
    }
    return nullptr;
  }
  // The number of a patent has a link.
  void add_with_patent(Paragraph& lines, std::string_view journal) const {
    const CitPat* found = patent();
    const std::string_view number = found ? view(found->number) : std::string_view();
    // Must match the way FormatCitPat writes the country, which puts a blank behind it only
    // outside the EMBL style.
    const std::string_view country = embl_ ? "US" : "US ";
    size_t at = found ? journal.find(std::string(country).append(number)) : journal.npos;
    if (at == journal.npos) {
      lines.add(journal);
      return;
    }
    // Moves past the country, so that in "Patent: US 1234567-B1" the link covers "1234567" and the
    // rest stays plain text around it.
    at += country.size();
    lines.add(journal.substr(0, at));
    lines.add_link(page_address(job_, Page::patent, MakeURLSafe(number)), number);
    lines.add(journal.substr(at + number.size()));
  }
  void add_patent_remark() {
    // This remark appears in service mode only.
    const CitPat* found = job_.mode == FLATMODE_SERVICE ? patent() : nullptr;
    if (!found) return;
    add_remark_by([&](Paragraph& lines) {
      lines.add("CAMBIA Patent Lens: US ");
      // The number is made fit for an address here, but is shown to the reader as the record has
      // it.
      const std::string wanted = "US" + MakeURLSafe(found->number) + "#list";
      lines.add_link(page_address(job_, Page::patent_lens, wanted), found->number);
    });
  }

  void add_digital_identifiers() {
    for (const Pub& citation : each(publication_.citations())) {
      if (citation.choice != PUB_ARTICLE || !citation.data.pointer_value) continue;
      for (const ArticleId& id : each(record_of<CitArt>(&citation)->ids)) {
        if (id.choice != ARTICLEID_DOI) continue;
        VQXref* xref = VQXrefNew();
        set_text(xref->dbname, "doi");
        set_text(xref->id, view(record_of<char>(&id)));
        // Each identifier goes to the front of the list, so they end up in reverse order: a, then
        // b, gives b, a.
        xref->next = std::exchange(exchange_->xref, xref);
      }
    }
  }

  void add_literature_number() {
    const int32_t lmid = reference_.facts.lmid, phuid = reference_.facts.phuid;
    // The first number wins when it is positive, and the second is used only without it. When
    // neither is positive there is no paragraph.
    const int32_t number = lmid > 0 ? lmid : phuid;
    if (number <= 0) return;
    Paragraph line = lmid > 0 ? sub_paragraph("LUMEDO", "RX", 3) : sub_paragraph("PHARLIT", "RX");
    if (embl_) {
      line.add(lmid > 0 ? "LUMEDO; " : "PHARLIT; ").add(std::to_string(number)).add(".");
    } else {
      FF_www_phuid(job_, line, number);
    }
    finish(line);
  }

  // Each remark is a paragraph; the first has the label.
  template <class Write>
  void add_remark_by(Write write) {
    Paragraph lines = sub_paragraph(has_remark_ ? "" : "REMARK", "");
    // Marks the end of the label, so that the exchange record gets the remark without it.
    const size_t start = lines.size();
    write(lines);
    if (exchange_) {
      // The exchange record has one field for all remarks: "A" and then "B" become "A; B". The old
      // text is read only after a first remark has been stored.
      const std::string before = has_remark_ ? exchange_->remark + std::string("; ") : "";
      set_text(exchange_->remark, before + lines.text().substr(start));
    }
    finish(lines);
    // Set last, because both the label and the joining above depend on whether an earlier remark
    // exists.
    has_remark_ = true;
  }
  void add_remark(std::string_view remark) {
    add_remark_by([&](Paragraph& lines) { lines.add(remark); });
  }

  void add_remarks() {
    if (publication_.submission) {
      const std::string_view description = view(publication_.submission->descr);
      if (!has_text(description)) return;
      // Must leave the function here: a submission comes without a description, and the code below
      // dereferences it.
      return add_remark_by([&](Paragraph& lines) { AddCommentWithURLlinks(lines, description); });
    }
    // In this style only the record's own submission has a remark.
    if (embl_) return;
    const Pubdesc& description = *publication_.description;
    add_patent_remark();
    add_comment(view(description.comment));
    add_backbone_remarks(description);
    for (const Pub& citation : each(description.pub)) add_citation_remarks(citation);
    // The status comes from the first journal article in the list, so at most one of the two
    // remarks below is written.
    const uint8_t status = GetJournalPubStatus(description.pub);
    if (status == PUBSTATUS_EPUBLISH) add_remark("Publication Status: Online-Only");
    if (status == PUBSTATUS_AHEADOFPRINT) {
      add_remark("Publication Status: Available-Online prior to print");
    }
  }

  void add_comment(std::string_view comment) {
    // Notes of the database's staff are held back here.
    if (!has_text(comment) || is_staff_note(comment)) return;
    add_remark_by([&](Paragraph& lines) {
      lines.FFAddOneString(comment, Tildes::to_newline, Quotes::to_apostrophes);
    });
  }

  // Of entries that were typed from a journal.
  void add_backbone_remarks(const Pubdesc& description) {
    const std::string statement = GetKxbbsqStatement(section_.bioseq->id);
    // The figure, the poly-A and the map remarks all depend on this statement, and a sequence
    // without such an id gets none of them.
    if (statement.empty()) return;
    add_remark(statement);
    // What a merged reference said is with the reference.
    const auto add_part = [&](std::string_view start, std::string_view own,
                              std::string_view merged) {
      // The description's own words win; those kept from a merged reference fill in only where it
      // has none.
      const std::string_view text = has_text(own) ? own : merged;
      if (has_text(text)) {
        add_remark_by([&](Paragraph& lines) { lines.add(start).add(text).FFAddPeriod(); });
      }
    };
    add_part("This sequence comes from ", view(description.fig), reference_.figure);
    if (description.poly_a || reference_.poly_a) {
      add_remark("Polyadenylate residues occurring in the figure were omitted from the sequence.");
    }
    add_part("Map location: ", view(description.maploc), reference_.map_location);
  }

  void add_citation_remarks(const Pub& citation) {
    if (!citation.data.pointer_value) return;
    // A submission in the list of citations gives its description as a remark and nothing else.
    if (citation.choice == PUB_SUB) {
      const std::string_view description = view(record_of<CitSub>(&citation)->descr);
      if (has_text(description)) {
        add_remark_by([&](Paragraph& lines) { AddCommentWithURLlinks(lines, description); });
      }
      return;
    }
    const auto* article = citation.choice == PUB_ARTICLE ? record_of<CitArt>(&citation) : nullptr;
    // The source may be read as a journal only when "from" says so.
    if (!article || article->from != CITART_JOURNAL || !article->source) return;
    const Imprint* imprint = static_cast<const CitJour*>(article->source)->imp;
    const CitRetract* retraction = imprint ? imprint->retract : nullptr;
    if (!retraction) return;
    std::string_view kind;
    switch (retraction->type) {
      case RETRACT_RETRACTED:
        kind = "Retracted";
        break;
      case RETRACT_IN_ERROR:
        kind = "Erratum";
        break;
      case RETRACT_ERRATUM:
        kind = "Correction";
        break;
      default:
        // Other types of notice give no remark at all.
        return;
    }
    std::string remark(kind);
    if (has_text(view(retraction->exp))) {
      // Only a correction has the word "to": "Correction to:[...]", but "Retracted:[...]" and
      // "Erratum:[...]". Without an explanation the kind stands alone.
      remark += (kind == "Correction" ? " to:[" : ":[") + std::string(retraction->exp) + "]";
    }
    add_remark(remark);
  }

  const FFJob& job_;
  const FFSection& section_;
  const FFRefBlock& reference_;
  const Publication& publication_;
  const bool embl_;
  // Points to the entry that the constructor added; each step of write() must test it before use.
  VQReference* const exchange_;  // null for none
  bool has_remark_ = false;
  std::string text_;
};

}  // namespace

std::string FormatReferenceBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  // The cast relies on format_block, which sends only blocks of type BLOCK_REFERENCE here. Such a
  // block must therefore be built as an FFRefBlock.
  const auto& reference = static_cast<const FFRefBlock&>(block);
  if (job.format == FLAT_TABLE) {
    const PublicationFacts& facts = reference.facts;
    // A row of the table needs a place and a number. The lmid goes first, and the phuid is used
    // only when that is 0. This path leaves the index and the exchange record alone.
    if (!reference.location || (!facts.lmid && !facts.phuid)) return "";
    std::string text = PrintFtableIntervals(section.bioseq, reference.location.get(), "REFERENCE");
    return text +
           (facts.lmid ? "\t\t\tlmid\t" + std::to_string(facts.lmid)
                       : "\t\t\tphuid\t" + std::to_string(facts.phuid)) +
           "\n";
  }
  Publication publication = find_publication(reference.item);
  // The item can't be found or isn't a publication. The empty text becomes a placeholder in the
  // caller.
  if (!publication.description && !publication.submission) return "";
  if (reference.facts.just_identifiers && publication.description) {
    // Runs before the writer is made, so that authors, title and journal all see the fetched
    // article. If nothing is fetched, the writer works with the bare description.
    fetch_article(reference.facts.lmid ? reference.facts.lmid : reference.facts.phuid, publication);
  }
  return ReferenceWriter(job, section, reference, publication).write();
}

}  // namespace quorl
