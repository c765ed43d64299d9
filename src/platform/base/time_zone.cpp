/*
 * Turns a binary zone file of the system into a sorted list of offset changes and answers from it
 * in both directions. `Find` checks the name, reads the file once under a lock and keeps the zone;
 * `Read` takes the 64-bit half of the file, and `AddYears` continues the list from the rule in its
 * last line. `GetOffset` and `FromClock` are binary searches, so they need `changes_` sorted and
 * not empty, which `Read` sees to before `Find` hands a zone out. After that a zone is const, and
 * its readers take no lock.
 */
#include "platform/base/time_zone.h"

#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>

namespace platform {
namespace {

// `AddYears` writes changes out up to this year; a later time gets the offset of the last change
// in the list.
constexpr int kLastYear = 2100;
constexpr size_t kMostBytes = 1 << 20, kMostChanges = 10'000;
constexpr char kFolder[] = "/usr/share/zoneinfo/";
// Far enough from the end of the range that an offset can be added without overflow. A file with
// an earlier time fails the sort check in `Read`.
constexpr int64_t kBeforeAll = INT64_MIN / 4;

// Names come from files of strangers: they stay in the folder, and are names of zones.
bool IsName(const std::string& name) {
  const auto is_allowed = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-' ||
           c == '+' || c == '/';
  };
  // No dot is allowed, so a name cannot climb out by `..`, and the capital at its start rules out
  // an absolute path: "America/New_York" passes, "/etc/x" does not.
  return !name.empty() && name.size() < 64 && name[0] >= 'A' && name[0] <= 'Z' && std::ranges::all_of(name, is_allowed);
}

// Big-endian numbers of a file; zeros behind its end.
class Reader {
 public:
  Reader(const std::string& data, size_t at) : data_(data), at_(at) {}
  int64_t Read(int bytes) {
    uint64_t value = 0;
    // The position moves on behind the end as well, so a short file yields zeros and no read out
    // of bounds.
    for (int i = 0; i < bytes; ++i, ++at_) value = value << 8 | (at_ < data_.size() ? uint8_t(data_[at_]) : 0);
    // Four-byte numbers carry a sign: FF FF B9 B0 is -18000. Single bytes come back as 0 to 255.
    if (bytes == 4) return static_cast<int32_t>(value);
    return static_cast<int64_t>(value);
  }
  size_t at() const { return at_; }
  void Skip(size_t bytes) { at_ += bytes; }

 private:
  // Only a reference: the data must outlive the reader.
  const std::string& data_;
  size_t at_;
};

struct Header {
  size_t utc_marks = 0, standard_marks = 0, leaps = 0, times = 0, types = 0, letters = 0;
};
// `at` must not lie behind the end of the data, or `compare` throws; hence the test of `begin` in
// `Read`.
std::optional<Header> ReadHeader(const std::string& data, size_t at) {
  constexpr size_t kBeforeCounts = 20;
  if (data.compare(at, 4, "TZif") != 0) return std::nullopt;
  Reader reader(data, at + kBeforeCounts);
  Header header;
  // The order in which the file stores the counts, so this list must not be rearranged.
  for (size_t* count :
       {&header.utc_marks, &header.standard_marks, &header.leaps, &header.times, &header.types, &header.letters}) {
    const int64_t value = reader.Read(4);
    // The limit also keeps the sums in `GetLength` from overflowing.
    if (value < 0 || value > static_cast<int64_t>(kMostBytes)) return std::nullopt;
    *count = static_cast<size_t>(value);
  }
  return header;
}
// Header and body together. Each time has one more byte for the number of its type: 2 times of 8
// bytes, 3 types and 12 letters give 44 + 18 + 18 + 12 = 92.
size_t GetLength(const Header& header, size_t time_size) {
  constexpr size_t kHeader = 44, kType = 6;
  return kHeader + header.times * (time_size + 1) + header.types * kType + header.letters +
         header.leaps * (time_size + 4) + header.standard_marks + header.utc_marks;
}

// "EST5EDT,M3.2.0,M11.1.0": the last line of a file, for the years that it does not list.
class PosixReader {
 public:
  explicit PosixReader(const std::string& text) : text_(text) {}

  // True without `has_summer_` means one offset all year. False means that the text was not
  // understood to its end.
  bool Read() {
    if (!SkipName() || !ReadTime(&winter_)) return false;
    // The text counts hours west of Greenwich, the fields count seconds east: "EST5EDT" gives
    // -18000 for winter and, an hour more, -14400 for summer.
    winter_ = -winter_;
    summer_ = winter_ + 3600;
    if (at_ == text_.size()) return true;
    if (!SkipName()) return false;
    // Summer time may name its own offset: in "<+1030>-10:30<+11>-11,M10.1.0,M4.1.0" it is only
    // half an hour ahead.
    if (at_ < text_.size() && text_[at_] != ',') {
      if (!ReadTime(&summer_)) return false;
      summer_ = -summer_;
    }
    has_summer_ = ReadRule(&to_summer_) && ReadRule(&to_winter_) && at_ == text_.size();
    return has_summer_;
  }

  bool has_summer_ = false;
  int winter_ = 0, summer_ = 0;
  TimeZone::YearlyRule to_summer_, to_winter_;

 private:
  bool SkipName() {
    const size_t begin = at_;
    if (at_ < text_.size() && text_[at_] == '<') {
      // Names in angle brackets may hold digits and signs. If the closing one is absent, `find`
      // gives `npos`, and `min` turns that into the end of the text.
      at_ = std::min(text_.find('>', at_), text_.size() - 1) + 1;
    } else {
      while (at_ < text_.size() && isalpha(static_cast<unsigned char>(text_[at_]))) ++at_;
    }
    return at_ > begin;
  }
  bool ReadNumber(int* number) {
    const size_t begin = at_;
    // Four digits at most, so that the hours times 3600 still fit an int.
    for (*number = 0; at_ < text_.size() && at_ < begin + 4 && text_[at_] >= '0' && text_[at_] <= '9'; ++at_) {
      *number = *number * 10 + text_[at_] - '0';
    }
    return at_ > begin;
  }
  bool Take(char c) {
    if (at_ == text_.size() || text_[at_] != c) return false;
    ++at_;
    return true;
  }
  bool ReadTime(int* seconds) {
    const bool negative = Take('-');
    if (!negative) Take('+');
    int hours = 0, minutes = 0, rest = 0;
    // Minutes and seconds are optional, but a colon without a number behind it fails.
    if (!ReadNumber(&hours) || (Take(':') && !ReadNumber(&minutes)) || (Take(':') && !ReadNumber(&rest))) return false;
    *seconds = hours * 3600 + minutes * 60 + rest;
    // Applied last, so that the sign covers the minutes too: "-10:30" is -37800.
    if (negative) *seconds = -*seconds;
    return true;
  }
  bool ReadRule(TimeZone::YearlyRule* rule) {
    constexpr int kTwoOClock = 7200;
    rule->seconds = kTwoOClock;
    // Only the form with month, week and weekday is taken; others make `Read` fail. ",M10.5.0/3"
    // means the last Sunday of October at 10800 seconds, and without "/3" the 7200 from above
    // stay.
    return Take(',') && Take('M') && ReadNumber(&rule->month) && Take('.') && ReadNumber(&rule->week) && Take('.') &&
           ReadNumber(&rule->weekday) && (!Take('/') || ReadTime(&rule->seconds)) && rule->month >= 1 &&
           rule->month <= 12 && rule->week >= 1 && rule->week <= 5 && rule->weekday <= 6;
  }

  const std::string& text_;
  size_t at_ = 0;
};

// By the clock before the change.
int64_t GetClock(const TimeZone::YearlyRule& rule, int year) {
  using namespace std::chrono;
  // For M3.2.0 in 2024 this finds March 10, and with 7200 seconds the result is 02:00 of that day
  // as if in Greenwich. The caller subtracts the offset that held before the change.
  const year_month month = std::chrono::year(year) / rule.month;
  const weekday day(static_cast<unsigned>(rule.weekday));
  const sys_days date =
      rule.week == 5 ? sys_days(month / day[last]) : sys_days(month / day[static_cast<unsigned>(rule.week)]);
  return date.time_since_epoch().count() * int64_t{86'400} + rule.seconds;
}

int GetYear(int64_t seconds) {
  using namespace std::chrono;
  return int{year_month_day(floor<days>(sys_seconds(std::chrono::seconds(seconds)))).year()};
}

}  // namespace

const TimeZone* TimeZone::Find(const std::string& name) {
  static std::mutex mutex;
  // Left alive on purpose, so the pointers handed out stay valid while the process ends. The
  // `unique_ptr` keeps a zone in its place.
  static auto* const zones = new std::map<std::string, std::unique_ptr<const TimeZone>>;
  if (!IsName(name)) return nullptr;
  // Held while the file is read, so two threads do not load the same zone. A name that fails is
  // not remembered, and the next call tries the file again.
  const std::lock_guard lock(mutex);
  if (const auto known = zones->find(name); known != zones->end()) return known->second.get();
  auto zone = std::make_unique<TimeZone>();
  if (!zone->Read(kFolder + name)) return nullptr;
  return zones->emplace(name, std::move(zone)).first->second.get();
}

std::string TimeZone::GetLocalName() {
  std::string name;
  // A variable that is set wins even when empty; the name then fails in `Find`, and the result is
  // "Etc/UTC".
  if (const char* const set = getenv("TZ")) {
    name = *set == ':' ? set + 1 : set;
  } else {
    char target[256];
    const ssize_t length = readlink("/etc/localtime", target, sizeof target);
    // `readlink` writes no terminating zero, so the length must be passed. It returns -1 when the
    // path is no link, and the name stays empty for the next source.
    if (length > 0) name.assign(target, static_cast<size_t>(length));
    if (name.empty()) std::ifstream("/etc/timezone") >> name;
  }
  constexpr std::string_view kMark = "zoneinfo/";
  // "/usr/share/zoneinfo/Europe/Berlin" becomes "Europe/Berlin".
  if (const size_t at = name.find(kMark); at != name.npos) name.erase(0, at + kMark.size());
  return Find(name) ? name : "Etc/UTC";
}

// On false `changes_` may be half filled, so the object must be thrown away, as `Find` does.
bool TimeZone::Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return false;
  std::string data;
  // The last, short block sets the fail bit but still counts in `gcount`. The loop may go one
  // block over the limit, which the size check below then refuses.
  for (char block[4096]; data.size() <= kMostBytes && (file.read(block, sizeof block), file.gcount() > 0);) {
    data.append(block, static_cast<size_t>(file.gcount()));
  }
  // The first half is for readers of short numbers.
  const std::optional<Header> old = ReadHeader(data, 0);
  if (!old || data.size() > kMostBytes) return false;
  const size_t begin = GetLength(*old, 4);
  const std::optional<Header> header = begin < data.size() ? ReadHeader(data, begin) : std::nullopt;
  if (!header || header->types == 0 || header->times > kMostChanges) return false;
  const size_t end = begin + GetLength(*header, 8);
  if (end > data.size()) return false;

  constexpr size_t kHeader = 44;
  // Two readers in step: first come all times of 8 bytes, then one byte for each with its type, so
  // the types start after 9 bytes per time.
  Reader times(data, begin + kHeader), numbers(data, begin + kHeader + header->times * 8);
  const size_t types = begin + kHeader + header->times * 9;
  const auto add = [&](int64_t time, size_t type) {
    if (type >= header->types) return false;
    // Of the 6 bytes of a type the first 4 are the offset and the fifth is the summer flag; the
    // offset must be read first.
    Reader reader(data, types + type * 6);
    const int offset = static_cast<int>(reader.Read(4));
    changes_.push_back({time, offset, reader.Read(1) != 0});
    return true;
  };
  // The first type serves for the time before the first change, and it makes sure that the list
  // has an entry.
  if (!add(kBeforeAll, 0)) return false;
  for (size_t i = 0; i < header->times; ++i) {
    const int64_t time = times.Read(8);
    if (!add(time, static_cast<size_t>(numbers.Read(1)))) return false;
  }
  if (!std::ranges::is_sorted(changes_, {}, &Change::time)) return false;
  // A newline stands between the body and the rule. If none closes the rule, the count for
  // `substr` becomes huge and is cut at the end of the data.
  const size_t line = end + 1;
  if (line < data.size()) AddYears(data.substr(line, data.find('\n', line) - line));
  return true;
}

void TimeZone::AddYears(const std::string& text) {
  PosixReader posix(text);
  if (!posix.Read() || !posix.has_summer_) return;
  const auto get_year = [&](int year) {
    // Each rule is read by the clock before it: the start of summer by winter time, its end by
    // summer time.
    std::vector<Change> changes = {{GetClock(posix.to_summer_, year) - posix.winter_, posix.summer_, true},
                                   {GetClock(posix.to_winter_, year) - posix.summer_, posix.winter_, false}};
    // In the south summer time ends earlier in the year than it begins, so the two must be put in
    // order before they are appended.
    std::ranges::sort(changes, {}, &Change::time);
    return changes;
  };
  // Copied, because `back()` changes as the loop appends. Only later changes are added, so those
  // from the file are kept and not doubled.
  const int64_t last = changes_.back().time;
  for (int year = last > 0 ? GetYear(last) : 1970; year <= kLastYear; ++year) {
    for (const Change& change : get_year(year)) {
      if (change.time > last) changes_.push_back(change);
    }
  }
  // The listed years may go by the same rules.
  const auto is_listed = [this](const Change& change) {
    const auto found = std::ranges::lower_bound(changes_, change.time, {}, &Change::time);
    return found != changes_.end() && found->time == change.time && found->offset == change.offset;
  };
  // Goes back from the last year while both changes of the year before are in the list. For New
  // York with M3.2.0 and M11.1.0 it stops at 2007, as 2006 changed on other days.
  int since = kLastYear;
  while (since > 1970 && std::ranges::all_of(get_year(since - 1), is_listed)) --since;
  rules_ = {posix.to_summer_, posix.to_winter_, since};
}

int TimeZone::GetOffset(int64_t seconds) const {
  // The first change after `seconds`; the one before it holds, also when `seconds` is exactly its
  // time.
  const auto next = std::ranges::upper_bound(changes_, seconds, {}, &Change::time);
  return next == changes_.begin() ? next->offset : next[-1].offset;
}

int64_t TimeZone::FromClock(int64_t clock) const {
  // The last change that the clock before it has reached.
  size_t low = 0, high = changes_.size() - 1;
  while (low < high) {
    // Rounded up, so `middle` is at least 1 and has a predecessor, and the loop ends when `high`
    // is `low + 1`.
    const size_t middle = (low + high + 1) / 2;
    changes_[middle].time + changes_[middle - 1].offset <= clock ? void(low = middle) : void(high = middle - 1);
  }
  const Change& last = changes_[low];
  // New York, March 10, 2024: 02:30 has reached the change at 02:00 but lies below 03:00, where
  // the new clock starts. With the old offset it becomes 07:30 UTC, which shows as 03:30. In
  // November 01:30 has not reached the change at 02:00 summer time, so the first of the two is
  // taken.
  const bool is_skipped = low > 0 && clock < last.time + last.offset;
  return clock - (is_skipped ? changes_[low - 1].offset : last.offset);
}

}  // namespace platform
