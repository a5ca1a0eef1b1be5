// Pieces of the text that tells where a work was published. Each is empty when there is nothing to
// tell.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "objects/citation/bibliography.h"

namespace quorl {

std::string year_of(const Date* date);  // "2001"
std::string in_parentheses(const std::string& year);
std::string with_blank(const std::string& text);  // in front

bool is_unpublished(const Imprint& imprint);
std::string DoSup(const Imprint& imprint);  // " Suppl 1 (3)"
std::string upper_title(const CitBook& book);

// Where inventors or owners of a patent are, each part closed by a semicolon, behind their names.
std::string patent_address(const Affil* affiliation, std::string names = "", char between = ' ');

// Does a text say that nobody can read the work yet?
bool is_not_yet_published(std::string_view text);

// Databases leave notes about their work in comments; those are not for readers.
bool is_staff_note(std::string_view comment);
// That the database's staff typed the entry from a journal; empty for others.
std::string GetKxbbsqStatement(const SeqId* ids);

bool begins_with(std::string_view text, std::string_view beginning);  // whatever the case

// A range of pages in full: "123-145" for "123-45". None when it makes no sense.
std::optional<std::string> completed_pages(std::string_view pages);
std::string FixPages(std::string_view pages);  // the same, but then as it is

}  // namespace quorl
