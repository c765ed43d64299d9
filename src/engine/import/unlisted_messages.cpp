#include "engine/import/unlisted_messages.h"

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "platform/base/ascii.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"
#include "shared/text.h"

namespace migration {
namespace {

constexpr size_t kLongestHeader = 16 << 10;  // of which it is asked, and that for each line
constexpr size_t kLeastHole = 64;            // other files have a few zeros everywhere

// Where something is written. A hole may be gigabytes long: it is not looked at byte by byte.
size_t FindBehindHole(std::string_view text, size_t at) {
  static constexpr char kHole[4096] = {};
  while (text.substr(at).starts_with(std::string_view(kHole, sizeof kHole))) at += sizeof kHole;
  return text.find_first_not_of('\0', at);
}

// A text may quote the header of another mail, but not all lines of it. Of a damaged one some may be left, or only its
// begin, where the file was cut off.
bool BeginsMessage(std::string_view text) {
  constexpr const char* kFirst[] = {"Received", "Return-Path", "Delivered-To", "DKIM-Signature", "From",  "To",
                                    "Date",     "Subject",     "Message-ID",   "MIME-Version",   "Sender"};
  constexpr size_t kLongestName = 20;
  const std::string_view start = text.substr(0, kLongestName);
  const std::string_view name = start.substr(0, start.find(':'));
  const auto is_name = [&](const char* each) { return platform::EqualsIgnoringCase(name, each); };
  if (!name.starts_with("X-") && !text.starts_with("From ") && std::ranges::none_of(kFirst, is_name)) return false;
  mime::MessageHeader header;
  if (!header.Parse(text.substr(0, kLongestHeader))) return false;
  const auto has = [&](const char* field) { return !header.Get(field).empty(); };
  const int count = has("Message-ID") + has("Received") + has("MIME-Version");
  return count + has("From") > 1 || (count > 0 && EndsInHeader(text, header.size()));
}

// Texts have such characters here and there at most.
bool IsForeign(char character) {
  constexpr std::string_view kOfTexts = "\b\t\n\v\f\r\x0E\x0F\x1A\x1B";
  return (character >= 0 && character < ' ' && !kOfTexts.contains(character)) || character == 0x7F;
}

// Where a piece of another file begins. zeros: or nothing was ever written.
size_t FindForeign(std::string_view text, bool zeros) {
  constexpr int kFew = 16;
  constexpr size_t kNear = 128;
  size_t begin = 0, last = 0;
  int count = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\0' && !zeros) at = FindBehindHole(text, at);
    if (at == text.npos) break;
    if (!IsForeign(text[at])) continue;
    if (count == 0 || at - last > kNear) begin = at, count = 0;
    last = at;
    if (++count == kFew) return begin;
  }
  return text.npos;
}

// At the begin of a line, or behind a hole. remains: where something else lies behind one.
size_t FindBegin(std::string_view text, size_t line, bool is_behind_hole = false,
                 std::vector<size_t>* remains = nullptr) {
  while (line < text.size()) {
    const size_t begin = FindBehindHole(text, line);
    if (begin == text.npos || BeginsMessage(text.substr(begin))) return begin;
    const size_t end = std::min(text.find('\n', begin), text.size());
    is_behind_hole = is_behind_hole || begin - line >= kLeastHole;
    if (is_behind_hole && !shared::TrimAscii(text.substr(begin, end - begin)).empty()) {
      if (remains) remains->push_back(begin);
      is_behind_hole = false;
    }
    line = end + 1;
  }
  return text.npos;
}

// What stands behind the last part. "": there are no parts.
std::string MakeLastLine(std::string_view header) {
  const mime::Part root = mime::ParseStructure(header);
  const auto boundary = root.parameters.find("boundary");
  return boundary == root.parameters.end() ? "" : "\n--" + boundary->second + "--";
}

// npos: not in this text.
size_t FindEnd(std::string_view text, size_t begin, bool has_more) {
  mime::MessageHeader header;
  header.Parse(text.substr(begin));
  const size_t body = begin + header.size();
  const size_t gap = text.find(std::string(1024, '\0'), body);
  const std::string_view written = text.substr(0, gap);
  // What is attached may be a message, too.
  if (const std::string last_line = MakeLastLine(text.substr(begin, header.size())); !last_line.empty()) {
    const size_t last = written.find(last_line, body - 1);
    if (last != text.npos) return std::min(written.find('\n', last + 1), gap);
    if (has_more && gap == text.npos) return text.npos;
  }
  const size_t line = written.find('\n', body);
  const size_t end = line == text.npos ? gap : std::min(FindBegin(written, line + 1), gap);
  const size_t foreign = FindForeign(text.substr(body, end - body), true);
  return foreign == text.npos ? end : body + foreign;
}

// A message that something else than another one follows.
bool IsUnfinished(std::string_view message) {
  mime::MessageHeader header;
  header.Parse(message);
  const std::string last_line = MakeLastLine(message.substr(0, header.size()));
  return last_line.empty() ? !message.ends_with('\n') : !message.contains(last_line);
}

}  // namespace

bool EndsInHeader(std::string_view message, size_t header) {
  const std::string_view fields = message.substr(0, header);
  return message.find('\n', header) == message.npos && !fields.ends_with("\n\r\n") && !fields.ends_with("\n\n");
}

bool MessageFinder::Read(size_t size) {
  if (stop_ && stop_()) return false;
  offset_ += static_cast<int64_t>(at_);
  at_ = 0;
  text_.resize(std::clamp<int64_t>(end_ - offset_, 0, static_cast<int64_t>(size)));
  return !text_.empty() && file_->ReadAt(offset_, text_.data(), std::ssize(text_)) == std::ssize(text_);
}

bool MessageFinder::Next(Found* found) {
  constexpr size_t kLargest = size_t{512} << 20;
  if (text_.empty() && !Read(piece_)) return false;
  for (;;) {
    const bool has_more = offset_ + std::ssize(text_) < end_;
    // A header may be cut off there.
    const size_t certain = has_more ? text_.size() - std::min(text_.size(), kLongestHeader) : text_.size();
    std::vector<size_t> remains;
    const size_t begin = FindBegin(text_, at_, begin_ > 0 && at_ == 0 && offset_ == begin_, &remains);
    // Of what was destroyed nothing else need be left.
    const size_t foreign = FindForeign(std::string_view(text_).substr(at_, std::min(begin, certain) - at_), false);
    if (remains.empty() && foreign != text_.npos && !told_foreign_) remains.push_back(at_ + foreign);
    for (const size_t each : remains) {
      if (each >= certain) continue;
      remains_.insert(offset_ + static_cast<int64_t>(each));
      told_foreign_ = true;
    }
    if (begin >= certain) {
      if (!has_more) return false;
      const bool is_hole = begin == text_.npos && FindBehindHole(text_, at_) == text_.npos;
      const size_t line = is_hole ? 0 : std::string_view(text_).substr(0, certain).rfind('\n') + 1;  // npos: 0
      at_ = begin != text_.npos ? begin : line > at_ ? line : certain;
      if (!Read(piece_)) return false;
      continue;
    }
    at_ = begin;
    size_t end = FindEnd(text_, begin, has_more && text_.size() < kLargest);
    if (has_more && end >= certain && text_.size() - begin < kLargest) {
      if (!Read(begin == 0 ? 2 * text_.size() : std::max(piece_, text_.size()))) return false;
      continue;
    }
    end = std::min(end, text_.size());
    at_ = end;
    const size_t behind = std::string_view(text_).substr(0, end).find_last_not_of('\0') + 1;
    const std::string_view message = std::string_view(text_).substr(begin, behind - begin);
    const bool breaks_off = behind == text_.size() ? end_ >= file_->size() : IsForeign(text_[behind]);
    told_foreign_ = false;
    *found = {offset_ + static_cast<int64_t>(begin), message, breaks_off && IsUnfinished(message)};
    return true;
  }
}

}  // namespace migration
