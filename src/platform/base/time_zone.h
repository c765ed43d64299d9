#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

// A zone of the computer's own database. Its updates keep that true; what a library brings along is as old as the
// library. A zone lives for ever and never changes; any thread.
class TimeZone {
 public:
  // From `time` on the clock shows `offset` seconds more than that of Greenwich.
  struct Change {
    int64_t time = 0;
    int offset = 0;
    bool is_summer = false;
  };
  // On which day of each year the clock is put: the `week`th `weekday` (0 Sunday) of the month, 5 for the last one, so
  // many seconds after its midnight by the clock before. They may lie on another day.
  struct YearlyRule {
    int month = 0, week = 0, weekday = 0, seconds = 0;
  };

  static const TimeZone* Find(const std::string& name);  // null: the database does not have it
  static std::string GetLocalName();                     // "Etc/UTC" when nobody has said it

  int GetOffset(int64_t seconds) const;
  // Of what the clock shows, as if it were that of Greenwich. A time that a change skips is moved on; of a doubled one
  // the first counts.
  int64_t FromClock(int64_t clock) const;

  // The first one holds for all time before, the last ones lie in the year 2100.
  const std::vector<Change>& changes() const { return changes_; }
  // How the clock is put each year from `rules_since` on, to summer time and back. None: it stays as it is then.
  struct Rules {
    YearlyRule to_summer, to_winter;
    int since = 0;
  };
  const std::optional<Rules>& rules() const { return rules_; }

 private:
  bool Read(const std::string& file);
  void AddYears(const std::string& posix);

  std::vector<Change> changes_;
  std::optional<Rules> rules_;
};

}  // namespace platform
