// The small records that all others are made of: dates, database tags, identifiers, person names,
// the fuzz of a position, and user objects with their typed fields.
#pragma once

#include <cstddef>

#include "objects/forward.h"

namespace quorl {

enum : uint8_t { DATE_STR, DATE_STD };

struct Date {
  uint8_t kind;                  // DATE_STR or DATE_STD
  uint8_t year;                  // less 1900, 0 when there is none
  uint8_t month, day;            // from 1, 0 when there is none
  uint8_t hour, minute, second;  // 255 when there is none
  char* str;                     // the text of a text date, the season of a standard date
};

struct ObjectId {
  int32_t id;  // counts only when there is no string
  char* str;
};

struct Dbtag {
  char* db;
  ObjectId* tag;
};

// A Dbtag that stands in a list.
struct EGDbtag {
  EGDbtag* next;
  char* db;
  ObjectId* tag;
};

struct NameStd {
  char *last, *first, *middle, *full, *initials, *suffix, *title;
};

enum : uint8_t { PERSON_DBTAG = 1, PERSON_NAME, PERSON_ML, PERSON_STR, PERSON_CONSORTIUM };

struct PersonId {
  uint8_t choice;  // PERSON_...
  void* data;      // the Dbtag, the NameStd or the text
};

enum : uint8_t { FUZZ_P_M = 1, FUZZ_RANGE, FUZZ_PCT, FUZZ_LIM, FUZZ_ALT };
// The values of FUZZ_LIM: greater than, less than, to the right of, to the left of.
enum : uint8_t {
  LIM_UNK = 0,
  LIM_GT = 1,
  LIM_LT = 2,
  LIM_TR = 3,
  LIM_TL = 4,
  LIM_CIRCLE = 5,
  LIM_OTHER = 255
};

struct IntFuzz {
  uint8_t choice;  // FUZZ_...
  int32_t a;       // the value; the maximum of a range; the number of alternatives
  int32_t b;       // the minimum of a range
  int32_t* alt;    // the alternatives
};

struct UserObject {
  char* class_name;
  ObjectId* type;
  UserField* data;  // the first field
  UserObject* next;
};

enum : uint8_t {
  USERFIELD_STR = 1,
  USERFIELD_INT,
  USERFIELD_REAL,
  USERFIELD_BOOL,
  USERFIELD_OS,
  USERFIELD_OBJECT,
  USERFIELD_STRS,
  USERFIELD_INTS,
  USERFIELD_REALS,
  USERFIELD_OSS,
  USERFIELD_FIELDS,
  USERFIELD_OBJECTS
};

struct UserField {
  ObjectId* label;
  int32_t num;     // the number of elements of an array
  uint8_t choice;  // USERFIELD_...
  DataValue data;  // STRS, INTS, REALS and OSS are arrays, FIELDS and OBJECTS chains
  UserField* next;
};

bool GeneralAsnLoad();

Date* DateNew();
Date* DateFree(Date*);
Date* DateAsnRead(AsnIo*, AsnType*);
bool DateAsnWrite(const Date*, AsnIo*, AsnType*);
Dbtag* DbtagNew();
Dbtag* DbtagFree(Dbtag*);
Dbtag* DbtagAsnRead(AsnIo*, AsnType*);
bool DbtagAsnWrite(const Dbtag*, AsnIo*, AsnType*);
EGDbtag* EGDbtagNew();
EGDbtag* EGDbtagFree(EGDbtag*);
EGDbtag* EGDbtagAsnRead(AsnIo*, AsnType*);
bool EGDbtagAsnWrite(const EGDbtag*, AsnIo*, AsnType*);
ObjectId* ObjectIdNew();
ObjectId* new_text_id(const char* text);  // names a label, a field or the like
ObjectId* ObjectIdFree(ObjectId*);
ObjectId* ObjectIdAsnRead(AsnIo*, AsnType*);
bool ObjectIdAsnWrite(const ObjectId*, AsnIo*, AsnType*);
NameStd* NameStdNew();
NameStd* NameStdFree(NameStd*);
NameStd* NameStdAsnRead(AsnIo*, AsnType*);
bool NameStdAsnWrite(const NameStd*, AsnIo*, AsnType*);
PersonId* PersonIdNew();
PersonId* PersonIdFree(PersonId*);
PersonId* PersonIdAsnRead(AsnIo*, AsnType*);
bool PersonIdAsnWrite(const PersonId*, AsnIo*, AsnType*);
IntFuzz* IntFuzzNew();
IntFuzz* IntFuzzFree(IntFuzz*);
IntFuzz* IntFuzzAsnRead(AsnIo*, AsnType*);
bool IntFuzzAsnWrite(const IntFuzz*, AsnIo*, AsnType*);
UserField* UserFieldNew();
UserField* UserFieldFree(UserField*);
UserField* UserFieldAsnRead(AsnIo*, AsnType*);
bool UserFieldAsnWrite(const UserField*, AsnIo*, AsnType*);
UserObject* UserObjectNew();
UserObject* UserObjectFree(UserObject*);
UserObject* UserObjectAsnRead(AsnIo*, AsnType*);
bool UserObjectAsnWrite(const UserObject*, AsnIo*, AsnType*);

// Clears a date without freeing its text.
Date* DateClean(Date*);
// Fills a date from its parts; without a year, from the season's text alone. False when a part is
// out of range.
bool DateWrite(Date*, int16_t year, int16_t month, int16_t day, const char* season);
// Takes a date apart; any of the results may be null. `season` receives at most `size` bytes.
bool DateRead(const Date*, int16_t* year, int16_t* month, int16_t* day, char* season, size_t size);
// "Jan 5, 2009", cut to `size` bytes.
bool DatePrint(const Date*, char* buffer, size_t size);
Date* DateCurr();
Date* DateTimeCurr();
Date* DateDup(const Date*);
// 0 equal, 1 or -1 in order, 2 or -2 when they cannot be compared. With `all`, a missing month,
// day or season counts as a difference.
int16_t DateMatch(const Date* a, const Date* b, bool all);
// 0 for a valid standard date, otherwise which part is missing (below 0) or wrong (above 0).
int16_t DateCheck(const Date*);

bool ObjectIdMatch(const ObjectId* a, const ObjectId* b);
bool ObjectIdMatchEx(const ObjectId* a, const ObjectId* b, bool case_sensitive);
ObjectId* ObjectIdDup(const ObjectId*);
bool DbtagMatch(const Dbtag* a, const Dbtag* b);
bool DbtagMatchEx(const Dbtag* a, const Dbtag* b, bool case_sensitive);
Dbtag* DbtagDup(const Dbtag*);
int16_t DbtagLabel(const Dbtag*, char* buffer, int16_t length);

bool NameStdMatch(const NameStd* a, const NameStd* b);
bool PersonIdMatch(const PersonId* a, const PersonId* b);
// Format 1 puts a comma between name and initials, others a blank.
int16_t PersonIdLabel(const PersonId*, char* buffer, int16_t length, int16_t format);

}  // namespace quorl
