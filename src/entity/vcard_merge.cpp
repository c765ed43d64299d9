#include <algorithm>
#include <list>

#include "entity/vcard.h"
#include "entity/vcard_lines.h"
#include "platform/base/ascii.h"
#include "shared/text.h"

namespace vcard {
namespace {

struct Line {
  explicit Line(std::string line) : text(std::move(line)), item(ParseLine(text)) {}
  std::string text;
  entity::ContactDetailItem item;
};
using Lines = std::vector<Line>;

constexpr std::string_view kMemberNames[] = {"X-QX-ADDRESSBOOK-MEMBER", "X-ADDRESSBOOKSERVER-MEMBER"};
constexpr std::string_view kUuid = "urn:uuid:";  // by which the second names them
// What tells of the card, not of the person. A card has one of each.
constexpr std::string_view kOfTheCard[] = {"BEGIN", "END", "VERSION", "UID", "REV", "PRODID"};
// A card may have only one of each or, from ORG on, programs differ in which they show.
constexpr std::string_view kSingle[] = {"FN", "N", "BDAY", "ANNIVERSARY", "GENDER", "KIND", "ORG", "TITLE", "ROLE"};
constexpr std::string_view kOther = "X-QX-OTHER-";
// Of these the last one is read.
constexpr std::string_view kReadOnce[] = {"GROUPING", "MARKED", "NOTE"};

bool IsOneOf(const auto& names, std::string_view name) {
  return std::ranges::find(names, name) != std::end(names);
}

Lines ReadCard(std::string_view card) {
  Lines lines;
  for (std::string& line : ReadCardLines(card)) {
    if (!line.empty()) lines.emplace_back(std::move(line));
  }
  return lines;
}

std::string WriteCard(const auto& lines) {
  std::string card;
  for (const Line& line : lines) AppendLine(line.text, &card);
  return card;
}

// Programs differ in what they escape, and in the empty components that they write at the end.
std::string MakeComparable(std::string_view value) {
  constexpr char kBetween = '\0';
  std::string text;
  for (size_t i = 0; i < value.size(); ++i) {
    if (value[i] == '\\' && i + 1 < value.size()) {
      text += Unescape(value.substr(i++, 2));
    } else {
      text += value[i] == ';' ? kBetween : value[i];
    }
  }
  while (text.ends_with(kBetween)) text.pop_back();
  return text;
}

using Key = std::pair<std::string, std::string>;

Key GetKey(const Line& line) {
  const auto& [group, name, params, value] = line.item;
  if (name.empty()) return {{}, line.text};
  if (IsOneOf(kOfTheCard, name)) return {name, {}};
  if (IsOneOf(kMemberNames, name)) return {name, ReadUid(value)};
  const std::string trimmed = MakeComparable(shared::TrimAscii(value));
  if (name.starts_with(kOther)) return {name.substr(kOther.size()), trimmed};
  return {name, name == "EMAIL" ? platform::ToLowerAscii(trimmed) : trimmed};
}

bool SaysNothing(const Line& line) {
  return IsBlank(line.item.value) || (line.item.name == "MARKED" && line.item.value != "1");
}

// The lines that are not known yet, and known from now on. A label comes along with the line of its group.
Lines TakeLackingLines(const Lines& card, std::set<Key>* known) {
  std::vector<bool> lacking;
  std::set<std::string_view> groups;
  for (const Line& line : card) {
    lacking.push_back(known->insert(GetKey(line)).second);
    if (lacking.back() && !line.item.group.empty()) groups.insert(line.item.group);
  }
  Lines lines;
  for (size_t i = 0; i < card.size(); ++i) {
    const entity::ContactDetailItem& item = card[i].item;
    if (lacking[i] || (item.name.starts_with("X-") && groups.contains(item.group))) lines.push_back(card[i]);
  }
  return lines;
}

// Programs that know no parts of a name write all of it in the place of the first.
bool IsWholeName(const Line& line) {
  return line.item.name == "N" && !MakeComparable(line.item.value).contains('\0');
}

bool SaysLess(const Line& line, const Line& other) {
  return SaysNothing(line) || (IsWholeName(line) && !IsWholeName(other) && !SaysNothing(other));
}

// A card that takes in the lines of others. It knows the last line of each name, however many it has.
class MergedCard {
 public:
  explicit MergedCard(std::string_view card) {
    for (Line& line : ReadCard(card)) Insert(lines_.end(), std::move(line));
  }
  const std::list<Line>& lines() const { return lines_; }

  void Add(Line line) {
    if (SaysNothing(line)) return;
    if (IsOneOf(kSingle, line.item.name)) return AddSingle(std::move(line));
    const auto own = IsOneOf(kReadOnce, line.item.name) ? FindLast(line.item.name) : lines_.end();
    if (own == lines_.end()) {
      Insert(FindLast("END"), std::move(line));
    } else if (SaysNothing(*own)) {
      *own = std::move(line);  // others read the first one
    } else if (line.item.name == "NOTE") {
      own->text.append("\\n").append(line.item.value);
      own->item.value.append("\\n").append(line.item.value);
    } else {
      lines_.insert(own, std::move(line));
    }
  }

 private:
  using Place = std::list<Line>::iterator;

  Place FindLast(std::string_view name) {
    const auto last = last_.find(name);
    return last == last_.end() ? lines_.end() : last->second;
  }
  void Insert(Place before, Line line) {
    const Place place = lines_.insert(before, std::move(line));
    last_.insert_or_assign(place->item.name, place);
  }
  void AddSingle(Line line) {
    const Place own = FindLast(line.item.name);
    if (own == lines_.end()) {
      Insert(FindLast("END"), std::move(line));
    } else if (SaysLess(*own, line)) {
      *own = std::move(line);
    } else if (!SaysLess(line, *own)) {
      const auto& [group, name, params, value] = line.item;
      Insert(FindLast("END"), Line(std::string(kOther) + name + (params.empty() ? "" : ";") + params + ":" + value));
    }
  }

  std::list<Line> lines_;
  std::map<std::string, Place, std::less<>> last_;  // by name
};

// Cards call their groups alike ("item1"): those that come get a prefix that none here has.
std::string MakeGroupPrefix(const MergedCard& card) {
  std::set<std::string_view> beginnings;
  for (const Line& line : card.lines())
    beginnings.insert(std::string_view(line.text).substr(0, line.text.find('-') + 1));
  for (int number = 1;; ++number) {
    std::string prefix = "m" + std::to_string(number) + "-";
    if (!beginnings.contains(prefix)) return prefix;
  }
}

}  // namespace

std::string MergeCards(std::string_view card, const std::vector<std::string_view>& others) {
  MergedCard merged(card);
  std::set<Key> known = {{"BEGIN", ""}, {"END", ""}};
  for (const Line& line : merged.lines()) known.insert(GetKey(line));
  for (const std::string_view other : others) {
    const std::string prefix = MakeGroupPrefix(merged);
    for (const Line& line : TakeLackingLines(ReadCard(other), &known)) {
      merged.Add(line.item.group.empty() ? line : Line(prefix + line.text));
    }
  }
  return WriteCard(merged.lines());
}

std::string MergeEdits(std::string_view base, std::string_view card, std::string_view edited) {
  const Lines after = ReadCard(edited);
  std::map<Key, size_t> before;  // in how many of the cards
  std::set<Key> in_this, in_all, kept;
  size_t cards = 0;
  for (const Line& line : ReadCard(base)) {
    if (line.item.name == "BEGIN") {
      ++cards;
      in_this.clear();
    }
    if (const Key key = GetKey(line); in_this.insert(key).second) ++before[key];
  }
  for (const auto& [key, count] : before) {
    if (count >= cards) in_all.insert(key);
  }
  for (const Line& line : after) kept.insert(GetKey(line));
  Lines merged = ReadCard(card);
  const auto is_gone = [&](const Line& line) { return before.contains(GetKey(line)) && !kept.contains(GetKey(line)); };
  // What has changed takes the place of the old one: there may be others, which would be shown instead. It may be one
  // that was only remembered.
  std::set<Key> shown;
  for (const Line& line : merged) {
    if (!line.item.name.starts_with(kOther)) shown.insert(GetKey(line));
  }
  for (const std::string_view name : kSingle) {
    const auto old =
        std::ranges::find_if(merged, [&](const Line& line) { return line.item.name == name && is_gone(line); });
    const auto now = std::ranges::find_if(
        after, [&](const Line& line) { return line.item.name == name && !shown.contains(GetKey(line)); });
    if (old != merged.end() && now != after.end()) *old = *now;
  }
  std::erase_if(merged, is_gone);
  const std::string added = WriteCard(TakeLackingLines(after, &in_all));
  return MergeCards(WriteCard(merged), {added});
}

Traits::Traits(std::string_view card) {
  constexpr std::string_view kNames[] = {"BDAY", "ANNIVERSARY", "GENDER", "TEL"};
  static_assert(std::size(kNames) == std::tuple_size_v<decltype(values)>);
  for (const Line& line : ReadCard(card)) {
    const auto name = std::ranges::find(kNames, line.item.name);
    if (name == std::end(kNames) || SaysNothing(line)) continue;
    const std::string value = platform::ToLowerAscii(line.item.value.substr(0, line.item.value.find('T')));
    // Of numbers the last digits: not everybody writes the country or the century.
    std::string digits = value;
    std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
    const size_t most = *name == "TEL" ? 8 : 4;
    values[name - kNames].insert(digits.empty() ? value : digits.substr(digits.size() - std::min(most, digits.size())));
  }
}

bool AreOfTwo(const Traits& one, const Traits& other) {
  for (size_t i = 0; i < one.values.size(); ++i) {
    const std::set<std::string>&here = one.values[i], &there = other.values[i];
    const auto is_there = [&](const std::string& value) { return there.contains(value); };
    if (!here.empty() && !there.empty() && std::ranges::none_of(here, is_there)) return true;
  }
  return false;
}

std::string ReplaceMembers(std::string_view group, const std::set<std::string>& old_uids, const std::string& uid) {
  Lines lines;
  std::set<std::string> named;
  for (Line& line : ReadCard(group)) {
    const std::string& name = line.item.name;
    std::string member = ReadUid(line.item.value), prefix;
    if (member.starts_with(kUuid) && member != uid && !old_uids.contains(member)) {
      prefix = kUuid;
      member.erase(0, kUuid.size());
    }
    if (!IsOneOf(kMemberNames, name) || (member != uid && !old_uids.contains(member))) {
      lines.push_back(std::move(line));
    } else if (named.insert(name).second) {
      lines.emplace_back(name + ":" + Escape(prefix + uid));
    }
  }
  return WriteCard(lines);
}

}  // namespace vcard
