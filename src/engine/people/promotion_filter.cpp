/*
 * Decides whether a mail is a promotion, and keeps the rule, the system lists and each account's
 * own white and black lists in the caches and in sealed storage. The Load methods fill the caches
 * from stored text without writing it back; the Set methods change the caches and then store. An
 * address that the user moves is also noted in unsent_ until the up-sync flag is cleared, so that
 * MergeUserLists can lay it over lists that arrive in the meantime.
 */
#include "engine/people/promotion_filter.h"

#include <algorithm>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "shared/address_text.h"
#include "shared/security.h"

namespace qx {
namespace {

using cache::SystemPromotionCache;
using Texts = std::set<std::string>;

// Loading and storing pair these keys with the lists by index. The order must stay that of
// SystemPromotionCache::List, or a list is read into the place of another.
constexpr const char* kListKeys[SystemPromotionCache::kListCount] = {
    "SysDomainWhiteList", "SysSubjectWhiteList", "SysFromDomainBlackList", "SysFromAddressBlackList"};

// A sync key that is not known yet is given as "0".
std::string KeyOrZero(const std::string& sync_key) {
  return sync_key.empty() ? "0" : sync_key;
}

shared::Json Unseal(std::string_view stored) {
  // With nothing stored the value is an empty Json, from which the readers below take their
  // defaults: "" and no texts.
  return stored.empty() ? shared::Json() : shared::JsonRead(shared::DecryptWithMachineKey(stored));
}

std::string ReadText(const shared::Json& object, std::string_view key) {
  return object.Get(key, std::string());
}

Texts ReadTexts(const shared::Json& object, std::string_view key) {
  // Stored as an array; going through a set drops duplicates.
  const auto texts = object.Get(key, std::vector<std::string>());
  return {texts.begin(), texts.end()};
}

shared::Json WriteTexts(const Texts& texts) {
  return shared::Json::Array(texts.begin(), texts.end());
}

// Sealed, because it names people.
void StoreUserLists(int64_t account, const std::string& json) {
  const std::string sealed = shared::EncryptWithMachineKey(json);
  if (sealed.empty()) return;  // better the old list than none
  // The account's config and the stored text get the same sealed string, so they do not drift
  // apart.
  cache::ChangeAccount(account, [&](entity::AccountInfo* info) { info->config.UserPromotionList = sealed; });
  config::StoreAccountText(account, "UserPromotionList", sealed);
}

bool IsListed(const std::string& text, const Texts& list, bool ignore_case) {
  if (text.empty()) return false;
  if (!ignore_case) return list.contains(text);
  // The set is ordered by exact bytes, so its own lookup cannot ignore case and every entry has to
  // be compared.
  return std::ranges::any_of(list, [&](const std::string& entry) { return platform::EqualsIgnoringCase(entry, text); });
}

bool HasListedWord(const std::string& text, const Texts& words, bool ignore_case) {
  // Applied to both the subject and the word, so with ignore_case "sale" is found in "Weekly
  // SALE". Only ASCII letters are folded. An empty word finds an empty range and so never counts
  // as a match.
  const auto fold = [=](char c) { return ignore_case ? platform::ToLowerAscii(c) : c; };
  return std::ranges::any_of(
      words, [&](const std::string& word) { return !std::ranges::search(text, word, {}, fold, fold).empty(); });
}

// user null: the account is gone.
bool Matches(const entity::MailMeta& mail, const PromotionExpression& test, const SystemPromotionCache& system,
             const cache::UserPromotionCache* user) {
  using enum PromotionExpression::Value;
  // Only "in" tests are understood, on the subject or the sender; any other test does not match.
  if (test.match_type != PromotionExpression::kIn) return false;
  if (test.name == PromotionExpression::kSubject && test.value == kSysSubjectWhite) {
    return HasListedWord(mail.Subject, system.GetSysList(SystemPromotionCache::kSubjectWhiteList), test.ignore_case);
  }
  if (test.name != PromotionExpression::kFrom) return false;
  const std::string& sender = mail.Froms.mail;
  const auto is_in = [&](SystemPromotionCache::List list, const std::string& text) {
    // A sender without a domain gives an empty text, which is in no list.
    return !text.empty() && system.IsInSysList(list, text, test.ignore_case);
  };
  // Domain lists are compared with the part that GetMailDomain returns, the others with the whole
  // address. The user's lists match nothing when the account is gone.
  switch (test.value) {
    case kSysDomainWhite:
      return is_in(SystemPromotionCache::kDomainWhiteList, shared::GetMailDomain(sender));
    case kSysDomainBlack:
      return is_in(SystemPromotionCache::kDomainBlackList, shared::GetMailDomain(sender));
    case kSysAddressBlack:
      return is_in(SystemPromotionCache::kAddressBlackList, sender);
    case kUserWhite:
      return user && IsListed(sender, user->white_list(), test.ignore_case);
    case kUserBlack:
      return user && IsListed(sender, user->black_list(), test.ignore_case);
    default:
      return false;
  }
}

bool IsPromotion(const entity::MailMeta& mail, const PromotionRules& rules, const SystemPromotionCache& system,
                 const cache::UserPromotionCache* user) {
  // Without rules the user's white list wins over everything, then the mark that the mail already
  // has, then the black list. A marked mail from a white-listed sender is thus no promotion, and
  // an unmarked one from a black-listed sender is.
  if (rules.empty()) {
    const std::string& sender = mail.Froms.mail;
    if (user && IsListed(sender, user->white_list(), true)) return false;
    return mail.IsPromotion || (user && IsListed(sender, user->black_list(), true));
  }
  // The evaluation asks back for each test it needs; Matches answers from the lists.
  return EvaluatePromotionRules(rules,
                                [&](const PromotionExpression& test) { return Matches(mail, test, system, user); });
}

}  // namespace

bool PromotionFilter::CheckMail(const entity::MailMetaPtr& mail) const {
  return IsPromotion(*mail, rules_, *cache::GetSystemPromotionCache(), cache::GetUserPromotionCache(mail->account_id));
}

PromotionFilter::Check PromotionFilter::MakeCheck(int64_t account) const {
  struct Lists {
    PromotionRules rules;
    SystemPromotionCache system;
    cache::UserPromotionCache user;
  };
  // Copies of the rules and lists, so the returned function reads neither this object nor the
  // caches. Changes made later do not reach it: a new check has to be made for them.
  const auto lists = std::make_shared<Lists>(Lists{.rules = rules_, .system = *cache::GetSystemPromotionCache()});
  // If the account is gone the user's lists stay empty, which matches nothing, just as a null user
  // would.
  if (const cache::UserPromotionCache* const user = cache::GetUserPromotionCache(account)) lists->user = *user;
  return [lists](const entity::MailMeta& mail) { return IsPromotion(mail, lists->rules, lists->system, &lists->user); };
}

void PromotionFilter::CheckMails(entity::MailMetas* mails) const {
  for (entity::MailMetaPtr& mail : *mails) {
    if (CheckMail(mail) == mail->IsPromotion) continue;
    // The mail may be shared, so a copy is changed and only the pointer in this list is replaced;
    // other holders keep the mail as they knew it.
    const auto changed = std::make_shared<entity::MailMeta>(*mail);
    changed->IsPromotion = !mail->IsPromotion;
    mail = changed;
  }
}

void PromotionFilter::LoadRule(std::string_view stored) {
  const shared::Json value = Unseal(stored);
  // UseRule and not SetRule, which would store again what was just read.
  UseRule(ReadText(value, "RuleSyncKey"), ReadText(value, "Rule"));
}

void PromotionFilter::LoadSysLists(std::string_view stored) {
  const shared::Json value = Unseal(stored);
  SystemPromotionCache::Lists lists;
  for (size_t i = 0; i < lists.size(); ++i) lists[i] = ReadTexts(value, kListKeys[i]);
  cache::GetSystemPromotionCache()->SetSysLists(KeyOrZero(ReadText(value, "SysListSyncKey")), std::move(lists));
}

void PromotionFilter::SaveUserLists(int64_t account) const {
  const cache::UserPromotionCache* const user = cache::GetUserPromotionCache(account);
  if (!user) return;
  // find, because operator[] would add an entry and cannot be used in a const method.
  const auto unsent = unsent_.find(account);
  StoreUserLists(account, shared::JsonWrite(shared::Json::Object{
                              {"UserUpSyncFlag", user->GetUpSyncFlag()},
                              {"UserDownSyncKey", user->GetDownSyncKey()},
                              {"UserFromWhiteList", WriteTexts(user->white_list())},
                              {"UserFromBlackList", WriteTexts(user->black_list())},
                              {"UserUnsentList", WriteTexts(unsent == unsent_.end() ? Addresses() : unsent->second)},
                          }));
}

void PromotionFilter::LoadUserLists(int64_t account, std::string_view stored) {
  cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  if (!user) return;
  const shared::Json value = Unseal(stored);
  user->SetLists(KeyOrZero(ReadText(value, "UserDownSyncKey")), ReadTexts(value, "UserFromWhiteList"),
                 ReadTexts(value, "UserFromBlackList"));
  user->SetUpSyncFlag(ReadText(value, "UserUpSyncFlag"));
  Addresses& unsent = unsent_[account] = ReadTexts(value, "UserUnsentList");
  // A flag without names says that something is unsent, but not what. All addresses then count as
  // unsent, so that the next merge keeps each on its present side.
  if (!user->GetUpSyncFlag().empty() && unsent.empty()) {  // stored by an earlier version
    unsent = user->white_list();
    unsent.insert(user->black_list().begin(), user->black_list().end());
  }
}

void PromotionFilter::SetRule(const std::string& sync_key, const std::string& rule) {
  UseRule(sync_key, rule);
  const shared::Json value =
      shared::Json::Object{{"Rule", cache::GetSystemPromotionCache()->GetRule()}, {"RuleSyncKey", GetRuleSyncKey()}};
  config::StoreSealedAppText("PromotionRule", shared::JsonWrite(value));
}

void PromotionFilter::UseRule(const std::string& sync_key, const std::string& rule) {
  rules_ = ParsePromotionRules(rule);
  // A text that parses to no rules also clears the cached rule; IsPromotion then decides by the
  // mail's mark and the user's lists.
  if (rules_.empty()) return cache::GetSystemPromotionCache()->ClearRule();
  cache::GetSystemPromotionCache()->SetRule(sync_key, rule);
}

void PromotionFilter::SetSysLists(const std::string& sync_key, SystemPromotionCache::Lists lists) {
  shared::Json value;
  value.Set("SysListSyncKey", sync_key);
  // Written out before the lists are moved into the cache on the next line, which leaves them
  // without defined contents.
  for (size_t i = 0; i < lists.size(); ++i) value.Set(kListKeys[i], WriteTexts(lists[i]));
  cache::GetSystemPromotionCache()->SetSysLists(sync_key, std::move(lists));
  config::StoreSealedAppText("PromotionSysList", shared::JsonWrite(value));
}

void PromotionFilter::SetUserLists(int64_t account, const std::string& down_sync_key, Addresses white,
                                   Addresses black) {
  cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  if (!user) return;
  // Replaces both lists outright; unsent changes are not laid over them as in MergeUserLists.
  user->SetLists(down_sync_key, std::move(white), std::move(black));
  SaveUserLists(account);
}

bool PromotionFilter::MergeUserLists(int64_t account, const std::string& down_sync_key, Addresses white,
                                     Addresses black) {
  cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  if (!user) return false;
  // Copies, because SetLists replaces the originals; they decide the sides below and the return
  // value at the end.
  const Addresses old_white = user->white_list(), old_black = user->black_list();
  Addresses to_white, to_black;
  // unsent_ holds names without a side, so the side comes from the old white list; what is not in
  // it goes to black. With a and b unsent, a white and b black, an incoming list that has b as
  // white still ends with a moved to white and b to black.
  for (const std::string& address : unsent_[account])
    (old_white.contains(address) ? to_white : to_black).insert(address);
  user->SetLists(down_sync_key, std::move(white), std::move(black));
  user->MoveAddresses(to_white, to_black);
  SaveUserLists(account);
  // True only if the user's lists now differ from those before, so an incoming list that brings
  // nothing new gives false.
  return user->white_list() != old_white || user->black_list() != old_black;
}

void PromotionFilter::SetUserUpSyncFlag(int64_t account, const std::string& flag) {
  cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  if (!user) return;
  user->SetUpSyncFlag(flag);
  // An empty flag means that nothing is left to send. The names go before the lists are saved, or
  // they would be stored as unsent once more.
  if (flag.empty()) unsent_.erase(account);
  SaveUserLists(account);
}

void PromotionFilter::MoveAddresses(int64_t account, const Addresses& to_white, const Addresses& to_black) {
  if (cache::UserPromotionCache* user = cache::GetUserPromotionCache(account)) user->MoveAddresses(to_white, to_black);
  // Names from both sides go into one set, and an address that is moved back and forth is held
  // once; its latest side is in the lists.
  for (const Addresses* moved : {&to_white, &to_black}) unsent_[account].insert(moved->begin(), moved->end());
  // The flag is the present time in seconds. This call also saves, so it has to come after the
  // lists and unsent_ have changed.
  SetUserUpSyncFlag(account, std::to_string(platform::NowSeconds()));
}

std::string PromotionFilter::GetRuleSyncKey() const {
  return KeyOrZero(cache::GetSystemPromotionCache()->GetRuleSyncKey());
}

std::string PromotionFilter::GetSysListSyncKey() const {
  return KeyOrZero(cache::GetSystemPromotionCache()->GetSysListSyncKey());
}

std::string PromotionFilter::GetUserDownSyncKey(int64_t account) const {
  const cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  // An account that is gone gives "0", the same as one that has not synced.
  return KeyOrZero(user ? user->GetDownSyncKey() : "");
}

std::string PromotionFilter::GetUserUpSyncFlag(int64_t account) const {
  const cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  // Not turned into "0": here an empty text has its own meaning, that nothing is unsent.
  return user ? user->GetUpSyncFlag() : "";
}

void PromotionFilter::GetUserLists(int64_t account, Addresses* white, Addresses* black) const {
  // Both outputs are overwritten in any case, with empty lists if the account is gone.
  const cache::UserPromotionCache* user = cache::GetUserPromotionCache(account);
  *white = user ? user->white_list() : Addresses();
  *black = user ? user->black_list() : Addresses();
}

}  // namespace qx
