#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/ical_component.h"
#include "platform/base/time.h"
#include "platform/base/time_zone.h"

namespace ical {

// The time zone that a file describes itself (VTIMEZONE).
class ZoneRules {
 public:
  explicit ZoneRules(const Component& vtimezone);
  bool ok() const { return !changes_.empty(); }
  const std::string& tzid() const { return tzid_; }
  const std::string& source() const { return source_; }             // its text; "" when that is too long to be kept
  int64_t FromWallClock(const platform::CalendarTime& time) const;  // as the functions in ical_zone.h
  platform::CalendarTime ToWallClock(int64_t seconds) const;
  // Whether an event has another hour by these rules than by those of the computer. Some files list the changes of a
  // few years only, or half of the year: what they do not say is not compared.
  bool DiffersFrom(const platform::TimeZone& zone, const platform::CalendarTime& start, bool repeats) const;

 private:
  // The clock is put from one offset to another, in seconds east of Greenwich.
  struct Change {
    int64_t time = 0;  // by the clock before
    int64_t from = 0, to = 0;
    bool operator<(const Change& other) const { return time < other.time; }
  };
  void AddChanges(const Component& observance);

  std::string tzid_, source_;
  int64_t GetOffset(int64_t seconds) const;

  std::vector<Change> changes_;  // in ascending order
  bool has_rule_without_end_ = false;
};
using ZoneRulesPtr = std::shared_ptr<const ZoneRules>;

// From the text of a VTIMEZONE; null: that says nothing, or it is none.
ZoneRulesPtr ReadZoneRules(std::string_view text);

}  // namespace ical
