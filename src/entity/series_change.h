#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/ical.h"

// What a change of a whole series means for its rule and its occurrences.
namespace shared {

// The rule in the days of this computer's clock: what is on Wednesday evenings in New York is on Thursdays in Shanghai.
// For reading only.
std::string GetRuleHere(const ical::Event& series);

// Moves the series so that its occurrence at `from` begins at `to`: by the clock of its own zone, and with the days
// that its rule names. Of several days of the week only that one moves, as the calendar here shows them. The length
// stays.
void MoveSeries(int64_t from, int64_t to, ical::Event* series);

// Where these occurrences of the series as it was are now. Those that have none in their place are left out.
std::map<int64_t, int64_t> FindOccurrences(const ical::Event& before, const ical::Event& after,
                                           const std::vector<int64_t>& starts);
// Likewise what was taken out of it (ExDate).
std::vector<std::string> FindExcludedDates(const ical::Event& before, const ical::Event& after);

}  // namespace shared
