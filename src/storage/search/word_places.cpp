/*
 * Notes the number and the byte offset of a word at least every 32 KiB or so of a long text, and
 * later turns a span of word numbers into the bytes to read.
 */
#include "storage/search/word_places.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "storage/search/tokenizer.h"

namespace storage {
namespace {

constexpr int kStep = 32 << 10;  // bytes

// Stored byte for byte, so with other fields or another order, places noted earlier would be
// misread.
struct Place {
  int32_t word = 0, byte = 0;
};

class PlaceNoter final : public platform::sql::TokenSink {
 public:
  bool Add(std::string_view, int begin, int, bool same_place) override {
    // A second token for the same word must not raise the number.
    if (same_place) return true;
    if (begin >= (places_.empty() ? 0 : places_.back().byte) + kStep) places_.push_back({word_, begin});
    ++word_;
    return true;
  }
  std::string Write() const { return {reinterpret_cast<const char*>(places_.data()), places_.size() * sizeof(Place)}; }

 private:
  int32_t word_ = 0;
  std::vector<Place> places_;
};

}  // namespace

std::string NotePlaces(std::string_view text) {
  if (text.size() < 2 * kStep) return {};
  PlaceNoter noter;
  MakeSearchTokenizer()->Tokenize(platform::sql::Tokenizer::kFunction, text, &noter);
  return noter.Write();
}

TextRange FindRange(std::string_view places, int first_word, int last_word) {
  std::vector<Place> noted(places.size() / sizeof(Place));
  if (noted.empty()) return {};
  memcpy(noted.data(), places.data(), noted.size() * sizeof(Place));
  TextRange range;
  // Say word 5000 is noted at byte 32770 and word 10000 at 65540. Words 6000 to 7000 then give
  // begin 32770 and size 32770; words 100 to 200 start at 0, which is never noted itself.
  const auto after = std::ranges::upper_bound(noted, first_word, {}, &Place::word);
  if (after != noted.begin()) range = {after[-1].word, static_cast<size_t>(after[-1].byte)};
  const auto end = std::ranges::upper_bound(noted, last_word, {}, &Place::word);
  if (end != noted.end()) range.size = end->byte - range.begin;
  return range;
}

}  // namespace storage
