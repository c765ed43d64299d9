/*
 * Tells from CSS text whether a paragraph has visible room above and below it. ReadSheet boils a
 * style sheet down to two flags per selector in `rules_`; Find lays the entries that fit one
 * paragraph over each other, its own style last. Both read declarations through ReadBlockMargins,
 * so a sheet counts only for calls of Find that come after it.
 */
#include "shared/paragraph_margins.h"

#include <charconv>
#include <utility>
#include <vector>

#include "platform/base/ascii.h"
#include "shared/text.h"

namespace shared {
namespace {

// A number counts as pixels unless a unit of the table follows: "0.5em" is 7 and seen, "1mm" is
// 3.8 and not. What does not begin with a number, such as "auto", gives nothing.
std::optional<bool> IsSeen(std::string_view written) {
  constexpr double kLeastPixels = 4;
  constexpr std::pair<std::string_view, double> kUnits[] = {
      {"em", 14}, {"rem", 14}, {"cm", 38}, {"mm", 3.8}, {"in", 96}};
  double length = 0;
  const auto [end, error] = std::from_chars(written.data(), written.data() + written.size(), length);
  if (error != std::errc()) return std::nullopt;
  for (const auto& [unit, pixels] : kUnits) {
    if (written.substr(end - written.data()).starts_with(unit)) length *= pixels;
  }
  return length >= kLeastPixels;
}

void Add(const BlockMargins& later, BlockMargins* sides) {
  if (later.above) sides->above = later.above;
  if (later.below) sides->below = later.below;
}

}  // namespace

BlockMargins ReadBlockMargins(std::string_view written) {
  BlockMargins sides;
  const std::string style = platform::ToLowerAscii(written);
  for (const std::string_view part : SplitAndTrim(style, ';')) {
    const size_t colon = part.find(':');
    if (!part.starts_with("margin") || colon == part.npos) continue;
    const std::string_view name = TrimAscii(part.substr(0, colon));
    const std::vector<std::string_view> lengths = SplitAndTrim(TrimAscii(part.substr(colon + 1)), ' ');
    if (name == "margin" || name == "margin-top") sides.above = IsSeen(lengths.front());
    // With three or four values the third is the bottom, else the first: "0 auto 12px" has no room
    // above, but some below.
    if (name == "margin" || name == "margin-bottom") sides.below = IsSeen(lengths[lengths.size() > 2 ? 2 : 0]);
  }
  return sides;
}

void ParagraphMargins::ReadSheet(std::string_view css) {
  for (size_t end, begin = 0; (end = css.find('}', begin)) != css.npos; begin = end + 1) {
    const std::string_view rule = css.substr(begin, end - begin);
    const size_t open = rule.rfind('{');
    if (open == rule.npos) continue;
    const BlockMargins sides = ReadBlockMargins(rule.substr(open + 1));
    if (!sides.above && !sides.below) continue;
    std::string_view selectors = rule.substr(0, open);
    // Without an outer brace rfind gives npos, and adding 1 makes that 0, so nothing is cut.
    selectors.remove_prefix(selectors.rfind('{') + 1);  // of "@media", in which it stands
    for (const std::string_view selector : SplitAndTrim(selectors, ',')) {
      const std::string_view last = selector.substr(selector.find_last_of(" \n>+~") + 1);
      const bool is_simple = last == "*" || last == "p" || last.starts_with('.') || last.starts_with("p.");
      if (is_simple) Add(sides, &rules_[std::string(last)]);
    }
  }
}

BlockMargins ParagraphMargins::Find(std::string_view classes, std::string_view style) const {
  BlockMargins sides;
  const auto add = [&](const std::string& selector) {
    if (const auto rule = rules_.find(selector); rule != rules_.end()) Add(rule->second, &sides);
  };
  // From weak to strong, since Add lets the later entry win, each side for itself: after "p" with
  // "margin:0", a class with "margin-bottom:1em" changes only the room below.
  add("*");
  add("p");
  for (const char* const before : {".", "p."}) {
    for (const std::string_view name : SplitAndTrim(classes, ' ')) add(before + std::string(name));
  }
  Add(ReadBlockMargins(style), &sides);
  return sides;
}

}  // namespace shared
