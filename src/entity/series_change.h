#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "entity/ical.h"

// What a change of a whole series means for its rule and its occurrences.
namespace shared {

// The rule in the days of this computer's clock: what is on Wednesday evenings in New York is on Thursdays in Shanghai.
// For reading only.
std::string GetRuleHere(const ical::Event& series);

// Moves the series so that its occurrence at `from` begins at `to`: by the clock of its own zone, and with the days
// that its rule names. Of several days of the week only that one moves. The length stays.
void MoveSeries(int64_t from, int64_t to, ical::Event* series);

// Where the occurrence of the series as it was is now. None: there is none in its place.
std::optional<int64_t> FindOccurrence(const ical::Event& before, const ical::Event& after, int64_t start);

}  // namespace shared
