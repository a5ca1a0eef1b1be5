// Citations and what they are made of: authors and their affiliations, titles, imprints, articles,
// journals, books, patents and submissions.
#pragma once

#include "objects/forward.h"

namespace quorl {

// A Title is a chain, one node for each form of the title.
enum : uint8_t {
  TITLE_NAME = 1,
  TITLE_TSUB,
  TITLE_TRANS,
  TITLE_JTA,
  TITLE_ISO_JTA,
  TITLE_PL_JTA,
  TITLE_CODEN,
  TITLE_ISSN,
  TITLE_ABR,
  TITLE_ISBN
};
enum : uint8_t {
  ARTICLEID_LUMEDO = 1,
  ARTICLEID_PHARLIT,
  ARTICLEID_DOI,
  ARTICLEID_PII,
  ARTICLEID_LARVANID,
  ARTICLEID_LARVANPID,
  ARTICLEID_LMPID,
  ARTICLEID_OTHER
};
enum : uint8_t {
  PUBSTATUS_RECEIVED = 1,
  PUBSTATUS_ACCEPTED = 2,
  PUBSTATUS_EPUBLISH = 3,
  PUBSTATUS_PPUBLISH = 4,
  PUBSTATUS_REVISED = 5,
  PUBSTATUS_LARVAN = 6,
  PUBSTATUS_LARVANR = 7,
  PUBSTATUS_LUMEDO = 8,
  PUBSTATUS_LUMEDOR = 9,
  PUBSTATUS_AHEADOFPRINT = 10,
  PUBSTATUS_PREPHARLIT = 11,
  PUBSTATUS_PHARLIT = 12,
  PUBSTATUS_OTHER = 255
};
enum : uint8_t { PREPUB_SUBMITTED = 1, PREPUB_IN_PRESS = 2, PREPUB_OTHER = 255 };
enum : uint8_t {
  AUTHORROLE_COMPILER = 1,
  AUTHORROLE_EDITOR = 2,
  AUTHORROLE_PATENT_ASSIGNEE = 3,
  AUTHORROLE_TRANSLATOR = 4
};
enum : uint8_t {
  RETRACT_RETRACTED = 1,
  RETRACT_NOTICE = 2,
  RETRACT_IN_ERROR = 3,
  RETRACT_ERRATUM = 4
};
enum : uint8_t {
  MEDIUM_PAPER = 1,
  MEDIUM_TAPE = 2,
  MEDIUM_FLOPPY = 3,
  MEDIUM_EMAIL = 4,
  MEDIUM_OTHER = 255
};
enum : uint8_t { LETTER_MANUSCRIPT = 1, LETTER_LETTER = 2, LETTER_THESIS = 3 };

enum : uint8_t { AFFIL_STR = 1, AFFIL_STD };

struct Affil {
  uint8_t choice;  // AFFIL_STR: the text is in `affil`, and all other fields are null
  char *affil, *div, *city, *sub, *country, *street, *email, *fax, *phone, *postal_code;
};

struct Author {
  PersonId* name;
  uint8_t level;    // 1 primary, 2 secondary, 0 when not set
  uint8_t role;     // AUTHORROLE_..., 0 when not set
  uint8_t is_corr;  // corresponding author: 0 no, 1 yes, 255 when not set
  Affil* affil;
};

enum : uint8_t { AUTHLIST_STD = 1, AUTHLIST_PL, AUTHLIST_STR };

struct AuthList {
  uint8_t choice;  // AUTHLIST_...
  ValNode* names;  // nodes that hold an Author (AUTHLIST_STD) or a text each
  Affil* affil;
};

struct CitRetract {
  uint8_t type;  // RETRACT_...
  char* exp;
};

struct PubStatusDate {
  uint8_t pubstatus;  // PUBSTATUS_...
  Date* date;
  PubStatusDate* next;
};

struct Imprint {
  Date* date;
  char *volume, *issue, *pages, *section, *part_sup, *language;
  Date* cprt;      // of the copyright
  Affil* pub;      // publisher
  uint8_t prepub;  // PREPUB_..., 0 when not set
  char* part_supi;
  CitRetract* retract;
  uint8_t pubstatus;  // PUBSTATUS_..., 0 when not set
  PubStatusDate* history;
};

enum : uint8_t { CITART_JOURNAL = 1, CITART_BOOK, CITART_PROC };

struct CitArt {
  Title* title;
  AuthList* authors;
  uint8_t from;  // CITART_...
  void* source;  // a CitJour, otherwise a CitBook
  ArticleId* ids;
};

struct CitJour {
  Title* title;
  Imprint* imp;
};

enum : uint8_t { CITBOOK_BOOK, CITBOOK_PROC, CITBOOK_LETTER };
enum : uint8_t { MEETING_NUMBER = 1, MEETING_DATE, MEETING_PLACE };

// Also proceedings and letters.
struct CitBook {
  Title *title, *coll;
  AuthList* authors;
  Imprint* imp;
  uint8_t other_kind;   // CITBOOK_...
  uint8_t letter_type;  // LETTER_..., 0 when not set
  void* other;  // of proceedings the meeting, a list of MEETING_... nodes; of a letter its id
};

struct PatPriority {
  char *country, *number;
  Date* date;
  PatPriority* next;
};

struct CitPat {
  char* title;
  AuthList* authors;
  char *country, *doc_type, *number;
  Date* date_issue;
  ValNode* class_;  // texts
  char* app_number;
  Date* app_date;
  AuthList *applicants, *assignees;
  PatPriority* priority;
  char* abstract;
};

struct IdPat {
  char *country, *number, *app_number, *doc_type;
};

struct CitGen {
  char* cit;
  AuthList* authors;
  int32_t phuid;  // -1 when there is none
  Title* journal;
  char *volume, *issue, *pages;
  Date* date;
  int16_t serial_number;  // -1 when there is none
  char* title;
  int32_t lmid;  // -1 when there is none
};

struct CitSub {
  AuthList* authors;
  Imprint* imp;
  uint8_t medium;  // MEDIUM_..., 0 when not set
  Date* date;
  char* descr;
};

bool BiblioAsnLoad();

Affil* AffilNew();
Affil* AffilFree(Affil*);
Affil* AffilAsnRead(AsnIo*, AsnType*);
bool AffilAsnWrite(const Affil*, AsnIo*, AsnType*);
AuthList* AuthListNew();
AuthList* AuthListFree(AuthList*);
AuthList* AuthListAsnRead(AsnIo*, AsnType*);
bool AuthListAsnWrite(const AuthList*, AsnIo*, AsnType*);
Author* AuthorNew();
Author* AuthorFree(Author*);
Author* AuthorAsnRead(AsnIo*, AsnType*);
bool AuthorAsnWrite(const Author*, AsnIo*, AsnType*);
Imprint* ImprintNew();
Imprint* ImprintFree(Imprint*);
Imprint* ImprintAsnRead(AsnIo*, AsnType*);
bool ImprintAsnWrite(const Imprint*, AsnIo*, AsnType*);
CitRetract* CitRetractNew();
CitRetract* CitRetractFree(CitRetract*);
CitRetract* CitRetractAsnRead(AsnIo*, AsnType*);
bool CitRetractAsnWrite(const CitRetract*, AsnIo*, AsnType*);
PubStatusDate* PubStatusDateNew();
PubStatusDate* PubStatusDateFree(PubStatusDate*);
PubStatusDate* PubStatusDateAsnRead(AsnIo*, AsnType*);
bool PubStatusDateAsnWrite(const PubStatusDate*, AsnIo*, AsnType*);
Title* TitleFree(Title*);
Title* TitleAsnRead(AsnIo*, AsnType*);
bool TitleAsnWrite(const Title*, AsnIo*, AsnType*);
ArticleId* ArticleIdNew();
ArticleId* ArticleIdFree(ArticleId*);
ArticleId* ArticleIdAsnRead(AsnIo*, AsnType*);
bool ArticleIdAsnWrite(const ArticleId*, AsnIo*, AsnType*);
CitArt* CitArtNew();
CitArt* CitArtFree(CitArt*);
CitArt* CitArtAsnRead(AsnIo*, AsnType*);
bool CitArtAsnWrite(const CitArt*, AsnIo*, AsnType*);
CitJour* CitJourNew();
CitJour* CitJourFree(CitJour*);
CitJour* CitJourAsnRead(AsnIo*, AsnType*);
bool CitJourAsnWrite(const CitJour*, AsnIo*, AsnType*);
CitBook* CitBookNew();
CitBook* CitBookFree(CitBook*);
CitBook* CitBookAsnRead(AsnIo*, AsnType*);
bool CitBookAsnWrite(const CitBook*, AsnIo*, AsnType*);
CitPat* CitPatNew();
CitPat* CitPatFree(CitPat*);
CitPat* CitPatAsnRead(AsnIo*, AsnType*);
bool CitPatAsnWrite(const CitPat*, AsnIo*, AsnType*);
IdPat* IdPatNew();
IdPat* IdPatFree(IdPat*);
IdPat* IdPatAsnRead(AsnIo*, AsnType*);
bool IdPatAsnWrite(const IdPat*, AsnIo*, AsnType*);
CitGen* CitGenNew();
CitGen* CitGenFree(CitGen*);
CitGen* CitGenAsnRead(AsnIo*, AsnType*);
bool CitGenAsnWrite(const CitGen*, AsnIo*, AsnType*);
CitSub* CitSubNew();
CitSub* CitSubFree(CitSub*);
CitSub* CitSubAsnRead(AsnIo*, AsnType*);
bool CitSubAsnWrite(const CitSub*, AsnIo*, AsnType*);
// Proceedings and letters are freed as books.
CitBook* CitProcAsnRead(AsnIo*, AsnType*);
bool CitProcAsnWrite(const CitBook*, AsnIo*, AsnType*);
CitBook* CitLetAsnRead(AsnIo*, AsnType*);
bool CitLetAsnWrite(const CitBook*, AsnIo*, AsnType*);

PatPriority* PatPriorityNew();
PatPriority* PatPrioritySetFree(PatPriority*);
PatPriority* PatPrioritySetAsnRead(AsnIo*, AsnType* set, AsnType* element);
bool PatPrioritySetAsnWrite(const PatPriority*, AsnIo*, AsnType* set, AsnType* element);

}  // namespace quorl
