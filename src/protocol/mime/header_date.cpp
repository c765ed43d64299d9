/*
 * Reads the date of a mail header into milliseconds in UTC, and writes such a number as a date in
 * local time. DateReader walks the text once and sorts its pieces by their first character: time,
 * zone and month are kept as they are met, other numbers are gathered in order. Join decides which
 * of these are day and year, so it must run last. A result of 0 stands for a text without a valid
 * date.
 */
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "protocol/mime/header_text.h"

namespace mime {
namespace {

constexpr std::string_view kMonths[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                        "jul", "aug", "sep", "oct", "nov", "dec"};
// Written but not compared, hence the capitals; kMonths is matched against words in lower case.
constexpr std::string_view kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

struct Zone {
  std::string_view name;
  int hours;
};
// Other names, such as GMT, match nothing here and leave the zone as it is, at first 0.
constexpr Zone kZones[] = {{"est", -5}, {"edt", -4}, {"cst", -6}, {"cdt", -5},
                           {"mst", -7}, {"mdt", -6}, {"pst", -8}, {"pdt", -7}};

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
bool IsLetter(char c) {
  return platform::ToLowerAscii(c) >= 'a' && platform::ToLowerAscii(c) <= 'z';
}

// Takes a date apart, in whatever order its pieces stand.
class DateReader {
 public:
  explicit DateReader(std::string_view text) : text_(text) {}

  int64_t Run() {
    while (at_ < text_.size()) {
      const char c = text_[at_];
      if (c == '(') {
        SkipComment();
      } else if (IsDigit(c)) {
        TakeDigits();
      } else if (IsLetter(c)) {
        TakeWord();
      } else if ((c == '+' || c == '-') && has_time_) {
        // Before the time a "-" only parts the numbers, as in 2025-07-01, and is skipped below.
        TakeZone();
      } else {
        ++at_;
      }
    }
    return Join();
  }

 private:
  void SkipComment() {
    int depth = 0;
    // Comments may hold others; one that is never closed runs to the end of the text.
    do {
      if (text_[at_] == '(') ++depth;
      if (text_[at_] == ')') --depth;
    } while (++at_ < text_.size() && depth > 0);
  }

  int ReadNumber() {
    int value = 0;
    const auto end = std::from_chars(text_.data() + at_, text_.data() + text_.size(), value);
    at_ = end.ptr - text_.data();
    // A number too large for int gives -1, which the range check in Join refuses for any part of
    // the date or time. at_ is past its digits all the same.
    return end.ec == std::errc() ? value : -1;
  }

  void TakeDigits() {
    const size_t begin = at_;
    const int value = ReadNumber();
    // Only the first number before a ":" starts the time. Others keep their count of digits, by
    // which Join recognises a year in front.
    if (at_ >= text_.size() || text_[at_] != ':' || has_time_) {
      numbers_.push_back({value, at_ - begin});
      return;
    }
    has_time_ = true;
    time_.hour = value;
    for (int* field : {&time_.minute, &time_.second}) {
      // Seconds may be missing. A ":" without a digit behind it is left to Run, which skips it.
      if (at_ + 1 >= text_.size() || text_[at_] != ':' || !IsDigit(text_[at_ + 1])) break;
      ++at_;
      *field = ReadNumber();
    }
    if (at_ < text_.size() && text_[at_] == '.') {  // parts of a second
      do {
        ++at_;
      } while (at_ < text_.size() && IsDigit(text_[at_]));
    }
  }

  void TakeWord() {
    const size_t begin = at_;
    while (at_ < text_.size() && IsLetter(text_[at_])) ++at_;
    const std::string word = platform::ToLowerAscii(text_.substr(begin, at_ - begin));
    // The start of the word is enough, so "July" and "Jul" both give 7. The first month found
    // stays.
    for (int i = 0; i < 12 && month_ == 0; ++i) {
      if (word.starts_with(kMonths[i])) month_ = i + 1;
    }
    // Needs the hour to be read already: 1 pm gives 13, 12 am gives 0, and 12 pm stays 12.
    if (word == "pm" && time_.hour < 12) time_.hour += 12;
    if (word == "am" && time_.hour == 12) time_.hour = 0;
    for (const Zone& zone : kZones) {
      if (word == zone.name) zone_minutes_ = zone.hours * 60;
    }
  }

  void TakeZone() {  // +0800, +08:00, -0330
    const int sign = text_[at_++] == '-' ? -1 : 1;
    const size_t begin = at_;
    if (at_ >= text_.size() || !IsDigit(text_[at_])) return;
    int value = ReadNumber();
    // "+8" and "+08" are hours alone and become 800, like "+0800"; the minutes of "+08:30" make it
    // 830.
    if (at_ - begin <= 2) {
      value *= 100;
      if (at_ + 1 < text_.size() && text_[at_] == ':' && IsDigit(text_[at_ + 1])) {
        ++at_;
        value += std::min(ReadNumber(), 99);
      }
    }
    // -0330 gives -(3 * 60 + 30) = -210 minutes. A value beyond 1500 is taken for no zone and
    // changes nothing.
    if (value >= 0 && value <= 1500) zone_minutes_ = sign * (value / 100 * 60 + value % 100);
  }

  int64_t Join() {
    if (month_ > 0 && numbers_.size() >= 2) {  // 1 Jul 2025, Jul 1 2025, 2025 Jul 1
      // The bool serves as an index: for 2025 Jul 1 the day is numbers_[1] and the year
      // numbers_[0].
      const bool year_first = numbers_[0].digits > 2;
      SetDay(numbers_[year_first], numbers_[!year_first]);
    } else if (month_ == 0 && numbers_.size() >= 3 && numbers_[0].digits == 4) {  // 2025-07-01
      month_ = numbers_[1].value;
      SetDay(numbers_[2], numbers_[0]);
    } else {
      // 01/07/2025 ends here too, as nothing tells which number is the month.
      return 0;
    }
    time_.month = month_;
    const bool valid = month_ >= 1 && month_ <= 12 && time_.day >= 1 && time_.day <= 31 && time_.year >= 1900 &&
                       time_.year <= 9999 && time_.hour >= 0 && time_.hour <= 24 && time_.minute >= 0 &&
                       time_.minute < 60 && time_.second >= 0 && time_.second <= 60;
    // 10:00 at +0800 is 02:00 in UTC, so the zone is subtracted.
    return valid ? platform::FromUtc(time_) - zone_minutes_ * 60'000 : 0;
  }

  struct Number {
    int value;
    size_t digits;
  };
  void SetDay(const Number& day, const Number& year) {
    time_.day = day.value;
    time_.year = year.value;
    // 25 becomes 2025 and 99 becomes 1999. Three digits count from 1900 too: 125 becomes 2025.
    if (year.value >= 0 && year.value < 50) time_.year += 2000;
    if (year.value >= 50 && year.value < 1000) time_.year += 1900;
  }

  // Only a view, so the caller's text must live until Run is done.
  const std::string_view text_;
  size_t at_ = 0;
  std::vector<Number> numbers_;  // that belong to no time and no zone
  platform::CalendarTime time_;
  int month_ = 0;
  int64_t zone_minutes_ = 0;
  bool has_time_ = false;
};

}  // namespace

int64_t ParseDate(std::string_view raw) {
  constexpr size_t kLongest = 1000;
  return DateReader(raw.substr(0, kLongest)).Run();
}

std::string FormatDate(int64_t ms) {
  const platform::CalendarTime time = platform::ToLocal(ms);
  // The local clock, read as if it were UTC, differs from ms by the zone. The sign is written
  // apart from the size: -210 gives "-", 03 and 30.
  const int64_t zone = (platform::FromUtc(time) - ms) / 60'000, size = std::abs(zone);
  std::string month(kMonths[time.month - 1]);
  month[0] = static_cast<char>(month[0] - 'a' + 'A');
  char text[64];
  snprintf(text, sizeof text, "%s, %d %s %04d %02d:%02d:%02d %c%02d%02d", kDays[time.weekday].data(), time.day,
           month.c_str(), time.year, time.hour, time.minute, time.second, zone < 0 ? '-' : '+',
           static_cast<int>(size / 60), static_cast<int>(size % 60));
  return text;
}

}  // namespace mime
