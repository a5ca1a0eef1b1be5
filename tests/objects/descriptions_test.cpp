// Every record of the data model, held against its ASN.1 type, passed through all encodings and
// read from damaged input.

#include "objects/codec/descriptions.h"

#include <random>

#include "runtime/asn/type_path.h"
#include "tests/objects/record_streams.h"
#include "tests/objects/value_generator.h"

namespace quorl {
namespace {

using Descriptions = RecordTest;

// Members and elements are walked in step, so the order counts as well as the names: two swapped
// members fail twice. An in_place member has a Record for its codec, whose own members are checked
// against the element's inner type, with the path growing by a dot and the name.
void expect_members_of(AsnType* type, std::span<const Member> members, const std::string& where) {
  AsnType* element = asn_elements(type);
  for (const Member& m : members) {
    // Too few elements ends this level at once, since the lines below would read through null. The
    // return leaves just this call; an outer level goes on with its next member.
    ASSERT_TRUE(element) << where << " has no " << m.name;
    const std::string name = element_name(m);
    EXPECT_EQ(name, element->name) << where;
    if (m.in_place) {
      expect_members_of(element, static_cast<const Record*>(m.codec)->members(),
                        where + "." + name);
    }
    element = element->next;
  }
  // What is left after the last member is an element nobody described. Its name is read only when
  // the check fails, so a null element does no harm here.
  EXPECT_FALSE(element) << where << " lacks " << element->name;
}

TEST_F(Descriptions, AgreeWithTheirTypes) {
  for (const Record* description : kAllDescriptions) {
    AsnType* type = AsnTypeFind(description->unit().modules, description->asn_name());
    ASSERT_TRUE(type) << description->asn_name();
    expect_members_of(type, description->members(), description->asn_name());
  }
}

TEST_F(Descriptions, GiveBackWhatWasRead) {
  const std::set<std::string> always = always_written();
  for (const Record* description : kAllDescriptions) {
    AsnType* type = description->own_type();
    if (!type) continue;  // an element of another type
    for (uint32_t seed = 0; seed < 40; ++seed) {
      const std::string text = ValueGenerator(seed, always).top_value(type);
      void* record = read(*description, text);
      ASSERT_TRUE(record) << text << messages();
      const std::string again = written(*description, record);
      // Both sides go through one_line, so line breaks that the writer puts in don't count as a
      // difference.
      ASSERT_EQ(one_line(again), one_line(text));

      const std::string binary = written(*description, record, "wb");
      void* from_binary = read(*description, binary, "rb");
      ASSERT_TRUE(from_binary) << text << messages();
      ASSERT_EQ(written(*description, from_binary), again);
      description->free_one(from_binary);

      void* copied = description->copy_one(record);
      // The original goes before its copy is written. A copy that still pointed into it would then
      // be read after the free.
      description->free_one(record);
      ASSERT_EQ(written(*description, copied), again);
      description->free_one(copied);
    }
  }
  EXPECT_EQ(messages(), "");
}

// Whatever comes of it, nothing may crash, leak or run on; the sanitizers watch.
TEST_F(Descriptions, SurviveDamagedInput) {
  const std::set<std::string> always = always_written();
  // The fixed seed gives the same damage on each run, as long as the descriptions and their order
  // stay the same.
  std::mt19937 random(1);
  const auto below = [&](size_t n) { return random() % n; };
  int refused = 0;
  for (const Record* description : kAllDescriptions) {
    AsnType* type = description->own_type();
    if (!type) continue;
    const std::string text = ValueGenerator(7, always).top_value(type);
    void* record = read(*description, text);
    const std::string binary = written(*description, record, "wb");
    description->free_one(record);
    for (int i = 0; i < 60; ++i) {
      const bool as_text = i % 2;
      std::string bytes = as_text ? text : binary;
      // One to three changes are made, each to the result of the one before, so the size is asked
      // for anew each time.
      for (size_t change = 1 + below(3); change; --change) {
        const size_t place = below(bytes.size());
        switch (below(4)) {
          case 0:
            bytes[place] = static_cast<char>(below(256));
            break;
          case 1:
            bytes[place] = static_cast<char>(bytes[place] ^ (1 << below(8)));
            break;
          case 2:
            bytes.insert(place, bytes.substr(below(bytes.size()), below(40)));
            break;
          default:
            // Cutting keeps place + 1 bytes, at least one, so the next below(bytes.size()) never
            // divides by zero.
            bytes.resize(place + 1);
        }
      }
      void* damaged = read(*description, bytes, as_text ? "r" : "rb");
      if (!damaged) ++refused;
      // A refused read has left null here, so free_one has to accept that.
      description->free_one(damaged);
    }
  }
  // With 60 tries for each type, more than 5000 refusals need at least 84 types that are read, as
  // 83 * 60 is 4980. The bound also shows that the damage really reaches the readers.
  EXPECT_GT(refused, 5000);
}

}  // namespace
}  // namespace quorl
