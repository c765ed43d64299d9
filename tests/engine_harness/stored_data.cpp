/*
 * Reads what a client has stored back through the storage providers and builds one JSON tree from
 * it. DescribeStoredData is the way in: it enters the client's OnDb once, and all the reading
 * below happens within that call. Each account row leads to its folders, mails, rules and known
 * uids, while contacts and events are read once for all accounts and carry an account number or a
 * calendar name instead. Rows that lack their larger part are either shortened or left out,
 * depending on the kind.
 */
#include "tests/engine_harness/stored_data.h"

#include "engine/rules/filter_manager.h"
#include "entity/attachment_file.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine_harness/client.h"

namespace test {
namespace {

using shared::Json;

// The row alone gives the first ten fields; body and attachments need a second load by LocalId.
// Dates are divided by 1000, so a difference in the last three digits does not show in a
// comparison.
Json DescribeMail(int64_t account, const entity::MailMeta& meta) {
  Json mail = Json::Object{{"mailbox", meta.Mailbox},
                           {"subject", meta.Subject},
                           {"message_id", meta.MessageId},
                           {"remote_id", meta.RemoteId},
                           {"sent", Json::Number(meta.OrigDate / 1000)},
                           {"received", Json::Number(meta.ReceivedDate / 1000)},
                           {"unread", meta.Unread},
                           {"starred", meta.Starred},
                           {"replied", meta.Replied},
                           {"forwarded", meta.Forwarded}};
  const std::shared_ptr<entity::Mail> whole = storage::LoadFullMail(account, meta.LocalId);
  // Without the whole mail the keys "text" and "files" are missing, which tells this case from a
  // mail with an empty body and no attachments.
  if (!whole) return mail;
  mail.Set("text", whole->GetBodyAsHtml());
  mail.Set("files", Json::MakeArray());
  // The first 100 bytes of a file are enough to tell contents apart and keep the result small; a
  // shorter file is taken whole.
  for (const entity::MailAttachmentPtr& file : whole->attachments) {
    mail.Find("files")->Add(
        Json::Object{{"name", file->Name}, {"content", ReadText(entity::GetFilePath(*file)).substr(0, 100)}});
  }
  return mail;
}

// Three separate fields can put a rule out of action, and "active" folds them into one: it is true
// only if the rule is neither disabled nor invalid and its apply is 0. Conditions and operations
// keep their stored order.
Json DescribeRule(const shared::filter::Rule& rule) {
  Json result = Json::Object{{"active", !rule.disable && !rule.invalid && rule.apply == 0},
                             {"if", Json::MakeArray()},
                             {"do", Json::MakeArray()}};
  for (const auto& condition : rule.conditions) {
    result.Find("if")->Add(Json::Array{condition.type, condition.match_kind, condition.value});
  }
  for (const auto& operation : rule.operations) result.Find("do")->Add(Json::Array{operation.type, operation.value});
  return result;
}

// The first server config that is there decides, in the order IMAP, POP, Rorav. An account with
// none of them gives an empty password.
std::string ReadPassword(int64_t account) {
  entity::AccountConfig config;
  storage::GetAccountConfigProvider(account)->LoadAccountConfig(&config);
  if (config.IMAPServerConfig) return config.IMAPServerConfig->pass;
  if (config.POPServerConfig) return config.POPServerConfig->pass;
  return config.RoravServerConfig ? config.RoravServerConfig->pass : "";
}

Json DescribeAccount(const entity::AccountMeta& account) {
  Json folders = Json::MakeArray(), mails = Json::MakeArray(), rules = Json::MakeArray(), uids = Json::MakeArray();
  entity::Mailboxes mailboxes;
  storage::GetMailboxProvider(account.id)->ReadMailboxes(&mailboxes);
  // Paths are worked out from the whole list at once, before the loop. A folder that has no entry
  // in the map gets an empty path through operator[].
  std::map<std::string, std::string> paths = qx::GetDisplayPaths(mailboxes);
  for (const entity::Mailbox& mailbox : mailboxes) {
    folders.Add(Json::Object{{"id", mailbox.Id},
                             {"parent", mailbox.Parent},
                             {"name", mailbox.DisplayName},
                             {"path", paths[mailbox.Id]},
                             {"type", static_cast<int>(mailbox.Type)}});
  }
  storage::GetMailMetaProvider(account.id)->VisitMails("", 0, 1 << 30, [&](const entity::MailMetaPtr& meta) {
    mails.Add(DescribeMail(account.id, *meta));
    return true;
  });
  for (const auto& rule : qx::FilterManager::GetInstance()->GetRules(account.id)) rules.Add(DescribeRule(rule));
  // An account may have no such provider; "uids" is then an empty array. Otherwise the uids come
  // out of an unordered set, so their order means nothing and a comparison has to ignore it.
  if (storage::PopUidProvider* const provider = storage::GetPopUidProvider(account.id)) {
    std::unordered_set<std::string> known;
    provider->GetAllUids(&known);
    for (const std::string& uid : known) uids.Add(uid);
  }
  return Json::Object{{"id", Json::Number(account.id)},
                      {"address", account.email},
                      {"password", ReadPassword(account.id)},
                      {"kind", static_cast<int>(account.type)},
                      {"folders", folders},
                      {"mails", mails},
                      {"rules", rules},
                      {"uids", uids}};
}

// Starts from the pairs of contact id and uid and loads the card for each. Name, emails and
// members come from the parsed detail, the "card" field from the raw text, so a difference in
// either can be seen.
Json DescribeContacts() {
  Json contacts = Json::MakeArray();
  std::vector<std::pair<int64_t, std::string>> uids;
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  storage->contact_ex_provider()->GetUidPairs(&uids);
  for (const auto& [cid, uid] : uids) {
    entity::VCard card;
    // A uid whose card cannot be loaded leaves no entry at all.
    if (!storage->vcard_provider()->GetVCard(cid, &card)) continue;
    const std::unique_ptr<entity::ContactDetail> detail = storage->MakeContactDetail(&card);
    Json emails = Json::MakeArray(), members = Json::MakeArray();
    for (const auto& email : detail->emails) emails.Add(email.value);
    for (const std::string& member : detail->GetMembers()) members.Add(member);
    contacts.Add(Json::Object{{"uid", uid},
                              {"account", Json::Number(card.AccountId)},
                              {"group", card.Type == entity::kContactGroup},
                              {"name", detail->fn.value},
                              {"emails", emails},
                              {"members", members},
                              {"card", card.Raw}});
  }
  return contacts;
}

// Live calendars are loaded first, because an event knows its calendar only by id. The upper bound
// of 1 << 40 seconds lies more than 34,000 years after 1970, so it cuts off no real event.
Json DescribeEvents() {
  Json result = Json::MakeArray();
  storage::CalendarProvider* const provider = storage::CalendarStorage::GetInstance()->calendar_provider();
  std::vector<ical::CalendarMetaPtr> calendars;
  std::vector<ical::EventPtr> events;
  provider->GetCalendars(storage::RowScope::kLive, &calendars);
  provider->GetEventsInRange(0, int64_t{1} << 40, &events);
  for (const ical::EventPtr& each : events) {
    // GetEvent fills in the event it is given, so it works on a copy and the listed one stays as
    // it was.
    ical::Event event = *each;
    provider->GetEvent(&event);
    // An event whose calendar is not among the live ones is still listed, with an empty calendar
    // name.
    const auto calendar = std::ranges::find(calendars, event.CalendarId, &ical::CalendarMeta::Id);
    Json alarms = Json::MakeArray();
    for (const ical::Alarm& alarm : event.alarms) alarms.Add(Json::Number(alarm.Timestamp));
    result.Add(Json::Object{{"calendar", calendar == calendars.end() ? "" : (*calendar)->DisplayName},
                            {"name", event.Summary},
                            {"text", event.Description},
                            {"start", Json::Number(event.DTStart)},
                            {"end", Json::Number(event.GetEndTime())},
                            {"all_day", event.AllDay},
                            {"rule", event.RRule},
                            {"skips", event.ExDate},
                            {"alarms", alarms}});
  }
  return result;
}

}  // namespace

// The tree is built completely before OnDb returns, so the caller holds plain values and needs no
// further access to the storage.
Json DescribeStoredData(Client* client) {
  return client->OnDb([] {
    Json accounts = Json::MakeArray();
    std::vector<entity::AccountMeta> rows;
    storage::MainStorage::GetInstance()->account_meta_provider()->ReadAll(&rows);
    for (const entity::AccountMeta& account : rows) accounts.Add(DescribeAccount(account));
    return Json(Json::Object{{"accounts", accounts}, {"contacts", DescribeContacts()}, {"events", DescribeEvents()}});
  });
}

}  // namespace test
