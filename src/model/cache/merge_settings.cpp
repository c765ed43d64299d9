#include "model/cache/merge_settings.h"

#include <vector>

namespace cache {
namespace {

using shared::Json;

// Rules have no ids. A mail rule is known by the time when it was made, one that gathers mails by what it gathers.
std::string IdentifyItem(const Json& item) {
  if (const Json* const made = item.Find("timestamp")) return JsonWrite(*made);
  const Json *const type = item.Find("Type"), *const value = item.Find("Value");
  return type && value ? JsonWrite(*type) + JsonWrite(*value) : JsonWrite(item);
}

struct List {
  explicit List(const Json& list) {
    for (const Json& item : list.items()) {
      std::string key = IdentifyItem(item);
      while (items.contains(key)) key += '+';  // made in the same second
      items.emplace(key, item);
      order.push_back(key);
    }
  }
  Json::Object items;
  std::vector<std::string> order;
};

// A text that was never set is missing, or empty.
bool IsSame(const Json& a, const Json& b) {
  const auto is_empty = [](const Json& value) { return value.IsNull() || value == Json(""); };
  return a == b || (is_empty(a) && is_empty(b));
}

const Json& Get(const Json::Object& members, const std::string& key) {
  static const Json none;
  const auto found = members.find(key);
  return found == members.end() ? none : found->second;
}

Json::Object MergeObjects(const Json::Object& base, const Json::Object& ours, const Json::Object& theirs) {
  Json::Object merged = ours;
  merged.insert(theirs.begin(), theirs.end());
  for (auto& [key, value] : merged) value = MergeSettings(Get(base, key), Get(ours, key), Get(theirs, key));
  std::erase_if(merged, [](const auto& member) { return member.second.IsNull(); });
  return merged;
}

Json MergeLists(const List& base, const List& ours, const List& theirs) {
  Json merged = Json::MakeArray();
  const auto add = [&merged](const Json& item) {
    if (!item.IsNull()) merged.Add(item);
  };
  for (const std::string& key : theirs.order) {
    const Json &before = Get(base.items, key), &mine = Get(ours.items, key), &other = Get(theirs.items, key);
    add(before.IsNull() ? other : MergeSettings(before, mine, other));
  }
  for (const std::string& key : ours.order) {
    if (!theirs.items.contains(key)) add(MergeSettings(Get(base.items, key), Get(ours.items, key), {}));
  }
  return merged;
}

}  // namespace

Json MergeSettings(const Json& base, const Json& ours, const Json& theirs) {
  if (IsSame(ours, base)) return theirs;
  if (IsSame(theirs, base) || ours == theirs) return ours;
  if (ours.IsObject() && theirs.IsObject()) return MergeObjects(base.members(), ours.members(), theirs.members());
  if (ours.IsArray() && theirs.IsArray()) return MergeLists(List(base), List(ours), List(theirs));
  return ours;
}

Json KeepCommon(const Json& base, const Json& ours, const Json& theirs) {
  if (IsSame(ours, {}) || IsSame(theirs, {})) return {};
  if (base.IsObject() && ours.IsObject() && theirs.IsObject()) {
    Json::Object common = base.members();
    for (auto& [key, value] : common) value = KeepCommon(value, Get(ours.members(), key), Get(theirs.members(), key));
    return common;
  }
  if (!base.IsArray() || !ours.IsArray() || !theirs.IsArray()) return base;
  const List known(base), mine(ours), others(theirs);
  Json common = Json::MakeArray();
  for (const std::string& key : known.order) {
    const Json& item = known.items.at(key);
    const Json* const edited_at = item.Find(kEditedAt);
    const bool is_here = mine.items.contains(key) || (edited_at && mine.items.contains(JsonWrite(*edited_at)));
    if (is_here && others.items.contains(key)) common.Add(item);
  }
  return common;
}

}  // namespace cache
