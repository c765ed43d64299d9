#pragma once

#include <string>
#include <string_view>

// Unicode's normal forms, for texts of strangers, too: sorting a row of marks takes the square of its length, so one of
// more than 30 is sorted in pieces. No language has such rows.
namespace shared {

// Appends the text in small letters of the usual width, composed: so it is compared where case and width do not count.
void FoldCase(std::string_view text, std::string* folded);
std::u16string Compose(std::u16string_view text);

}  // namespace shared
