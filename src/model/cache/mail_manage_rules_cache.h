#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_meta.h"
#include "shared/json.h"

namespace qx {

// Gathers the mails of a sender, or those with a text in the subject, in one entry of the mail list.
struct MailManageRule : shared::JsonSeriable {
  enum Kind { kSubject = 1, kSender = 2 };
  MailManageRule();
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;
  bool Matches(const entity::MailMeta& mail) const;

  int32_t Type = 0;        // a Kind
  std::string Value;       // text in the subject, or the whole address
  int64_t ModifyTime = 0;  // seconds
  std::string key;         // made anew whenever the rule is made or read
};

}  // namespace qx

namespace cache {

// The rules of one account, the newest first.
class MailManageRulesCache {
 public:
  using Rules = std::vector<qx::MailManageRule>;

  // False, and the rules stay as they were: the text is broken, or one of its rules is.
  bool LoadFromJsonString(std::string_view text);
  bool LoadFromJson(const shared::Json& value);
  shared::Json ToJsonValue() const;
  std::string ToJsonString() const;

  int Count() const { return rules_.size(); }
  bool IsEmpty() const { return rules_.empty(); }
  const Rules& GetRules() const { return rules_; }
  void SetRules(Rules rules);
  void AddRule(const qx::MailManageRule& rule);  // one that is there becomes the newest
  bool RemoveRule(std::string_view key);
  bool FindRule(std::string_view key, qx::MailManageRule* rule) const;

  const qx::MailManageRule* FindMatch(const entity::MailMeta& mail) const;  // the newest that matches; null: none does
  // Takes the mails that a rule matches out of the list. By the rules' keys.
  std::map<std::string, entity::MailMetas> MatchMails(entity::MailMetas* mails) const;

 private:
  Rules rules_;
};

}  // namespace cache
