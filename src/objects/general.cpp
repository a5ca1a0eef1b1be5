/*
 * Describes the basic records that the rest of the data model builds on, and works on them: dates,
 * identifiers, database tags, persons, fuzzy positions and user objects. The upper part holds the
 * descriptions for the codec, with special codecs for a date's year and time. Below it come
 * functions that fill, compare, check and print these records. Reading a date takes two steps: the
 * year's codec sets aside a year that its byte can't hold, and a hook at the end of the date turns
 * the whole date into a text.
 */
#include "objects/general.h"

#include <cstdio>
#include <ctime>
#include <utility>

#include "objects/codec/codec.h"
#include "objects/label.h"
#include "objects/module_texts.h"
#include "runtime/clock.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_edit.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvGeneral_asn};

}  // namespace

// Initialized at compile time, so code that runs during static initialization elsewhere can
// already use it.
constinit Unit general_unit{.tree_name = "asngen.h65", .texts = texts};
bool GeneralAsnLoad() { return general_unit.load(); }

namespace {

constexpr Unit& unit = general_unit;

// Midnight makes 0 a real hour, minute and second, so 255 marks a time that is not set.
constexpr uint8_t kNoTime = 255;
constexpr int kYearZero = 1900;

// A year is stored in one byte, as the years since 1900. One that doesn't fit waits here until the
// rest of its date is read.
thread_local int32_t odd_year = 0;

// Converts between the full year in the data and the byte in the record: 1998 is kept as 98 and
// written as 1998 again. A byte of 0 means no year, which is why 1900 itself can't be stored.
class Year final : public Like<number<uint8_t>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    int32_t year = 0;
    if (!number<int32_t>.read(&year, in, type)) return false;
    // The byte holds 1901 to 2155. A year of 0 fits too and stays 0.
    const bool fits = year == 0 || (year > kYearZero && year <= kYearZero + UINT8_MAX);
    // Assigned for every year read, so a leftover from an earlier date is cleared as well.
    odd_year = fits ? 0 : year;
    *static_cast<uint8_t*>(field) = static_cast<uint8_t>(fits && year ? year - kYearZero : 0);
    return true;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const uint8_t since = *static_cast<const uint8_t*>(field);
    const int32_t year = since ? since + kYearZero : 0;
    return number<int32_t>.write(&year, out, type);
  }
};
constexpr Year year_since_1900;

// "May 12, 1898; spring"
std::string date_text(const Date& date, int year) {
  std::string text;
  if (date.month) {
    // The table of month names starts at 0, and months above 12 must not reach it.
    text = std::string(date.month > 12 ? "inv" : x_ZORV_months()[date.month - 1]) + " ";
  }
  if (date.day) text += std::to_string(date.day) + ", ";
  text += year ? std::to_string(year) : "????";
  return date.str ? text + "; " + date.str : text;
}

// A date with such a year becomes a text.
bool keep_odd_year(void* record) {
  // Takes the year and resets it at once, or the next date on this thread that has no year would
  // be turned into a text too.
  const int32_t year = std::exchange(odd_year, 0);
  if (year == 0) return true;
  auto* date = static_cast<Date*>(record);
  // The text has to be made first, because it includes the season in `str`, which is freed next.
  // DateClean then zeroes the whole record, so kind and text are set after it. For May 12, 1898,
  // the result is a DATE_STR with "May 12, 1898".
  const std::string text = date_text(*date, year);
  Qel_MemFree(date->str);
  DateClean(date);
  date->kind = DATE_STR;
  date->str = Qel_StringSave(text.c_str());
  return true;
}

// Hours, minutes and seconds that no clock shows are left out.
template <int limit>
class TimeOfDay final : public Like<number<uint8_t>> {
 public:
  // Makes 24 for an hour, or 60 for a minute or second, count as not set, just like 255.
  bool is_set(const void* field, int32_t) const override {
    return *static_cast<const uint8_t*>(field) < limit;
  }
};
template <int limit>
constexpr TimeOfDay<limit> time_below;

}  // namespace

// The parts of a standard date. The hook runs when they have all been read, since the text for an
// odd year needs month, day and season as well.
PART_WITH(date_std, Date, on_complete(keep_odd_year), FIELD_AS(year, year_since_1900), FIELD(month),
          FIELD(day), FIELD(str).called("season"),
          FIELD_AS(hour, time_below<24>).absent_as(kNoTime),
          FIELD_AS(minute, time_below<60>).absent_as(kNoTime),
          FIELD_AS(second, time_below<60>).absent_as(kNoTime))
RECORD_WITH(Date, "Date", chosen_by(offsetof(Date, kind)), FIELD(str).chosen_as(DATE_STR),
            PLACED("std", date_std).chosen_as(DATE_STD))

RECORD_WITH(ObjectId, "Object-id",
            chosen_by([](const void* id) { return static_cast<const ObjectId*>(id)->str ? 1 : 0; }),
            FIELD(id), FIELD(str))
RECORD(Dbtag, "Dbtag", FIELD(db), FIELD(tag))
DESCRIBE(EGDbtag, "Dbtag", FIELD(db), FIELD(tag))
NEW_FUNCTION(EGDbtag)
EGDbtag* EGDbtagFree(EGDbtag* tag) {
  // Returns null so that a caller can clear its pointer in the same statement.
  kEGDbtag.free_one(tag);
  return nullptr;
}
EGDbtag* EGDbtagAsnRead(AsnIo* in, AsnType* type) {
  return static_cast<EGDbtag*>(kEGDbtag.read_new(in, type));
}
bool EGDbtagAsnWrite(const EGDbtag* tag, AsnIo* out, AsnType* type) {
  return tag && kEGDbtag.write_one(tag, out, type);
}
RECORD(NameStd, "Name-std", FIELD(last), FIELD(first), FIELD(middle), FIELD(full), FIELD(initials),
       FIELD(suffix), FIELD(title))
RECORD_WITH(PersonId, "Person-id", chosen_by(offsetof(PersonId, choice)),
            ALTERNATIVE(dbtag, one<kDbtag>), ALTERNATIVE(name, one<kNameStd>),
            ALTERNATIVE(ml, text), ALTERNATIVE(str, text), ALTERNATIVE(consortium, text))

PART(fuzz_range, IntFuzz, FIELD(a).called("max"), FIELD(b).called("min"))
RECORD_WITH(IntFuzz, "Int-fuzz", chosen_by(offsetof(IntFuzz, choice)), FIELD(a).called("p-m"),
            PLACED("range", fuzz_range), FIELD(a).called("pct"), FIELD(a).called("lim"),
            ARRAY(alt, &IntFuzz::a))

// An array of the data alternative; its size may have been told by `num`.
#define USER_ARRAY(name, T)                                              \
  ALTERNATIVE(name, array<T, offsetof(UserField, data), &UserField::num, \
                          "Too %s " #name " in UserField. line %ld">)
PART_WITH(user_data, UserField, chosen_by(offsetof(UserField, choice)), ALTERNATIVE(str, text),
          ALTERNATIVE(int, number<int32_t>), ALTERNATIVE(real, number<double>),
          ALTERNATIVE(bool, number<bool>), ALTERNATIVE(os, octets),
          ALTERNATIVE(object, one<kUserObject>), USER_ARRAY(strs, char*), USER_ARRAY(ints, int32_t),
          USER_ARRAY(reals, double), USER_ARRAY(oss, ByteStore*),
          ALTERNATIVE(fields, list<kUserField>), ALTERNATIVE(objects, list<kUserObject>))
#undef USER_ARRAY
RECORD(UserField, "User-field", FIELD(label), FIELD_AS(num, (at_least<int32_t, 1>)),
       PLACED("data", user_data))
RECORD(UserObject, "User-object", FIELD(class_name).called("class"), FIELD(type),
       FIELD_AS(data, list<kUserField>))

// ---- Dates

Date* DateClean(Date* date) {
  // Resets the record without freeing `str`; a caller that owns the text must free it before. Null
  // is passed through.
  if (date) {
    *date = {};
    date->hour = date->minute = date->second = kNoTime;
  }
  return date;
}

// Sets a standard date if there is a year, or else a text date from `season`; with neither it
// fails. The old text is freed before `season` is copied, so `season` must not point into this
// date. A failed call has already dropped the old text and time.
bool DateWrite(Date* date, int16_t year, int16_t month, int16_t day, const char* season) {
  if (!date) return false;
  Qel_MemFree(date->str);
  date->str = nullptr;
  date->hour = date->minute = date->second = kNoTime;
  if (year) {
    date->kind = DATE_STD;
    // A month or day of 0 is allowed and means not given. The day is held only to 31 here;
    // DateCheck knows the lengths of the months.
    if (year <= kYearZero || year > kYearZero + 255 || month < 0 || month > 12 || day < 0 ||
        day > 31) {
      return false;
    }
    date->year = static_cast<uint8_t>(year - kYearZero);
    date->month = static_cast<uint8_t>(month);
    date->day = static_cast<uint8_t>(day);
  } else if (season) {
    date->kind = DATE_STR;
    date->year = date->month = date->day = 0;
  } else {
    return false;
  }
  date->str = Qel_StringSave(season);
  return true;
}

// Each output may be null if it isn't wanted, except that a text date needs `season`. For a text
// date, year, month and day are left untouched. A year of 1900 means that the date has none, as
// DateWrite never stores 1900.
bool DateRead(const Date* date, int16_t* year, int16_t* month, int16_t* day, char* season,
              size_t size) {
  if (!date || (date->kind == DATE_STR && !season)) return false;
  if (date->kind == DATE_STD) {
    if (year) *year = static_cast<int16_t>(date->year + kYearZero);
    if (month) *month = date->month;
    if (day) *day = date->day;
  }
  if (season) Qel_StringNCpy_0(season, date->str, size);
  return true;
}

bool DatePrint(const Date* date, char* buffer, size_t size) {
  if (!date || !buffer || !size) return false;
  if (date->kind == DATE_STR) {
    Qel_StringNCpy_0(buffer, date->str, size);
    return true;
  }
  const int year = date->year ? date->year + kYearZero : 0;
  Qel_StringNCpy_0(buffer, date_text(*date, year).c_str(), size);
  return true;
}

Date* DateTimeCurr() {
  std::tm now;
  Date* date = DateNew();
  // If the clock can't be read, the caller still gets a new date, only without the current day.
  if (!Qel_GetDayTime(&now)) return date;
  // std::tm counts years from 1900 and months from 0, while DateWrite takes the full year and
  // months from 1. The time must be set after this call, because DateWrite resets it to 255.
  DateWrite(date, static_cast<int16_t>(now.tm_year + kYearZero),
            static_cast<int16_t>(now.tm_mon + 1), static_cast<int16_t>(now.tm_mday), nullptr);
  date->hour = static_cast<uint8_t>(now.tm_hour);
  date->minute = static_cast<uint8_t>(now.tm_min);
  date->second = static_cast<uint8_t>(now.tm_sec);
  return date;
}

Date* DateCurr() {
  Date* date = DateTimeCurr();
  date->hour = date->minute = date->second = kNoTime;
  return date;
}

Date* DateDup(const Date* date) { return static_cast<Date*>(kDate.copy_one(date)); }

// Returns -1, 0 or 1 for the order of two dates of the same kind, and -2 or 2 when they can't be
// ranked. Without `all`, a part that either date lacks is passed over: May 1998 against May 12,
// 1998 gives 0. With `all`, the missing day counts as 0 and the result is -1. Hours, minutes and
// seconds are not compared.
int16_t DateMatch(const Date* a, const Date* b, bool all) {
  const auto order = [](int difference) -> int16_t {
    return difference < 0 ? -1 : difference > 0 ? 1 : 0;
  };
  if (!a) return all ? -2 : 2;
  if (!b) return 2;
  if (a->kind != b->kind) return a->kind == DATE_STD ? -2 : 2;
  if (a->kind == DATE_STR) return order(Qel_StringICmp(a->str, b->str));
  if (a->year != b->year) return order(a->year - b->year);
  if (all || (a->month && b->month)) {
    if (a->month != b->month) return order(a->month - b->month);
  }
  if (all || (a->day && b->day)) {
    if (a->day != b->day) return order(a->day - b->day);
  }
  // Without `all`, a season that only one date has makes no difference.
  if (!all && !(a->str && b->str)) return 0;
  return order(Qel_StringICmp(a->str, b->str));
}

// Returns 0 for a complete and valid date. Negative results tell what is missing: -1 the day, -2
// the month, -3 a standard date at all, -4 the date itself. Positive ones tell what is wrong: 1
// the day, 2 the month, 3 the year.
int16_t DateCheck(const Date* date) {
  constexpr uint8_t kMonthLength[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (!date) return -4;
  if (date->kind == DATE_STR) return -3;
  if (!date->year) return 3;
  if (!date->month) return -2;
  if (date->month > 12) return 2;
  if (!date->day) return -1;
  const int year = date->year + kYearZero;
  // A stored year lies between 1901 and 2155, where 2100 is the only multiple of 4 without a leap
  // day. February 29 passes in 2000, but gives 1 in 2100.
  const bool leap_day = date->month == 2 && year % 4 == 0 && year != 2100;
  return date->day > kMonthLength[date->month - 1] + leap_day ? 1 : 0;
}

// ---- Identifiers and tags

bool ObjectIdMatchEx(const ObjectId* a, const ObjectId* b, bool case_sensitive) {
  if (!a || !b) return false;
  // An identifier with a text never matches one with only a number; numbers are compared when
  // neither has a text.
  if (!a->str || !b->str) return !a->str && !b->str && a->id == b->id;
  return (case_sensitive ? Qel_StringCmp : Qel_StringICmp)(a->str, b->str) == 0;
}
bool ObjectIdMatch(const ObjectId* a, const ObjectId* b) { return ObjectIdMatchEx(a, b, false); }
// The caller owns the new identifier.
ObjectId* new_text_id(const char* text) {
  ObjectId* id = ObjectIdNew();
  id->str = Qel_StringSave(text);
  return id;
}
ObjectId* ObjectIdDup(const ObjectId* id) { return static_cast<ObjectId*>(kObjectId.copy_one(id)); }

bool DbtagMatchEx(const Dbtag* a, const Dbtag* b, bool case_sensitive) {
  // Also makes two null tags match. Two separate tags that both lack an identifier don't match,
  // since ObjectIdMatchEx refuses null.
  if (a == b) return true;
  return a && b && (case_sensitive ? Qel_StringCmp : Qel_StringICmp)(a->db, b->db) == 0 &&
         ObjectIdMatchEx(a->tag, b->tag, case_sensitive);
}
bool DbtagMatch(const Dbtag* a, const Dbtag* b) { return DbtagMatchEx(a, b, false); }
Dbtag* DbtagDup(const Dbtag* tag) { return static_cast<Dbtag*>(kDbtag.copy_one(tag)); }

// Writes the database and the identifier, such as "taxon: 9606". Without an identifier the label
// ends after the colon and space.
int16_t DbtagLabel(const Dbtag* tag, char* buffer, int16_t length) {
  if (!tag || !buffer || length < 1) return 0;
  LabelWriter label(buffer, length);
  label.add(tag->db);
  label.add(": ");
  if (tag->tag && tag->tag->str) {
    label.add(tag->tag->str);
  } else if (tag->tag) {
    label.add(std::to_string(tag->tag->id).c_str());
  }
  return label.written();
}

// ---- Persons

bool NameStdMatch(const NameStd* a, const NameStd* b) {
  if (!a || !b) return a == b;
  // Compares all the name's parts, with regard to case.
  for (auto part : {&NameStd::last, &NameStd::first, &NameStd::middle, &NameStd::full,
                    &NameStd::initials, &NameStd::suffix, &NameStd::title}) {
    if (Qel_StringCmp(a->*part, b->*part)) return false;
  }
  return true;
}

bool PersonIdMatch(const PersonId* a, const PersonId* b) {
  if (!a || !b) return a == b;
  if (a->choice != b->choice) return false;
  switch (a->choice) {
    case PERSON_DBTAG:
      // Database tags are compared without regard to case, unlike the names and texts below.
      return DbtagMatch(static_cast<Dbtag*>(a->data), static_cast<Dbtag*>(b->data));
    case PERSON_NAME:
      return NameStdMatch(static_cast<NameStd*>(a->data), static_cast<NameStd*>(b->data));
    case PERSON_ML:
    case PERSON_STR:
    case PERSON_CONSORTIUM:
      return !Qel_StringCmp(static_cast<char*>(a->data), static_cast<char*>(b->data));
    default:
      // Two persons whose choice is not set are equal.
      return true;
  }
}

// Format 1 puts a comma between last name and initials, as in "Smith,J.A.", where the others put a
// space. Format 2 affects only persons kept as text.
int16_t PersonIdLabel(const PersonId* person, char* buffer, int16_t length, int16_t format) {
  if (!person || !buffer || length < 1) return 0;
  // Stays in the buffer if a name has neither a last nor a full name, although the result is then
  // 0.
  Qel_LabelCopy(buffer, "?", static_cast<size_t>(length));
  if (person->choice == PERSON_NAME) {
    const auto* name = static_cast<NameStd*>(person->data);
    if (!name || !(name->last || name->full)) return 0;
    LabelWriter label(buffer, length);
    label.add(name->last ? name->last : name->full);
    // A full name is used alone, without initials or suffix.
    if (!name->last) return label.written();
    if (name->initials) {
      label.add(format == 1 ? "," : " ");
      label.add(name->initials);
    }
    if (name->suffix) {
      label.add(" ");
      label.add(name->suffix);
    }
    return label.written();
  }
  const bool is_text = person->choice == PERSON_ML || person->choice == PERSON_STR ||
                       person->choice == PERSON_CONSORTIUM;
  LabelWriter label(buffer, length);
  label.add(is_text ? static_cast<char*>(person->data) : "Unsupported PersonID");
  if (is_text && format == 2) {
    // Replaces only the first comma, one character for another, so the length that the writer
    // counted stays right.
    if (char* comma = Qel_StringChr(buffer, ',')) *comma = ' ';
  }
  return label.written();
}

}  // namespace quorl
