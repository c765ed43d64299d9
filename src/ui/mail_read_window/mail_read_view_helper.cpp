/*
 * Builds the JSON by which the read page knows its mails: the document of a whole set, the head of
 * a single mail, and lists of keys. PrepareMailInfos first finds out which mails lack their text,
 * asking the database only where the account's traits leave it open, and BuildDocument then marks
 * each mail as ready or not. Both the document and the single head are made from a private copy of
 * the record, which CopyWithNames adapts for the page. ParseMailKey reads the same two fields that
 * BuildMailKeysJson writes.
 */
#include "ui/mail_read_window/mail_read_view_helper.h"

#include <map>
#include <set>

#include "engine/pages/harmful_mails.h"
#include "engine/rules/aggregation_rules.h"
#include "engine/sending/read_receipt.h"
#include "entity/account_traits.h"
#include "entity/mail_json.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_util.h"
#include "shared/thread_manager.h"
#include "shared/visible_text.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_content_provider.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using shared::Json;
using MailIds = std::map<int64_t, std::set<int64_t>>;  // by account

constexpr char kNoSubject[] = "（无主题）";

// Any type without a case of its own gives "custom", so the result is never null.
const char* GetMailboxWord(int type) {
  switch (type) {
    case entity::kInbox:
      return "inbox";
    case entity::kDrafts:
      return "draft";
    case entity::kSent:
      return "sent";
    case entity::kDeletedItems:
      return "deleted";
    case entity::kSpam:
      return "spam";
    case entity::kOutbox:
      return "outbox";
    case entity::kStarred:
      return "starrted";
    default:
      return "custom";
  }
}

// Without an answer from the database: which of these mails may lack their text.
MailIds FindDoubtfulMails(const entity::MailMetas& mails) {
  MailIds doubtful;
  for (const entity::MailMetaPtr& mail : mails) {
    const entity::AccountTraits& traits = entity::TraitsOf(mail->account_kind);
    // Accounts that list whole mails have the text already, and for those that fetch parts
    // BuildDocument goes by the summary. Only an account with neither trait needs the database.
    const bool known = traits.lists_whole_mails || traits.fetches_parts;
    if (!known) doubtful[mail->account_id].insert(mail->LocalId);
  }
  return doubtful;
}

// Must run on the database thread. Each set is narrowed in place to the mails without content; an
// account that has no storage keeps all its ids, so its mails count as not ready.
MailIds KeepMailsWithoutContent(MailIds mails) {
  for (auto& [account, ids] : mails) {
    if (storage::AccountStorage* storage = storage::GetAccountStorage(account)) {
      storage->content_provider()->KeepMailsWithoutContent(&ids);
    }
  }
  return mails;
}

// What the page needs beside the mail's own words.
void AddTraits(const entity::MailMetaPtr& mail, Json* json) {
  const int type = qx::MailboxUtil::GetMailboxType(mail->account_id, mail->Mailbox);
  bool reply = false, reply_all = false;
  // Fills both flags, of which the page gets only the second.
  CheckReplyAllAvailable(*mail, &reply, &reply_all);
  json->Set("force_show_expired_time", qx::MailboxUtil::IsOutgoingMailboxType(type));
  json->Set("removeWebmailADs", qx::MailUtil::IsRemoveWebmailAdTail(*mail));
  json->Set("timedMail", qx::MailUtil::IsTimedMail(mail));
  json->Set("accountType", static_cast<int>(mail->account_kind));
  json->Set("mailboxType", GetMailboxWord(type));
  json->Set("showReplyAll", reply_all);
  json->Set("replied", mail->Replied);
  json->Set("forwarded", mail->Forwarded);
  json->Set("asText", qx::HarmfulMails::GetInstance()->Contains(mail->key()));
}

// Whoever has asked for a receipt gets an offer only where the user can answer: not of his own mails, nor of those that
// he has read with another program.
bool IsReceiptOffered(const entity::MailMeta& mail, MailReadViewHelper::Traits traits) {
  // A translation and a mail opened from a file get no offer either.
  return mail.DispositionNotifycationSent != qx::kReceiptReadElsewhere && !traits.translation && !traits.external &&
         !qx::MailboxUtil::IsOutgoingMailboxType(qx::MailboxUtil::GetMailboxType(mail.account_id, mail.Mailbox)) &&
         !IsOwnAddress(mail.account_id, mail.Froms.mail);
}

// The records are shared with the caches: a copy gets the names that the user knows.
std::shared_ptr<entity::MailMeta> CopyWithNames(const entity::MailMeta& mail, MailReadViewHelper::Traits traits) {
  const auto copy = std::make_shared<entity::MailMeta>(mail);
  FillMailDisplayNames(copy.get());
  // Without names in this list the page has nobody to offer a receipt to. The check reads the
  // original record, so it does not depend on what was changed in the copy before.
  if (!IsReceiptOffered(mail, traits)) copy->DispositionNotifycationTos = {};
  if (qx::SendReadReceiptManager::GetInstance()->IsSending(mail.key())) {
    // The record does not yet show a receipt that is still on its way, so the copy says so;
    // otherwise the page could offer it a second time.
    copy->DispositionNotifycationSent = qx::kReceiptBeingSent;
  }
  return copy;
}

Json BuildMail(const entity::MailMeta& mail, MailReadViewHelper::Traits traits, bool ready) {
  const auto copy = CopyWithNames(mail, traits);
  Json json = shared::MailMetaToJson(*copy, ready, traits.translation);
  json.Set("accountEmail", MailReadViewHelper::GetAccountUser(mail.account_id));
  AddTraits(copy, &json);
  const int type = qx::MailboxUtil::GetMailboxType(mail.account_id, mail.Mailbox);
  json.Set("forceHideMenu",
           traits.external || traits.translation || type == entity::kOutbox || type == entity::kDrafts);
  // The translation of a mail from a file does not count as the file itself, though its menu is
  // hidden as well.
  json.Set("isFile", traits.external && !traits.translation);
  json.Set("contentReady", ready);
  return json;
}

std::string BuildDocument(const MailReadViewData& data, MailReadViewHelper::Traits traits, const MailIds& missing) {
  Json mails = Json::MakeArray();
  for (const entity::MailMetaPtr& mail : data.mails) {
    const auto found = missing.find(mail->account_id);
    const bool has_text = !entity::TraitsOf(mail->account_kind).fetches_parts || mail->Summary;
    // Two things can make a mail not ready: its account fetches parts and there is no summary yet,
    // or the database listed it as missing. If account 7 has {3} in missing, its mail 3 is not
    // ready and its mail 4 is, provided the first test holds. An account that is not in the map
    // lacks nothing.
    const bool ready = has_text && (found == missing.end() || !found->second.contains(mail->LocalId));
    mails.Add(BuildMail(*mail, traits, ready));
  }
  Json document = Json::MakeObject();
  document.Set("sessionType", data.session_type);
  document.Set("title", MailReadViewHelper::MakeReadViewTitle(data));
  // Needs at least one mail; PrepareMailInfos turns an empty set away before it gets here.
  document.Set("user", MailReadViewHelper::GetAccountUser(data.mails.front()->account_id));
  document.Set("mails", std::move(mails));
  document.Set("total", static_cast<int>(data.selected));  // the page gets them in batches
  return shared::JsonWrite(document);
}

}  // namespace

// Asks once for each sender, however many of the mails are his. A merchant id goes before the
// address, and a mail that has neither is skipped.
void MailReadViewHelper::RequestPhotos(const entity::MailMetas& mails) {
  std::set<std::string> asked;
  for (const entity::MailMetaPtr& mail : mails) {
    const std::string merchant = mail->GetMerchId();
    if (!asked.insert(merchant.empty() ? mail->Froms.mail : merchant).second) continue;
    if (!merchant.empty()) {
      cache::GetPhotoCache()->RequestHeadPortrait(merchant);
    } else if (!mail->Froms.mail.empty()) {
      cache::GetPhotoCache()->RequestContactPhoto(mail->Froms.mail);
    }
  }
}

void MailReadViewHelper::PrepareMailInfos(const MailReadViewData& data, Traits traits,
                                          std::function<void(const std::string& document)> callback) {
  if (data.mails.empty()) return callback("");
  // Used on both ways out. It holds copies of the data and the callback, because the caller's own
  // may be gone when the database answers. Photos are asked for only after the document has been
  // handed over.
  const auto answer = [data, traits, callback = std::move(callback)](const MailIds& missing) {
    callback(BuildDocument(data, traits, missing));
    RequestPhotos(data.mails);
  };
  MailIds doubtful = FindDoubtfulMails(data.mails);
  // Here the callback runs before PrepareMailInfos returns, so callers must have their state in
  // order before the call.
  if (doubtful.empty()) return answer({});
  shared::PostTaskForResult(
      shared::QX_DB, [doubtful = std::move(doubtful)] { return KeepMailsWithoutContent(doubtful); }, answer);
}

// Takes the content as ready, since the mail is on the page already. Fields that BuildMail adds
// for a new mail, such as "contentReady" and "forceHideMenu", are not in it.
Json MailReadViewHelper::BuildMailHeadJson(const entity::MailMeta& mail, Traits traits) {
  const auto copy = CopyWithNames(mail, traits);
  Json json = shared::MailMetaToJson(*copy, true, traits.translation);
  AddTraits(copy, &json);
  return json;
}

std::string MailReadViewHelper::MakeReadViewTitle(const MailReadViewData& data) {
  if (data.mails.empty()) return kNoSubject;
  const entity::MailMeta& first = *data.mails.front();
  std::string title;
  if (data.session_type == kPromotionSession) {
    title = "推广邮件";
  } else if (data.session_type == kRuleSession) {
    const qx::MailManageRule rule = qx::GetMailManageRule(first.account_id, data.key);
    // A rule of another type leaves the title empty, and the last line then puts the text for a
    // missing subject in its place.
    if (rule.Type == qx::MailManageRule::kSubject) title = FormatString("主题含有 %s 的所有邮件", rule.Value);
    if (rule.Type == qx::MailManageRule::kSender) title = GetMailCorrespondentText(first) + " 的所有邮件";
  } else {
    title =
        data.mails.size() > 1 ? qx::MailUtil::GetConversationSubject(first) : shared::KeepVisibleLine(first.Subject);
  }
  return title.empty() ? kNoSubject : title;
}

std::string MailReadViewHelper::GetAccountUser(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return "";
  const std::string user = info->config.GetUserName();
  const size_t at = user.find('@');
  // The user name counts as an address only if a dot follows the '@'. A plain login name, or one
  // whose only dot stands before the '@', gives way to the account's email.
  return at != user.npos && user.find('.', at) != user.npos ? user : info->meta.email;
}

bool MailReadViewHelper::ParseMailKey(const Json& request, entity::MailKey* mail) {
  *mail = {};
  // The mail id is not read when the account id is missing. The key is then cleared, so that a
  // caller never sees half of one.
  const bool whole = request.Get("accountId", &mail->account_id) && request.Get("mailId", &mail->mail_id);
  if (!whole) *mail = {};
  return whole;
}

Json MailReadViewHelper::BuildMailKeysJson(const std::vector<entity::MailKey>& mails) {
  Json list = Json::MakeArray();
  for (const entity::MailKey& mail : mails) {
    Json key = Json::MakeObject();
    key.Set("accountId", mail.account_id);
    key.Set("mailId", mail.mail_id);
    list.Add(std::move(key));
  }
  return list;
}

}  // namespace ui
