/*
 * Loads a whole file as UTF-8 and then cuts one record after another out of it. Init must succeed
 * before reading; it picks the separator, and each ReadNext goes on from where the last one
 * stopped. When a quote opens a field, FindEnd looks ahead for its closing quote, and ReadNext
 * copies up to there, line ends included.
 */
#include "shared/csv_reader.h"

#include <algorithm>
#include <array>
#include <optional>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/charset.h"

namespace shared {
namespace {

// Counts within the first line that is not blank, outside quotes: "a;b;c,d" has two semicolons and
// one comma, so the semicolon wins. A tie goes to the earlier in kSeparators, hence a comma when
// there are none.
char FindSeparator(std::string_view text) {
  constexpr std::string_view kSeparators = ",;\t";
  std::array<int, kSeparators.size()> counts{};
  bool quoted = false;
  for (const char c : text.substr(std::min(text.find_first_not_of("\r\n"), text.size()))) {
    if (c == '"') quoted = !quoted;
    if (quoted) continue;
    if (c == '\r' || c == '\n') break;
    if (const size_t at = kSeparators.find(c); at != kSeparators.npos) ++counts[at];
  }
  return kSeparators[std::ranges::max_element(counts) - counts.begin()];
}

}  // namespace

bool CsvReader::Init(const std::string& path) {
  constexpr int64_t kLargest = 256 << 20;
  const std::optional<std::string> bytes = platform::ReadFile(path, kLargest);
  if (!bytes) {
    LOG(ERROR) << "Init : Open file failed.";
    return false;
  }
  // Of the whole file: a single record tells too little of its charset.
  const std::string_view content = *bytes;
  // A byte order mark settles the charset and is cut off, or it would stick to the first field.
  if (content.starts_with("\xFF\xFE")) {
    text_ = ConvertCharsetToUtf8(content.substr(2), "utf-16le");
  } else if (content.starts_with("\xFE\xFF")) {
    text_ = ConvertCharsetToUtf8(content.substr(2), "utf-16be");
  } else {
    text_ = ConvertCharsetToUtf8(content.substr(content.starts_with("\xEF\xBB\xBF") ? 3 : 0));
  }
  position_ = 0;
  searched_ = 0;
  separator_ = FindSeparator(text_);
  return true;
}

bool CsvReader::ReadFirst(std::vector<std::string>* fields) {
  position_ = 0;
  searched_ = 0;
  return ReadNext(fields);
}

bool CsvReader::Closes(size_t quote) const {
  const size_t next = text_.find_first_not_of(' ', quote + 1);
  return next == text_.npos || text_[next] == separator_ || text_[next] == '\r' || text_[next] == '\n';
}

// Needs some character other than a space before the quote; in FindEnd the opening quote is always
// there.
bool CsvReader::BeginsField(size_t quote) const {
  const size_t last = text_.find_last_not_of(' ', quote - 1);
  return text_[last] == separator_ || text_[last] == '\r' || text_[last] == '\n';
}

size_t CsvReader::FindEnd(size_t open) {
  bool one_line = true;
  size_t i = open + 1;
  for (; i < text_.size(); ++i) {
    if (text_[i] == '\r' || text_[i] == '\n') one_line = false;
    if (text_[i] != '"') {
      if (open < searched_) return text_.npos;  // who searched has seen all quotes but those that stand side by side
      continue;
    }
    // A doubled quote stands for one and closes nothing: in "a""b", the search passes the pair and
    // ends at the quote after b.
    if (i + 1 < text_.size() && text_[i + 1] == '"') {
      ++i;
    } else if (Closes(i)) {
      return i;
    } else if (!one_line && BeginsField(i)) {  // of another record, which this one would take along
      break;
    }
  }
  // Later quotes before this point give up at the first other character. Otherwise a file full of
  // unclosed quotes would be scanned again from each of them.
  searched_ = i;
  return text_.npos;
}

bool CsvReader::ReadNext(std::vector<std::string>* fields) {
  fields->clear();
  while (!IsEnd() && (text_[position_] == '\r' || text_[position_] == '\n')) ++position_;  // blank lines, too
  if (IsEnd()) return false;
  std::string field;
  // Spaces keep this true, so a quote after them still opens a field; the spaces stay in it.
  bool is_blank = true;     // so far
  size_t end = text_.npos;  // of the field in quotes that is being read
  for (; !IsEnd(); ++position_) {
    const char c = text_[position_];
    if (position_ == end) {
      end = text_.npos;
    } else if (end != text_.npos) {
      field += c;
      // Skips the second quote of a pair but never steps onto `end`; past it, the field would
      // swallow the rest of the text.
      if (c == '"' && text_[position_ + 1] == '"' && position_ + 1 < end) ++position_;
    } else if (c == '"' && is_blank) {
      end = FindEnd(position_);
      if (end == text_.npos) field += c;
      is_blank = false;
    } else if (c == separator_) {
      fields->push_back(std::move(field));
      field.clear();
      is_blank = true;
    } else if (c == '\r' || c == '\n') {
      break;
    } else {
      field += c;
      is_blank &= c == ' ';
    }
  }
  // The last field has no separator after it, so "a," gives two fields, the second empty.
  fields->push_back(std::move(field));
  return true;
}

}  // namespace shared
