#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "platform/files/file.h"

namespace migration {

// The messages that lie one behind the other in a piece of a file, of which only their headers tell where each begins.
// What lies between and is none is passed over. The file may be larger than the memory.
class MessageFinder {
 public:
  // It reads so much at once, or what a message takes. stop: asked each time; then there is no next one.
  MessageFinder(platform::File* file, int64_t begin, int64_t end, size_t piece = 8 << 20,
                std::function<bool()> stop = {})
      : file_(file), begin_(begin), end_(end), piece_(piece), stop_(std::move(stop)), offset_(begin) {}

  struct Found {
    int64_t offset = 0;
    std::string_view text;  // until the next call
    bool is_cut = false;    // it breaks off within its body
  };
  bool Next(Found* found);
  // Behind what was never written, or was destroyed, comes a message, or what is left of one: where such pieces are,
  // and where pieces of other files lie in their place. Complete once there is no next one.
  const std::set<int64_t>& remains() const { return remains_; }

 private:
  bool Read(size_t size);  // that much, from where it has come to

  platform::File* const file_;
  const int64_t begin_, end_;
  const size_t piece_;
  const std::function<bool()> stop_;
  std::string text_;
  int64_t offset_;  // of `text_`
  size_t at_ = 0;   // in `text_`
  std::set<int64_t> remains_;
  bool told_foreign_ = false;  // among them is one since the last message
};

// A message that was cut off there. header: its size.
bool EndsInHeader(std::string_view message, size_t header);

}  // namespace migration
