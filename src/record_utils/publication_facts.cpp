#include "record_utils/publication_facts.h"

#include <vector>

#include "objects/citation/bibliography.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/citation/publication_label.h"
#include "objects/general.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

class Reader {
 public:
  PublicationFacts facts;
  const Imprint* imprint = nullptr;

  void read(const Pub* citations) {
    for (const Pub& citation : each(citations)) read_one(citation);
  }

 private:
  void note_date(const Date* date) {
    if (!facts.date) facts.date = date;
  }
  void note_imprint(const Imprint* found) {
    if (!found) return;
    imprint = found;
    note_date(found->date);
  }
  void note_published(int32_t* number, int32_t value) {
    if (*number == 0 && value > 0) *number = value;
    facts.category = PublicationFacts::published;
  }

  void read_one(const Pub& citation) {
    if (citation.choice == PUB_PHUID) {
      return note_published(&facts.phuid, citation.data.int_value);
    }
    if (citation.choice == PUB_LMID) return note_published(&facts.lmid, citation.data.int_value);
    if (!citation.data.pointer_value) return;
    if (citation.choice == PUB_EQUIV) return read(record_of<Pub>(&citation));
    facts.just_identifiers = false;
    switch (citation.choice) {
      case PUB_GEN:
        read_general(*record_of<CitGen>(&citation));
        break;
      case PUB_SUB: {
        const auto* submission = record_of<CitSub>(&citation);
        facts.category = PublicationFacts::submission;
        note_imprint(submission->imp);
        note_date(submission->date);
        break;
      }
      case PUB_ARTICLE:
        read_article(*record_of<CitArt>(&citation));
        break;
      case PUB_PHARLIT: {
        const auto* entry = record_of<PharlitEntry>(&citation);
        if (entry->uid > 0) note_published(&facts.phuid, entry->uid);
        if (entry->lmid > 0) note_published(&facts.lmid, entry->lmid);
        if (entry->cit) read_article(*entry->cit);
        break;
      }
      case PUB_BOOK:
      case PUB_PROC:
      case PUB_MAN:
        note_imprint(record_of<CitBook>(&citation)->imp);
        break;
      case PUB_PATENT: {
        const auto* patent = record_of<CitPat>(&citation);
        facts.category = PublicationFacts::published;
        note_date(patent->date_issue ? patent->date_issue : patent->app_date);
        break;
      }
      default:
        break;
    }
  }

  void read_general(const CitGen& general) {
    // An old database kept its own number as a text.
    if (Qel_StringNICmp(general.cit, "BackBone id_pub", 15) == 0) return;
    facts.category = PublicationFacts::unpublished;
    note_date(general.date);
    if (general.serial_number > 0) facts.serial = general.serial_number;
  }

  void read_article(const CitArt& article) {
    note_imprint(imprint_of(article));
    for (const ArticleId& id : each(article.ids)) {
      if (id.choice == ARTICLEID_LUMEDO) note_published(&facts.lmid, id.data.int_value);
      if (id.choice == ARTICLEID_PHARLIT) note_published(&facts.phuid, id.data.int_value);
    }
  }
};

int compare_numbers(int64_t a, int64_t b) { return a < b ? -1 : a > b; }

}  // namespace

const Imprint* imprint_of(const CitArt& article) {
  if (!article.source) return nullptr;
  return article.from == CITART_JOURNAL ? static_cast<const CitJour*>(article.source)->imp
                                        : static_cast<const CitBook*>(article.source)->imp;
}

PublicationFacts publication_facts(const Pub* citations) {
  Reader reader;
  reader.read(citations);
  if (reader.imprint) {
    const bool submitted = reader.imprint->prepub == PREPUB_SUBMITTED;
    reader.facts.category = submitted ? PublicationFacts::unpublished : PublicationFacts::published;
  }
  return reader.facts;
}

std::string unique_label(const Pub* publication, int16_t longest) {
  if (!publication) return "";
  std::vector<char> buffer(size_t(longest) + 1);
  PubLabelUnique(publication, buffer.data(), int16_t(longest + 1), 1, true);
  std::string label = buffer.data();
  if (label.ends_with('>')) label.pop_back();  // it was cut there
  return label == "?" ? "" : label;
}

int compare_works(const PublicationFacts& a, const PublicationFacts& b) {
  if (!a.date != !b.date) return a.date ? 1 : -1;
  if (a.date) {
    const int16_t order = DateMatch(a.date, b.date, false);
    if (order == 1 || order == -1) return order;
  }
  if (a.lmid && b.lmid && a.lmid != b.lmid) return compare_numbers(a.lmid, b.lmid);
  return a.phuid && b.phuid ? compare_numbers(a.phuid, b.phuid) : 0;
}

int compare_contents(const PublicationFacts& a, const PublicationFacts& b) {
  const bool same_work = (a.lmid && b.lmid) || (a.phuid && b.phuid);
  return same_work ? int(a.just_identifiers) - int(b.just_identifiers) : 0;
}

int compare_publications(const PublicationFacts& a, const PublicationFacts& b) {
  if (a.category != b.category) return compare_numbers(a.category, b.category);
  const int by_work = compare_works(a, b);
  return by_work ? by_work : compare_contents(a, b);
}

}  // namespace quorl
