/*
 * Merges settings that were changed in two places since a common base, and works out which state
 * both sides agree on. MergeSettings goes down through objects by key and through lists by the
 * identity of their items, with the helpers above it calling it back for each pair. KeepCommon
 * reduces a base to what both sides still have, and AddTaken moves it on by what the other side
 * took over. HasSentRule and SwitchOffReturned look only at the mail rules.
 */
#include "model/cache/merge_settings.h"

#include <algorithm>
#include <set>

namespace cache {
namespace {

using shared::Json;

// The member with an account's mail rules; of a rule, when it was edited last, and whether it is switched off.
constexpr char kRules[] = "data", kTime[] = "timestamp", kOff[] = "disable";

// A mail rule has an id. One that gathers mails is known by what it gathers.
std::string IdentifyItem(const Json& item) {
  // Type and Value are written one after the other, so Type 1 with Value "x" gives 1"x". An item
  // with neither is known by its whole text, so once edited it counts as another item.
  if (std::string id; item.Get("id", &id)) return id;
  const Json *const type = item.Find("Type"), *const value = item.Find("Value");
  return type && value ? JsonWrite(*type) + JsonWrite(*value) : JsonWrite(item);
}

// Items by key, with their order beside them. Equal keys get a plus each, a, a+, a++, so none is
// lost and the second a of one list meets the second a of another.
struct List {
  explicit List(const Json& list) {
    for (const Json& item : list.items()) {
      std::string key = IdentifyItem(item);
      while (items.contains(key)) key += '+';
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

List GetRules(const Json& settings) {
  return List(Get(settings.members(), kRules));
}

// insert adds only the keys that ours lacks, and then each value is merged anew. A null means
// deleted: with b = 2 in base and theirs but not in ours, b merges to null and is erased. What
// only base has is gone on both sides and never gets in.
Json::Object MergeObjects(const Json::Object& base, const Json::Object& ours, const Json::Object& theirs) {
  Json::Object merged = ours;
  merged.insert(theirs.begin(), theirs.end());
  for (auto& [key, value] : merged) value = MergeSettings(Get(base, key), Get(ours, key), Get(theirs, key));
  std::erase_if(merged, [](const auto& member) { return member.second.IsNull(); });
  return merged;
}

bool IsLater(const Json& item, const Json& other) {
  // A missing time of item counts as 0, but an other without a time is never older.
  return other.Find(kTime) && item.Get(kTime, 0) > other.Get(kTime, 0);
}

// Of two versions of a mail rule the later one counts. Mixed they would do what nobody wants, but one that was switched
// off stays so. What one side has deleted and the other has changed stays.
Json MergeItems(const Json& base, const Json& ours, const Json& theirs) {
  if (ours.IsNull() && theirs != base) return theirs;
  Json merged = MergeSettings(base, ours, theirs);
  // If one side equals the merged result, nothing was mixed. Without two times there is no telling
  // which is later, and the mixture stays.
  if (merged == ours || merged == theirs || !ours.Find(kTime) || !theirs.Find(kTime)) return merged;
  const Json* const off = merged.Find(kOff);
  // off points into merged, which is about to be overwritten, so the value is copied first.
  const Json was_off = off ? *off : Json();
  // At equal times ours wins.
  merged = IsLater(theirs, ours) ? theirs : ours;
  if (!was_off.IsNull()) merged.Set(kOff, was_off);
  return merged;
}

// The order is that of theirs, followed by what only ours has. Base a, b with ours b, c and theirs
// a, b, d gives b, d, c: a was deleted by us and left unchanged by them.
Json MergeLists(const List& base, const List& ours, const List& theirs) {
  Json merged = Json::MakeArray();
  const auto add = [&merged](const Json& item) {
    if (!item.IsNull()) merged.Add(item);
  };
  for (const std::string& key : theirs.order) {
    const Json &before = Get(base.items, key), &mine = Get(ours.items, key), &other = Get(theirs.items, key);
    // Without a base version the two cannot be merged by change, so the later one counts whole. At
    // equal times, or if mine is missing, it is the other.
    const Json& later = IsLater(mine, other) ? mine : other;
    add(before.IsNull() ? later : MergeItems(before, mine, other));
  }
  for (const std::string& key : ours.order) {
    if (!theirs.items.contains(key)) add(MergeItems(Get(base.items, key), Get(ours.items, key), {}));
  }
  return merged;
}

}  // namespace

// The side that changed wins over the one that did not. If both did, objects and lists are merged
// inside, and for anything else ours wins.
Json MergeSettings(const Json& base, const Json& ours, const Json& theirs) {
  if (IsSame(ours, base)) return theirs;
  if (IsSame(theirs, base) || ours == theirs) return ours;
  if (ours.IsObject() && theirs.IsObject()) return MergeObjects(base.members(), ours.members(), theirs.members());
  if (ours.IsArray() && theirs.IsArray()) return MergeLists(List(base), List(ours), List(theirs));
  return ours;
}

// What is left keeps the value of base, so that changes of either side still show as changes
// against it. Base a, b, c with a, c on one side and b, c on the other leaves c.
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
    if (mine.items.contains(key) && others.items.contains(key)) common.Add(known.items.at(key));
  }
  return common;
}

// Moves base on only where theirs agrees with what was sent; elsewhere the old value stays. With
// base a, b, if a was sent edited and b deleted, and theirs has the edited a but still b, the
// result is the edited a and b.
Json AddTaken(const Json& base, const Json& sent, const Json& theirs) {
  if (sent.IsNull()) return base;
  if (IsSame(sent, theirs)) return sent;
  if (sent.IsObject() && theirs.IsObject()) {
    Json::Object agreed = base.members();
    for (const auto& [key, value] : sent.members()) {
      agreed[key] = AddTaken(Get(base.members(), key), value, Get(theirs.members(), key));
    }
    return agreed;
  }
  if (!sent.IsArray() || !theirs.IsArray()) return base;
  const List known(base), mine(sent), others(theirs);
  Json agreed = Json::MakeArray();
  for (const std::string& key : known.order) {
    const Json &item = Get(mine.items, key), &other = Get(others.items, key);
    if (item != other) {
      // They differ, so the change has not been taken over. If both lack the item, neither branch
      // adds it and the deletion is agreed.
      agreed.Add(known.items.at(key));
    } else if (!item.IsNull()) {
      agreed.Add(item);
    }
  }
  for (const std::string& key : mine.order) {  // nobody else can have made it
    if (!known.items.contains(key) && others.items.contains(key)) agreed.Add(mine.items.at(key));
  }
  return agreed;
}

bool HasSentRule(const Json& before, const Json& sent, const Json& theirs) {
  const List known = GetRules(before), mine = GetRules(sent), others = GetRules(theirs);
  return std::ranges::any_of(mine.items, [&](const auto& item) {
    const Json &old = Get(known.items, item.first), &other = Get(others.items, item.first);
    const int time = item.second.Get(kTime, 0);
    // A time of 0 may mean no time or no rule, and two of these would seem equal. A time that
    // before already had proves nothing about what was sent.
    return time > 0 && time != old.Get(kTime, 0) && time == other.Get(kTime, 0);
  });
}

// A rule that one side deleted survives the merge if the other changed it. Such a rule is kept but
// switched off: it was in one of the common states, is in merged, and is missing from ours or
// theirs. One that no common state knows is new and stays as it is.
bool SwitchOffReturned(const std::vector<Json>& common, const Json& ours, const Json& theirs, Json* merged) {
  const List mine = GetRules(ours), others = GetRules(theirs), all = GetRules(*merged);
  std::set<std::string> known;
  for (const Json& settings : common) {
    for (const std::string& key : GetRules(settings).order) known.insert(key);
  }
  Json rules = Json::MakeArray();
  bool has_returned = false;
  for (const std::string& key : all.order) {
    Json rule = all.items.at(key);
    if (known.contains(key) && !(mine.items.contains(key) && others.items.contains(key))) {
      rule.Set(kOff, true);
      has_returned = true;
    }
    rules.Add(std::move(rule));
  }
  // merged is written only if a rule has returned, else it is left untouched.
  if (has_returned) merged->Set(kRules, std::move(rules));
  return has_returned;
}

}  // namespace cache
