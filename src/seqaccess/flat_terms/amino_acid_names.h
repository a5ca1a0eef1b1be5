// The names of amino acids in flat files, and small functions for the texts there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quorl {

// The letter of an abbreviation ("Phe", "TERM", "OTHER") whatever its case.
std::optional<uint8_t> amino_acid_letter(std::string_view abbreviation);
// The same, or a letter itself; 'X' for anything else.
uint8_t ValidAminoAcid(const char* text);

// "Sec", "TERM", "OTHER"; empty for what is no residue of the alphabet (AATYPE_...).
std::string Get3LetterSymbol(uint8_t alphabet, uint8_t residue);

char* TextSave(const char* text, size_t length);  // a new text: the first `length` bytes at most
size_t DelTailBlank(char* text);                  // in place; gives the length that is left
// The place of a text, whatever its case, in an array; -1 for none.
int16_t MatchArrayStringIcase(const char* const* array, int16_t count, const char* text);

}  // namespace quorl
