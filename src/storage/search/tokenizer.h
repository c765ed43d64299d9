#pragma once

#include <memory>
#include <string_view>

#include "platform/sql/full_text.h"

namespace storage {

// How the index and what is looked for fall into words: an ideograph, a kana or a Hangul syllable is one of its own, so
// that Chinese is found wherever it stands, without a dictionary; other letters and digits form runs, without regard to
// case and width. A whole e-mail address differs from a longer one that holds it.
// An index that was written otherwise is worth nothing: with a change here goes SearchStorage's version.
std::unique_ptr<platform::sql::Tokenizer> MakeSearchTokenizer();

// Bytes of the last word as it stands in the index. 0: the text has no word.
size_t GetLastWordSize(std::string_view text);

// The bytes of `word`, a piece of a text, that give at least `size` bytes in the index.
size_t GetTypedPart(std::string_view word, size_t size);

}  // namespace storage
