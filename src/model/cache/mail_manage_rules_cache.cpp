/*
 * Keeps the rules that gather mails, reads and writes them as JSON, and sorts mails by the rule
 * that takes them. Loading and adding end in SetRules, which puts the newest rule first; FindMatch
 * relies on this order, and MatchMails on FindMatch. Rules are told apart by Type and Value when
 * added, but by key when looked up or removed.
 */
#include "model/cache/mail_manage_rules_cache.h"

#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace qx {

// ToJson leaves the key out, so a rule has another one after each load, and a key kept from before
// finds nothing.
MailManageRule::MailManageRule() : key(platform::NewGuid()) {}

shared::Json MailManageRule::ToJson() const {
  shared::Json value;
  value.Set("Type", Type);
  value.Set("Value", Value);
  value.Set("ModifyTime", shared::Json::Number(ModifyTime));
  return value;
}

bool MailManageRule::FromJson(const shared::Json& value) {
  value.Get("Type", &Type);
  value.Get("Value", &Value);
  // A fraction is cut off: 12.9 becomes 12. Without the member the time stays as it was.
  if (double seconds; value.Get("ModifyTime", &seconds)) ModifyTime = seconds;
  return Type != 0 && !Value.empty();
}

bool MailManageRule::Matches(const entity::MailMeta& mail) const {
  // An empty text is found in every subject, so such a rule would take all mails.
  if (Value.empty()) return false;
  if (Type == kSubject) return mail.Subject.find(Value) != std::string::npos;
  return Type == kSender && mail.Froms.mail == Value;
}

}  // namespace qx

namespace cache {

bool MailManageRulesCache::LoadFromJsonString(std::string_view text) {
  if (!text.empty()) return LoadFromJson(shared::JsonRead(text));
  rules_.clear();
  return true;
}

bool MailManageRulesCache::LoadFromJson(const shared::Json& value) {
  const shared::Json* data = value.Find("data");
  if (!data || !data->IsArray()) {
    LOG(ERROR) << "FromJson"
               << "Not contain data.";
    return false;
  }
  // The rules are read into a list apart, so a bad one leaves rules_ untouched.
  Rules rules(data->items().size());
  for (size_t i = 0; i < rules.size(); ++i) {
    if (!rules[i].FromJson(data->items()[i])) return false;
  }
  SetRules(std::move(rules));
  return true;
}

shared::Json MailManageRulesCache::ToJsonValue() const {
  shared::Json value;
  value.Set("data", rules_);
  return value;
}

std::string MailManageRulesCache::ToJsonString() const {
  return shared::JsonWrite(ToJsonValue());
}

void MailManageRulesCache::SetRules(Rules rules) {
  rules_ = std::move(rules);
  // Rules of equal time keep their order: A at 5, B at 9 and C at 5 become B, A, C.
  std::ranges::stable_sort(rules_, std::greater(), &qx::MailManageRule::ModifyTime);
}

// A rule that is there keeps its key and takes the present time; the ModifyTime of the given rule
// counts only if it is new.
void MailManageRulesCache::AddRule(const qx::MailManageRule& rule) {
  Rules rules = rules_;
  const auto same = std::ranges::find_if(
      rules, [&](const qx::MailManageRule& old) { return old.Type == rule.Type && old.Value == rule.Value; });
  if (same == rules.end()) {
    rules.push_back(rule);
  } else {
    same->ModifyTime = platform::NowSeconds();
  }
  SetRules(std::move(rules));
}

bool MailManageRulesCache::RemoveRule(std::string_view key) {
  return std::erase_if(rules_, [key](const qx::MailManageRule& rule) { return rule.key == key; }) > 0;
}

bool MailManageRulesCache::FindRule(std::string_view key, qx::MailManageRule* rule) const {
  const auto found = std::ranges::find(rules_, key, &qx::MailManageRule::key);
  if (found == rules_.end()) return false;
  *rule = *found;
  return true;
}

// The pointer leads into rules_ and holds only until the rules change.
const qx::MailManageRule* MailManageRulesCache::FindMatch(const entity::MailMeta& mail) const {
  const auto rule = std::ranges::find_if(rules_, [&](const auto& candidate) { return candidate.Matches(mail); });
  return rule == rules_.end() ? nullptr : &*rule;
}

std::map<std::string, entity::MailMetas> MailManageRulesCache::MatchMails(entity::MailMetas* mails) const {
  std::map<std::string, entity::MailMetas> matched;
  // The predicate also collects. A mail goes to one rule only, the newest that matches, and the
  // others stay in the list in their order. The list must hold no null.
  std::erase_if(*mails, [&](const entity::MailMetaPtr& mail) {
    const qx::MailManageRule* const rule = FindMatch(*mail);
    if (rule) matched[rule->key].push_back(mail);
    return rule != nullptr;
  });
  return matched;
}

}  // namespace cache
