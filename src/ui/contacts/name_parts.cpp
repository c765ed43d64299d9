#include "ui/contacts/name_parts.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "shared/text.h"

namespace ui {
namespace {

constexpr std::string_view kBetween = " ,";

struct Part {
  std::string* value;  // null: a word that stands in no part, "(work)"
  size_t begin, end;   // in the name that is shown
};

bool IsBoundary(std::string_view text, size_t at) {
  return at == 0 || at >= text.size() || kBetween.contains(text[at]) || kBetween.contains(text[at - 1]);
}

std::string_view TrimBetween(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBetween), text.size()));
  return text.substr(0, text.find_last_not_of(kBetween) + 1);
}

// How long it is where the text begins with it, else 0. Several second names or titles are one part, "Jr.,M.D.", and
// shown with commas, spaces or both.
size_t FindPart(std::string_view text, std::string_view part) {
  size_t length = 0;
  for (size_t i = 0; i < part.size();) {
    if (kBetween.contains(part[i])) {
      const size_t next = std::min(text.find_first_not_of(kBetween, length), text.size());
      if (next == length) return 0;
      length = next;
      i = std::min(part.find_first_not_of(kBetween, i), part.size());
    } else {
      if (length == text.size() || text[length] != part[i]) return 0;
      ++length;
      ++i;
    }
  }
  return length;
}

// None: the name shows something else. words: there is something between the parts.
std::vector<Part> FindParts(const std::string& shown, const std::vector<std::string*>& order, bool words) {
  std::vector<Part> parts;
  auto next = order.begin();
  for (size_t at = 0; at < shown.size();) {
    if (words) at = std::min(shown.find_first_not_of(kBetween, at), shown.size());
    size_t length = 0;
    const auto found = std::find_if(next, order.end(), [&](const std::string* value) {
      length = FindPart(std::string_view(shown).substr(at), TrimBetween(*value));
      return length > 0 && (!words || IsBoundary(shown, at + length));
    });
    if (found == order.end() && !words) return {};
    const size_t end = found == order.end() ? std::min(shown.find_first_of(kBetween, at), shown.size()) : at + length;
    if (end > at) parts.push_back({found == order.end() ? nullptr : *found, at, end});
    if (found != order.end()) next = found + 1;
    at = end;
  }
  return parts;
}

// The parts that were changed, and what was typed in their place. What is the same at both ends is left out.
struct Change {
  size_t first, last;
  std::string_view text;
};

Change FindChange(const std::vector<Part>& parts, const std::string& shown, std::string_view typed, bool words) {
  const auto is_boundary = [&](size_t at) { return !words || IsBoundary(typed, at); };
  size_t first = 0, last = parts.size(), begin = 0, end = typed.size();
  while (first < last && typed.starts_with(shown.substr(0, parts[first].end)) && is_boundary(parts[first].end)) {
    begin = parts[first++].end;
  }
  for (; first < last; --last) {
    const std::string rest = shown.substr(parts[last - 1].begin);
    if (typed.size() < begin + rest.size() || !typed.ends_with(rest)) break;
    if (!is_boundary(typed.size() - rest.size())) break;
    end = typed.size() - rest.size();
  }
  if (first == last && !TrimBetween(typed.substr(begin, end - begin)).empty()) {  // something was added to a part
    if (first > 0 && (words || first == parts.size())) {
      begin = parts[--first].begin;
    } else {
      end += parts[last].end - parts[last].begin;
      ++last;
    }
  }
  return {first, last, TrimBetween(typed.substr(begin, end - begin))};
}

}  // namespace

bool ChangeNameParts(const std::string& shown, const std::string& typed, entity::ContactName* name) {
  struct Order {
    bool words;
    std::vector<std::string*> parts;
  };
  const Order kOrders[] = {{true, {&name->prefix, &name->given, &name->additional, &name->family, &name->suffix}},
                           {false, {&name->family, &name->additional, &name->given}},
                           {true, {&name->family, &name->given, &name->additional}}};
  std::vector<Part> parts;
  const auto is_shown = [&](std::string* value) { return std::ranges::count(parts, value, &Part::value) > 0; };
  const auto* const order = std::ranges::find_if(kOrders, [&](const Order& each) {
    parts = FindParts(shown, each.parts, each.words);
    return (is_shown(&name->family) || is_shown(&name->given)) && (name->family.empty() || is_shown(&name->family)) &&
           (name->given.empty() || is_shown(&name->given));
  });
  if (order == std::end(kOrders)) return false;

  const Change change = FindChange(parts, shown, typed, order->words);
  std::vector<std::string*> values;
  for (size_t i = change.first; i < change.last; ++i) values.push_back(parts[i].value);
  std::vector<std::string_view> texts = {change.text};
  if (values.size() > 1) {
    const bool has_comma = order->words && order->parts.front() == &name->family;
    texts = shared::SplitAndTrim(change.text, has_comma ? ',' : ' ');
    const bool turned = values == std::vector{&name->given, &name->family} && texts.front().ends_with(',');
    if (turned) std::ranges::reverse(texts);
  }
  std::erase(texts, "");
  if (values.size() != texts.size()) std::erase(values, nullptr);
  // Fewer than before: who has a family name and a given one may have lost a title or a second name.
  std::vector<std::string*> lost;
  for (std::string* const value : {&name->additional, &name->suffix, &name->prefix}) {
    if (values.size() > texts.size() && std::erase(values, value) > 0) lost.push_back(value);
  }
  if (values.size() != texts.size()) return false;
  for (std::string* const value : lost) value->clear();
  for (size_t i = 0; i < values.size(); ++i) {
    if (values[i]) *values[i] = TrimBetween(texts[i]);
  }
  return true;
}

}  // namespace ui
