#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace storage {

// Where words of a long text stand, every so often, as bytes for the database: what surrounds a hit is then read
// without all that lies before it. "": the text is short.
std::string NotePlaces(std::string_view text);

struct TextRange {
  int first_word = 0;
  size_t begin = 0, size = std::string::npos;  // npos: to the end of the text
};
// What holds the words from one to another, and as little else as was noted.
TextRange FindRange(std::string_view places, int first_word, int last_word);

}  // namespace storage
