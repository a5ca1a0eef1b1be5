// What kinds of identifiers, sequences and features a record holds, by which a report decides what
// to show.
#pragma once

#include <cstdint>

namespace quorl {

struct RecordKinds {
  bool mardeck = false;               // an identifier of the sequence database
  bool international = false;         // or of one that it exchanges records with
  bool reference = false;             // of the reference collection:
  bool reference_contig = false;      // a contig or region of it
  bool reference_chromosome = false;  // a chromosome
  bool third_party = false, third_party_own = false;
  bool general = false;  // of a database that is worth showing
  bool swissprot = false;
  bool nucleotide = false, protein = false;
  bool only_local = false;
  bool other_database_accession = false;
  bool lacks_version = false;         // of an accession that has a kx number
  bool near_features_only = false;    // the record asks for that itself
  bool multi_interval_genes = false;  // some gene has several intervals
  int32_t feature_count = 0;
};
// Of a whole entity. They are remembered as long as its feature index, but not when identifiers
// have changed.
RecordKinds kinds_of_record(uint16_t entity);

}  // namespace quorl
