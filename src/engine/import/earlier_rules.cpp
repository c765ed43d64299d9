/*
 * Turns the blocked senders and mail rules of an old account into rules of the client. RuleFile
 * reads the conditions from a binary file and ActionFile the actions from an XML file; the two are
 * joined by the rule's id. RuleConverter then makes one or more new rules from each pair, switched
 * off where they would not do the same as before. What could not be taken over is returned by
 * name, either as lost or as incomplete. The blocked senders come first in the result, then the
 * others by their order number.
 */
#include "engine/import/earlier_rules.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <ranges>

#include "engine/import/old_paths.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "shared/address_text.h"
#include "shared/charset.h"
#include "shared/text.h"
#include "shared/xml.h"

namespace migration {
namespace {

using shared::filter::Condition;
using shared::filter::Operation;
using shared::filter::Rule;
using enum shared::filter::ConditionType;
using enum shared::filter::MatchKind;

// A missing file and one that cannot be read both give an empty text. The limit passed on is 64
// MiB.
std::string ReadOldFile(const std::string& folder, const char* name) {
  constexpr int64_t kLongest = 64 << 20;
  const std::string path = platform::FindIgnoringCase(folder, name);
  return path.empty() ? "" : platform::ReadFile(path, kLongest).value_or("");
}

bool IsAddress(std::string_view text) {
  return !shared::GetMailUser(text).empty();
}

template <class T>
T ReadNumber(std::string_view text, T otherwise) {
  T number = otherwise;
  // On failure from_chars leaves the number as it was, so the fallback stays. "12x" gives 12,
  // while "x" and " 12" give the fallback, as leading spaces are not skipped.
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// A condition as it was. Texts that are looked for anywhere are apart: ours name one place.
struct EarlierCondition {
  bool is_same = false;  // as ours
  bool any_field = false;
  std::vector<Condition> conditions;  // one for each text
};

struct EarlierRule {
  int32_t id = 0;
  bool enabled = false, has_actions = false;
  uint8_t mode = 0;  // 0: all conditions, 1: any of them
  std::string name;
  std::vector<EarlierCondition> conditions;
};

// "filtercon.bat". What does not fit into the file ends the reading.
class RuleFile {
 public:
  explicit RuleFile(std::string_view data) : rest_(data) {}

  // Has to be called before the first ReadRule, since the file is read strictly from front to
  // back.
  std::optional<int32_t> ReadCount() {
    constexpr int32_t kMagic = 0x1234;
    if (Read<int32_t>() != kMagic) return std::nullopt;
    const auto count = Read<int32_t>();
    return broken_ ? std::nullopt : std::optional(count);
  }

  // The order of the reads is the layout of the file. A rule that is cut short is dropped as a
  // whole.
  std::optional<EarlierRule> ReadRule() {
    EarlierRule rule;
    rule.id = Read<int32_t>();
    rule.enabled = Read<uint8_t>() != 0;
    rule.name = ReadText();
    // Only the lowest bit counts: 3 means yes, 2 means no.
    rule.has_actions = Read<uint8_t>() & 1;
    rule.mode = Read<uint8_t>();
    const auto count = Read<int32_t>();
    // The count comes from the file, so a wrong one must not keep the loop going once the data has
    // run out.
    for (int32_t i = 0; i < count && !broken_; ++i) rule.conditions.push_back(ReadCondition());
    return broken_ ? std::nullopt : std::optional(std::move(rule));
  }

 private:
  template <class T>
  T Read() {
    T value{};
    // Once broken, it stays so: later reads give zero and take nothing, and callers need to check
    // only at the end.
    broken_ |= rest_.size() < sizeof(T);
    if (broken_) return value;
    // Copied, because numbers in the file need not be aligned. They are taken in the byte order of
    // the machine.
    std::memcpy(&value, rest_.data(), sizeof(T));
    rest_.remove_prefix(sizeof(T));
    return value;
  }

  std::string ReadText() {
    const auto length = Read<int32_t>();
    // The length counts UTF-16 units of two bytes. Halving what is left, instead of doubling the
    // length, avoids an overflow: with 9 bytes left, 4 units fit and 5 do not.
    broken_ |= length < 0 || static_cast<size_t>(length) > rest_.size() / 2;
    if (broken_) return {};
    std::string text;
    shared::ConvertFromCharset(rest_.substr(0, size_t{2} * length), "utf-16le", false, &text);
    rest_.remove_prefix(size_t{2} * length);
    // The text ends at its first null character, though all of its bytes have been passed over.
    return text.substr(0, text.find('\0'));
  }

  // One that ours do not know, or know only as something that catches more, becomes what comes nearest, for the user to
  // judge: its rule is switched off.
  EarlierCondition ReadCondition() {
    // Not used, but it has to be read to reach the next number.
    Read<int32_t>();
    // Declarators in one declaration are evaluated from left to right, so the three reads follow
    // the file.
    const auto field = Read<int32_t>(), match = Read<int32_t>(), texts = Read<int32_t>();
    constexpr int32_t kKnownFields[] = {0, 1, 2, 3, 11}, kKnownMatches[] = {0, 1, 3}, kExcluding = 3;
    // Every other field, known or not, ends up as the subject. For field 0 the type is only
    // provisional; AddAll sets the places.
    const int type = field == 1 ? kRuleSender : field == 2 || field == 11 ? kRuleReceiver : kRuleSubject;
    // Same as ours only with a known field, a known match and exactly one text. With match 2 the
    // text is still looked for as included, but the condition does not count as the same.
    EarlierCondition read{.is_same = std::ranges::count(kKnownFields, field) > 0 &&
                                     std::ranges::count(kKnownMatches, match) > 0 && texts == 1,
                          .any_field = field == 0};
    for (int32_t i = 0; i < texts && !broken_; ++i) {
      std::string text = ReadText();
      // An empty text gives no condition, and what is left no longer says the same.
      read.is_same &= !text.empty();
      if (text.empty()) continue;
      read.conditions.push_back({type, match == kExcluding ? kNotInclude : kInclude, std::move(text)});
    }
    return read;
  }

  std::string_view rest_;
  bool broken_ = false;
};

struct Actions {
  int32_t order = 0;
  std::vector<Operation> operations;
  std::vector<std::string> forwards;  // addresses
  bool complete = true;               // ours do all that it did
};

// "filterexc.xml": what each rule does.
class ActionFile {
 public:
  // Keeps a reference to the folders, so the map has to outlive this object.
  ActionFile(std::string text, const std::map<int32_t, std::string>& folders) : folders_(folders) {
    text = DecodeOldText(std::string_view(text).substr(0, text.find('\0')));
    // Drops a tag that was cut off at the end: "<a><b/><c" becomes "<a><b/>".
    text.resize(text.rfind('>') + 1);  // npos: nothing is left
    // What it says of its charset is true no more.
    if (const size_t end = text.find("?>"); text.starts_with("<?xml") && end != text.npos) text.erase(0, end + 2);
    if (!text.empty()) root_ = shared::xml::ParseDocument(text, shared::xml::kWhatCanBeRead);
    // If only the lenient parser can read the text, the last rule in it may have lost some of its
    // actions, so it is remembered as cut. The pointer leads into root_, which must not change
    // afterwards.
    if (root_ && !shared::xml::ParseDocument(text)) cut_ = FindLast(*root_);
  }

  // For an id that is not there the result has no actions, and Convert makes nothing of it.
  Actions Find(int32_t rule) const {
    const shared::xml::Element* found = nullptr;
    if (root_) FindRule(*root_, std::to_string(rule), &found);
    Actions actions;
    if (!found) return actions;
    actions.order = ReadNumber(shared::xml::GetAttribute(*found, "Order"), 0);
    for (const shared::xml::Element& element : found->children) {
      if (element.name == "Rule") AddAction(element, &actions);
    }
    // The rule at the cut keeps the actions that could be read, but does not pass as complete.
    actions.complete &= found != cut_;
    return actions;
  }

 private:
  static const shared::xml::Element* FindLast(const shared::xml::Element& element) {
    // Searched from the back and children first, which finds the last such element of the
    // document.
    for (const shared::xml::Element& child : std::views::reverse(element.children)) {
      if (const shared::xml::Element* const last = FindLast(child)) return last;
    }
    return element.name == "Excute" ? &element : nullptr;
  }

  static bool FindRule(const shared::xml::Element& element, const std::string& id, const shared::xml::Element** found) {
    // The first element with the id wins, as the search stops once something is found.
    if (element.name == "Excute" && shared::TrimAscii(shared::xml::GetAttribute(element, "Id")) == id)
      *found = &element;
    return *found ||
           std::ranges::any_of(element.children, [&](const auto& child) { return FindRule(child, id, found); });
  }

  void AddAction(const shared::xml::Element& element, Actions* actions) const {
    const auto get = [&](const char* name) { return std::string(shared::xml::GetAttribute(element, name)); };
    const auto remove = [&](shared::filter::RuleOperation type) {
      std::erase_if(actions->operations, [&](const Operation& operation) { return operation.type == type; });
    };
    // There is at most one operation of a type; a later action replaces the earlier one.
    const auto set = [&](shared::filter::RuleOperation type, std::string value = {}) {
      remove(type);
      actions->operations.push_back({type, std::move(value)});
    };
    switch (ReadNumber(get("RuleType"), -1)) {
      case 0: {
        // An unknown folder turns into the inbox, and the rule counts as incomplete and will be
        // switched off.
        const auto folder = folders_.find(ReadNumber(get("nParam2"), -1));
        actions->complete &= folder != folders_.end();
        set(shared::filter::kRuleMove, folder == folders_.end() ? "收件箱" : folder->second);
        break;
      }
      case 2:
        // Forwards are kept apart from the operations, because Add makes a rule of its own for
        // each address.
        IsAddress(get("csParam")) ? actions->forwards.push_back(get("csParam")) : void(actions->complete = false);
        break;
      case 3:
        set(shared::filter::kRuleStar);
        break;
      case 7:
        set(shared::filter::kRuleDelete);
        break;
      // Any value but "1" takes back a read mark that an earlier action of this rule has set.
      case 8:
        get("nParam1") == "1" ? set(shared::filter::kRuleRead) : remove(shared::filter::kRuleRead);
        break;
      // An action without a readable type gets here as well, by way of -1.
      default:
        actions->complete = false;
        break;
    }
  }

  const std::map<int32_t, std::string>& folders_;
  std::optional<shared::xml::Element> root_;
  const shared::xml::Element* cut_ = nullptr;  // the last one that can be read of a broken file
};

class RuleConverter {
 public:
  explicit RuleConverter(std::vector<std::pair<int32_t, Rule>>* rules) : rules_(rules) {}

  enum Result { kNothing, kPart, kWhole };
  Result Convert(const EarlierRule& earlier, const Actions& actions) {
    // Compared at the end to see whether a rule was added at all; one without usable conditions
    // adds none.
    const size_t before = rules_->size();
    if (actions.operations.empty() && actions.forwards.empty()) return kNothing;
    actions_ = &actions;
    enabled_ = earlier.enabled;
    // Another mode is converted as if all conditions had to be met, but the result is switched
    // off.
    is_known_ = earlier.mode <= 1;
    is_whole_ = true;
    // Since a new rule asks for all of its conditions, "any of them" becomes one rule for each:
    // two conditions give two rules with the same actions.
    if (earlier.mode == 1) {
      for (const EarlierCondition& condition : earlier.conditions) AddAll({condition});
    } else {
      AddAll(earlier.conditions);
    }
    if (rules_->size() == before) return kNothing;
    return is_whole_ ? kWhole : kPart;
  }

 private:
  // A rule for mails that meet all of these.
  void AddAll(const std::vector<EarlierCondition>& earlier) {
    std::vector<Condition> conditions, anywhere;
    bool complete = is_known_ && actions_->complete;
    for (const EarlierCondition& each : earlier) {
      complete &= each.is_same;
      std::ranges::copy(each.conditions, std::back_inserter(each.any_field ? anywhere : conditions));
    }
    // What is nowhere cannot be said in one condition.
    complete &= std::ranges::none_of(anywhere, [](const Condition& each) { return each.match_kind == kNotInclude; });
    is_whole_ &= complete;
    if (anywhere.empty()) return Add(std::move(conditions), complete);
    const bool are_addresses =
        std::ranges::all_of(anywhere, [](const Condition& each) { return IsAddress(each.value); });
    for (const int place : {int{kRuleSender}, int{kRuleReceiver}, int{kRuleSubject}}) {
      if (place != kRuleSubject && (!are_addresses || !complete)) continue;
      std::vector<Condition> all = conditions;
      for (Condition& each : anywhere) {
        each.type = place;
        all.push_back(each);
      }
      Add(std::move(all), complete);
    }
  }

  void Add(std::vector<Condition> conditions, bool complete) {
    // No rule is made without a condition, as nothing would limit which mails it is for.
    if (conditions.empty()) return;
    // Of several senders one is enough for ours.
    const auto is_sender = [](const Condition& each) {
      return each.type == kRuleSender && each.match_kind == kInclude;
    };
    const bool excludes = std::ranges::any_of(
        conditions, [](const Condition& each) { return each.type == kRuleSender && each.match_kind == kNotInclude; });
    // Two senders that both had to match would catch more here, so the rule becomes incomplete,
    // unless it also excludes a sender.
    complete &= excludes || std::ranges::count_if(conditions, is_sender) < 2;
    is_whole_ &= complete;
    Rule rule;
    rule.conditions = std::move(conditions);
    rule.operations = actions_->operations;
    // A rule that the user had switched off stays off, but is marked invalid only if it could not
    // be converted completely.
    rule.disable = !enabled_ || !complete;
    rule.invalid = !complete;
    rule.timestamp = static_cast<int32_t>(platform::NowSeconds());
    if (actions_->forwards.empty()) rules_->emplace_back(actions_->order, std::move(rule));
    // With two addresses there are two rules, alike but for the address; both carry the other
    // operations too.
    for (const std::string& address : actions_->forwards) {
      rules_->emplace_back(actions_->order, rule);
      rules_->back().second.operations.push_back({shared::filter::kRuleForward, address});
    }
  }

  std::vector<std::pair<int32_t, Rule>>* const rules_;  // with their order
  const Actions* actions_ = nullptr;
  bool enabled_ = false, is_known_ = false, is_whole_ = false;
};

}  // namespace

EarlierRules ReadBlockedSenders(const std::string& account_folder) {
  EarlierRules result;
  std::string text = ReadOldFile(account_folder, "black");
  std::erase(text, '\r');
  const size_t whole = text.rfind('\n') + 1;  // behind it an address may have been cut short, and would catch more
  for (const std::string_view line : shared::SplitAndTrim(text, '\n')) {
    if (line.empty()) continue;
    // The lines are views into the text, so their position can be compared with its start; the
    // text must not change during the loop.
    if (!IsAddress(line) || line.data() >= text.data() + whole) {
      result.lost.push_back(DecodeOldText(line));
      continue;
    }
    Rule& rule = result.rules.emplace_back();
    rule.conditions = {{.type = kRuleSender, .match_kind = kInclude, .value = std::string(line)}};
    // Marked as read before it is deleted.
    rule.operations = {{shared::filter::kRuleRead, ""}, {shared::filter::kRuleDelete, ""}};
    rule.timestamp = static_cast<int32_t>(platform::NowSeconds());
  }
  return result;
}

EarlierRules ReadEarlierRules(const std::string& account_folder, const std::map<int32_t, std::string>& folders) {
  EarlierRules result = ReadBlockedSenders(account_folder);
  std::vector<std::pair<int32_t, Rule>> rules;
  const std::string data = ReadOldFile(account_folder, "filtercon.bat");
  const ActionFile actions(ReadOldFile(account_folder, "filterexc.xml"), folders);
  // Holds only a view, so the data has to outlive it.
  RuleFile file(data);
  const std::optional<int32_t> count = file.ReadCount();
  // A missing or empty file is not broken; it just has no rules.
  bool broken = !data.empty() && !count;
  for (int32_t i = 0; i < count.value_or(0) && !broken; ++i) {
    const std::optional<EarlierRule> rule = file.ReadRule();
    broken = !rule;
    // A rule without actions did nothing, and is left out without being reported.
    if (!rule || !rule->has_actions) continue;
    const RuleConverter::Result converted = RuleConverter(&rules).Convert(*rule, actions.Find(rule->id));
    if (converted == RuleConverter::kNothing) result.lost.push_back(rule->name);
    if (converted == RuleConverter::kPart) result.incomplete.push_back(rule->name);
  }
  if (broken) {
    LOG(ERROR) << "DoMigrate: File is broken.";
    // The rules before the break are kept. The names of those behind it are unknown, so the file
    // stands for them.
    result.lost.emplace_back("filtercon.bat");
  }
  // Stable, so that rules with the same order number stay as they were in the file, and those made
  // from one old rule stay together in their sequence.
  std::ranges::stable_sort(rules, {}, [](const auto& rule) { return rule.first; });
  for (auto& [order, rule] : rules) result.rules.push_back(std::move(rule));
  return result;
}

}  // namespace migration
