/*
 * Reads the user's mail rules from JSON, writes them back and brings their operations into a form
 * that can be carried out. Tables tie the stored names to the enum values, and both directions use
 * them. Conditions and operations with unknown names are kept as their JSON text under type 0, so
 * that they survive reading and writing, while IsUnderstood reports the rule as one not to run.
 * ParseRules and RulesToJson handle whole lists and leave the single rule to FromJson and ToJson.
 */
#include "shared/filter_rule.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>

#include "platform/base/log.h"

namespace shared::filter {
namespace {

struct ConditionInfo {
  ConditionType type;
  std::string_view name;
};
// kUnknownCondition has no row on purpose: FindCondition gives null for it, and IsUnderstood
// relies on that.
constexpr ConditionInfo kConditions[] = {
    {kRuleSender, "sender"}, {kRuleReceiver, "receiver"}, {kRuleSubject, "subject"}};
// The index is the number kept in the rule, here that of MatchKind, so the order must not change.
constexpr const char* kMatchKinds[] = {"include", "notInclude"};
constexpr const char* kApplies[] = {"newMail", "history"};

struct OperationInfo {
  RuleOperation type;
  RuleOperation kind;  // of those of one kind a mail gets only one
  std::string_view name;
  bool takes_value;
  bool of_deleted;  // also of a mail that another operation deletes
};
// forwardAndDelete is of the kind of forward, so a mail gets one or the other. A type without a
// row here counts as unknown.
constexpr OperationInfo kOperations[] = {
    {kRuleRead, kRuleRead, "read", false, true},
    {kRuleStar, kRuleStar, "star", false, true},
    {kRuleMove, kRuleMove, "move", true, false},
    {kRuleForward, kRuleForward, "forward", true, false},
    {kRuleForwardAndDelete, kRuleForward, "forwardAndDelete", true, false},
    {kRuleDelete, kRuleDelete, "delete", false, true},
};

// Null: not known.
const ConditionInfo* FindCondition(int type) {
  const auto info = std::ranges::find(kConditions, type, &ConditionInfo::type);
  return info == std::end(kConditions) ? nullptr : info;
}
const OperationInfo* FindOperation(int type) {
  const auto info = std::ranges::find(kOperations, type, &OperationInfo::type);
  return info == std::end(kOperations) ? nullptr : info;
}

// False: it is there and has none of these names.
template <size_t count>
bool ReadName(const Json& object, const char* key, const char* const (&names)[count], int* number) {
  std::string text;
  // A missing key is no failure: *number keeps the default that the caller has put there.
  if (!object.Get(key, &text)) return true;
  const auto name = std::ranges::find(names, text);
  if (name == std::end(names) || text.empty()) return false;
  *number = static_cast<int>(name - names);
  return true;
}

template <size_t count>
bool HasName(const char* const (&names)[count], int number) {
  // The numbers are plain ints, so the range is checked before the name is looked at.
  return number >= 0 && number < static_cast<int>(count) && *names[number];
}

// As it came.
std::optional<Json> UnknownToJson(const std::string& text) {
  Json json = JsonRead(text);
  return json.IsObject() ? std::optional(std::move(json)) : std::nullopt;
}

// One that has no name gets none, and keeps its rule from running: left out, it would let the rule hit more mails.
Json ConditionToJson(const Condition& condition) {
  if (condition.type == kUnknownCondition) {
    // If the kept text is no JSON object, the condition goes on below and is written without a
    // type name.
    if (auto json = UnknownToJson(condition.value)) return std::move(*json);
  }
  const ConditionInfo* const info = FindCondition(condition.type);
  const bool has_match_kind = HasName(kMatchKinds, condition.match_kind);
  if (!info || !has_match_kind) {
    LOG(ERROR) << "Not supported condition! " << condition.type << ' ' << condition.match_kind;
  }
  Json json;
  json.Set("type", info ? info->name : "");
  json.Set("condition", has_match_kind ? kMatchKinds[condition.match_kind] : "");
  json.Set("value", condition.value);
  return json;
}

std::optional<Json> OperationToJson(const Operation& operation) {
  if (operation.type == kUnknownOperation) return UnknownToJson(operation.value);
  const OperationInfo* const info = FindOperation(operation.type);
  if (!info) {
    LOG(ERROR) << "Not supported operation type! " << operation.type;
    // Unlike a condition, an operation can be left out: the rule then does less, but hits no other
    // mails.
    return std::nullopt;
  }
  Json json;
  json.Set("type", info->name);
  if (info->takes_value) json.Set("value", operation.value);
  return json;
}

}  // namespace

Json Rule::ToJson() const {
  Json condition_list = Json::MakeArray(), operation_list = Json::MakeArray();
  for (const Condition& condition : conditions) condition_list.Add(ConditionToJson(condition));
  for (const Operation& operation : operations) {
    if (auto json = OperationToJson(operation)) operation_list.Add(std::move(*json));
  }
  Json json;
  json.Set("conditions", std::move(condition_list));
  json.Set("operations", std::move(operation_list));
  // An unknown number is logged and the key left out; the rest of the rule is still written.
  if (HasName(kApplies, apply)) {
    json.Set("apply", kApplies[apply]);
  } else {
    LOG(ERROR) << "Not supported condition type! " << apply;
  }
  json.Set("disable", disable);
  // ParseRules makes an id for a rule that has none.
  if (!id.empty()) json.Set("id", id);
  json.Set("invalid", invalid);
  json.Set("timestamp", timestamp);
  return json;
}

bool Rule::FromJson(const Json& value) {
  const Json* condition_list = value.Find("conditions");
  const Json* operation_list = value.Find("operations");
  // Checked before anything is cleared, so a rule that cannot be read keeps its old contents.
  if (!condition_list || !condition_list->IsArray() || !operation_list || !operation_list->IsArray()) return false;
  conditions.clear();
  operations.clear();
  for (const Json& item : condition_list->items()) {
    const auto info = std::ranges::find(kConditions, item.Get("type", std::string()), &ConditionInfo::name);
    Condition condition;
    // A missing match kind counts as include, but a missing value makes the condition unknown.
    const bool is_known = info != std::end(kConditions) &&
                          ReadName(item, "condition", kMatchKinds, &condition.match_kind) &&
                          item.Get("value", &condition.value);
    condition.type = is_known ? info->type : kUnknownCondition;
    // Replaces the whole condition, so that nothing half read is left beside the JSON; type falls
    // back to 0, which is kUnknownCondition.
    if (!is_known) condition = {.value = JsonWrite(item)};
    conditions.push_back(std::move(condition));
  }
  for (const Json& item : operation_list->items()) {
    // UnknownToJson could write back nothing but an object.
    if (!item.IsObject()) continue;
    const auto info = std::ranges::find(kOperations, item.Get("type", std::string()), &OperationInfo::name);
    if (info == std::end(kOperations)) {
      operations.push_back({.value = JsonWrite(item)});
      continue;
    }
    Operation operation{.type = info->type};
    // A move or forward without its target is dropped, and the rule keeps its other operations.
    if (info->takes_value && !item.Get("value", &operation.value)) continue;
    operations.push_back(std::move(operation));
  }
  // With an unknown name apply stays as it was, and the rule is still accepted.
  if (!ReadName(value, "apply", kApplies, &apply)) {
    LOG(ERROR) << "Not supported condition type! " << value.Get("apply", std::string());
  }
  value.Get("id", &id);
  value.Get("disable", &disable);
  value.Get("invalid", &invalid);
  value.Get("timestamp", &timestamp);
  return true;
}

// The finders' null counts as false. Empty lists pass, as all_of holds for them.
bool Rule::IsUnderstood() const {
  return std::ranges::all_of(conditions, FindCondition, &Condition::type) &&
         std::ranges::all_of(operations, FindOperation, &Operation::type);
}

std::string ToText(const Rule& rule) {
  std::string text = "<Rule: conditions:[";
  for (const Condition& condition : rule.conditions) {
    text += "<Condition: " + std::to_string(condition.type) + ' ' + std::to_string(condition.match_kind) + ' ' +
            condition.value + ">, ";
  }
  text += "], operations:[";
  for (const Operation& operation : rule.operations) {
    text += "<Operation: " + std::to_string(operation.type) + ' ' + operation.value + ">, ";
  }
  return text + "], apply " + std::to_string(rule.apply) + ", disable " + std::to_string(rule.disable) + ", invalid " +
         std::to_string(rule.invalid) + ", timestamp " + std::to_string(rule.timestamp) + '>';
}

bool ParseRules(std::string_view text, std::vector<Rule>* rules) {
  const Json list = JsonRead(text);
  if (!list.IsArray()) return false;
  // Read apart first, so that the ids are settled before anything reaches the caller's list.
  std::vector<Rule> read;
  list.Read(&read);
  // Early versions gave rules no ids, but all computers have them from the same second.
  std::set<std::string> ids;
  for (Rule& rule : read) {
    // Three rules without ids from second 100 become "100", "100+" and "100++". This follows the
    // order of the list, so the same list gives the same ids everywhere. Repeated ids that were
    // stored get a "+" too.
    if (rule.id.empty()) rule.id = std::to_string(rule.timestamp);
    while (!ids.insert(rule.id).second) rule.id += '+';
  }
  std::ranges::move(read, std::back_inserter(*rules));
  return true;
}

std::string RulesToJson(const std::vector<Rule>& rules, const std::set<std::string>& left_out) {
  Json list = Json::MakeArray();
  for (const Rule& rule : rules) {
    Json json = rule.ToJson();
    // Only keys of the rule itself go, not those inside its conditions or operations.
    for (const std::string& name : left_out) json.Remove(name);
    list.Add(std::move(json));
  }
  return JsonWrite(list);
}

void SortRules(std::vector<Rule>* rules) {
  // Stable, so rules of the same second keep their order.
  std::ranges::stable_sort(*rules, {}, &Rule::timestamp);
}

void NormalizeOperations(std::vector<Operation>* operations) {
  std::map<RuleOperation, Operation> kept;  // by kind
  for (Operation& operation : *operations) {
    // A later operation overwrites an earlier one of its kind; unknown ones are dropped here.
    if (const OperationInfo* info = FindOperation(operation.type)) kept[info->kind] = std::move(operation);
  }
  // Only after the loop, since the delete may stand anywhere: move A, read, move B, delete leaves
  // read and delete. The lookup cannot give null, as only known types were kept.
  if (kept.contains(kRuleDelete)) {
    std::erase_if(kept, [](const auto& one) { return !FindOperation(one.second.type)->of_deleted; });
  }
  operations->clear();
  // The map yields them in the order of the enum, whatever order they came in.
  for (auto& [kind, operation] : kept) operations->push_back(std::move(operation));
}

}  // namespace shared::filter
