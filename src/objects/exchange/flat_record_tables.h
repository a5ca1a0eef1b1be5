// The descriptions of the flat records (flat_record.h), for the two formats that share them.
#pragma once

#include "objects/codec/codec.h"
#include "objects/exchange/flat_record.h"

// P is the prefix of the format's types and functions.
#define FLAT_RECORDS(P)                                                                            \
  RECORD(P##Xref, #P "Xref", FIELD(dbname), FIELD(id))                                             \
  RECORD(P##Reference, #P "Reference", FIELD(reference), FIELD(position),                          \
         FIELD_AS(authors, nodes<text>), FIELD(consortium), FIELD(title), FIELD(journal),          \
         FIELD_AS(xref, list<k##P##Xref>), FIELD(lumedo), FIELD(remark))                           \
  RECORD(P##Tag, #P "Tag", FIELD(name), FIELD(value), FIELD(unit))                                 \
  LIST_FUNCTIONS(P##Tag, P##Tags, list<k##P##Tag>, #P "Tags")                                      \
  RECORD(P##Tagset, #P "Tagset", FIELD(authority), FIELD(version), FIELD(url),                     \
         FIELD_AS(tags, list<k##P##Tag>))                                                          \
  RECORD(P##Interval, #P "Interval", FIELD(from), FIELD(to), FIELD(point), FIELD(iscomp),          \
         FIELD(interbp), FIELD(accession))                                                         \
  RECORD(P##Qualifier, #P "Qualifier", FIELD(name), FIELD(value))                                  \
  RECORD(P##Feature, #P "Feature", FIELD(key), FIELD(location),                                    \
         FIELD_AS(intervals, list<k##P##Interval>), FIELD(operator_).called("operator"),           \
         FIELD(partial5), FIELD(partial3), FIELD_AS(quals, list<k##P##Qualifier>))                 \
  RECORD(P##Seq, #P "Seq", FIELD(locus), FIELD(length), FIELD(strandedness), FIELD(moltype),       \
         FIELD(topology), FIELD(division), FIELD(update_date), FIELD(create_date),                 \
         FIELD(update_release), FIELD(create_release), FIELD(definition),                          \
         FIELD(primary_accession), FIELD(entry_version), FIELD(accession_version),                 \
         FIELD_AS(other_seqids, nodes<text>), FIELD_AS(secondary_accessions, nodes<text>),         \
         FIELD(project), FIELD_AS(keywords, nodes<text>), FIELD(segment), FIELD(source),           \
         FIELD(organism), FIELD(taxonomy), FIELD_AS(references, list<k##P##Reference>),            \
         FIELD(comment), FIELD_AS(tagset, one<k##P##Tagset>), FIELD(primary), FIELD(source_db),    \
         FIELD(database_reference), FIELD_AS(feature_table, list<k##P##Feature>), FIELD(sequence), \
         FIELD(contig))                                                                            \
  LIST_FUNCTIONS(P##Seq, P##Set, list<k##P##Seq>, #P "Set")                                        \
  LIST_FUNCTIONS(ValNode, P##TagNames, nodes<text>, #P "TagNames")                                 \
  RECORD(P##TagsetRules, #P "TagsetRules", FIELD(authority), FIELD(version),                       \
         FIELD_AS(mandatorytags, nodes<text>), FIELD_AS(optionaltags, nodes<text>),                \
         FIELD_AS(uniquetags, nodes<text>), FIELD(extensible))                                     \
  LIST_FUNCTIONS(P##TagsetRules, P##TagsetRuleSet, list<k##P##TagsetRules>, #P "TagsetRuleSet")
