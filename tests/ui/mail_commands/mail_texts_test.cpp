/*
 * Checks the texts and small decisions that the mail windows take from cached data: names of
 * correspondents, times, duplicates, reply choices, signatures, selections, folders and calendars.
 * Each test fills the global caches or sets the clock, then calls plain functions and compares the
 * results, often from a table of cases. The fixture provides one account with an inbox, a sent
 * folder and a user folder, and mails default to the inbox. The clock has to be set before any
 * text that depends on today is asked for.
 */
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/notify/delegates.h"
#include "platform/base/time.h"
#include "tests/ui/support/window_test.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/utils/cache_util.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using Addresses = std::vector<entity::MailAddress>;

class MailTextsTest : public test::WindowTest {
 protected:
  MailTextsTest() {
    cache::GetMailboxCache(account_)->AddMailboxes(
        {{.Id = "in", .Type = entity::kInbox},
         {.Id = "out", .Type = entity::kSent},
         {.Id = "a", .Type = entity::kUserFolder, .SyncState = entity::kNotOnServer}});
  }
  // The clock is shared by the whole process, so a day set by one test must not last into the
  // next.
  ~MailTextsTest() override { platform::SetClockForTests({}); }

  entity::MailMeta Mail(entity::MailAddress from, Addresses to = {}, const std::string& mailbox = "in") const {
    return {.account_id = account_, .Mailbox = mailbox, .Froms = from, .Tos = to};
  }
  // The settings object is replaced as a whole, so a second call would drop the first alias.
  void AddAlias(const entity::MailAddress& alias) {
    auto settings = std::make_shared<entity::WebMailSettings>();
    settings->senders = {{.address = alias}};
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.WebMailSettings = settings; });
  }

  const int64_t account_ = AddAccount("Anna@example.org");
};

TEST_F(MailTextsTest, APersonIsShownByTheBestNameThatIsKnown) {
  cache::GetContactsCache()->SetContactView({.Name = "Mother", .email = "eva@example.com"});
  cache::GetMailQunCache()->SetQunInfo("club@example.com",
                                       std::make_shared<entity::QunProfile>(entity::QunProfile{.Name = "Readers"}));
  const std::pair<entity::MailAddress, std::string> cases[] = {
      {{"Alice", "alice@example.com"}, "Alice"},
      {{"alice@example.com", "alice@example.com"}, "alice"},
      {{"", "postmaster"}, "postmaster"},
      {{"", "@example.com"}, "@example.com"},
      {{"Eva", "EVA@example.com"}, "Mother"},
      {{"Somebody", "ANNA@EXAMPLE.ORG"}, "我"},
      {{"List", "club@example.com"}, "List"},
      {{"anna@example.org", "thief@evil.test"}, "thief@evil.test"},
      {{"", "boss@example.org:thief@evil.test"}, "boss@example.org:thief@evil.test"},
      {{"我", "thief@evil.test"}, "thief@evil.test"},
      {{"\u3164", "eve@example.com"}, "eve"},
      {{}, "（无发件人）"}};
  for (const auto& [from, text] : cases) {
    EXPECT_EQ(GetMailCorrespondentText(Mail(from)), text);
    EXPECT_EQ(GetCorrespondenceSenderText(Mail(from)), text);
    bool is_myself = false;
    const std::string sender = GetMailSenderText(Mail(from), &is_myself);
    // The sender text is empty both for one's own mail and for a mail without a sender; only the
    // flag tells them apart.
    EXPECT_EQ(is_myself, text == "我");
    EXPECT_EQ(sender, is_myself || from.empty() ? "" : text);
  }
  // The group's name was known all along, but the same mail showed "List" until this binding was
  // set.
  cache::GetAppCloudCache()->SetBinding(1, {.openid = "13800000000"});
  EXPECT_EQ(GetMailCorrespondentText(Mail({"List", "club@example.com"})), "Readers");

  // In the sent folder the recipients count: "A" by its own name, "Mother" from the contacts, "c"
  // from the address.
  EXPECT_EQ(GetMailCorrespondentText(Mail({}, {{"A", "a@b.c"}, {"", "eva@example.com"}, {"", "c@d.e"}}, "out")),
            "A、Mother、c");
  // The sender is not used as a substitute when there are no recipients.
  EXPECT_EQ(GetMailCorrespondentText(Mail({"A", "a@b.c"}, {}, "out")), "（无收件人）");
}

TEST_F(MailTextsTest, ATimeIsAsShortAsItsAgeAllows) {
  platform::SetClockForTests(platform::FromLocal({.year = 2024, .month = 5, .day = 17, .hour = 14}));  // a Friday
  // After the day comes a field left at 0, then hour, minute and second. Days are counted by the
  // calendar, not in hours: midnight on the 16th is 38 hours back and still "昨天", while one minute
  // earlier is "星期三". Weekdays reach back six days, to the 11th; the 10th was a Friday like today
  // and gets its date. Later days get a date too, with the year if it is not the current one.
  const std::pair<platform::CalendarTime, std::string> cases[] = {
      {{2024, 5, 17, 0, 9, 5}, "9:05"},       {{2024, 5, 17, 0, 0, 0}, "0:00"},
      {{2024, 5, 17, 0, 23, 0}, "23:00"},     {{2024, 5, 16, 0, 23, 59}, "昨天"},
      {{2024, 5, 16, 0, 0, 0}, "昨天"},       {{2024, 5, 15, 0, 23, 59}, "星期三"},
      {{2024, 5, 11, 0, 0, 0}, "星期六"},     {{2024, 5, 10, 0, 23, 59}, "5-10"},
      {{2024, 5, 18, 0, 1, 0}, "5-18"},       {{2025, 5, 17, 0, 9, 0}, "2025-5-17"},
      {{2023, 12, 31, 0, 9, 0}, "2023-12-31"}};
  for (const auto& [time, text] : cases) EXPECT_EQ(FormatMailTime(platform::FromLocal(time)), text);
  std::string full;
  FormatMailTime(platform::FromLocal({2024, 5, 7, 0, 9, 5, 3}), &full);
  EXPECT_EQ(full, "2024-05-07 09:05:03");
  // Yesterday wins over the change of year, so no "2024-12-31" appears.
  platform::SetClockForTests(platform::FromLocal({.year = 2025, .month = 1, .day = 1, .hour = 9}));
  EXPECT_EQ(FormatMailTime(platform::FromLocal({2024, 12, 31})), "昨天");
}

TEST_F(MailTextsTest, OnlyMailsWithTheSameKeyAreDuplicates) {
  entity::MailMetas mails;
  for (const auto& [id, key] : {std::pair(1, "b"), {2, ""}, {3, "a"}, {4, "b"}, {5, ""}, {2, ""}}) {
    mails.push_back(std::make_shared<entity::MailMeta>(entity::MailMeta{.LocalId = id, .MessageId = key}));
  }
  // The fixture adds no account with this id, and the list stays as it is.
  RemoveDuplicateMails(account_ + 1, &mails);
  EXPECT_EQ(mails.size(), 6u);
  RemoveDuplicateMails(account_, &mails);
  std::string left;
  for (const entity::MailMetaPtr& mail : mails) left += std::to_string(mail->LocalId);
  // 4 goes because it shares "b" with 1, and the second 2 because it repeats an id. 2 and 5 both
  // stay, as an empty key does not make them equal. What is left is ordered by key, empty ones
  // first: 2, 5, then 3 for "a" and 1 for "b".
  EXPECT_EQ(left, "2531");
}

TEST_F(MailTextsTest, ReplyToAllIsOfferedWhenThereAreOthers) {
  AddAlias({"Shop", "shop@example.org"});
  const entity::MailAddress me("", "ANNA@example.org"), alias("", "shop@example.org"), b("", "b@x.y"), c("", "c@x.y");
  // The account's own address, its alias and the sender are not others, whatever their case, so
  // only c adds a reply to all in the first three cases. For a mail of one's own the recipients
  // decide: one gives a plain reply, two give only the reply to all.
  const std::tuple<entity::MailAddress, Addresses, bool, bool> cases[] = {{b, {me, alias}, true, false},
                                                                          {b, {me, {"", "B@x.y"}}, true, false},
                                                                          {b, {me, c}, true, true},
                                                                          {alias, {b}, true, false},
                                                                          {me, {b, c}, false, true}};
  for (const auto& [from, to, expects_reply, expects_all] : cases) {
    // Both start as the opposite of what is expected, so a value left unset fails.
    bool reply = !expects_reply, all = !expects_all;
    CheckReplyAllAvailable(Mail(from, to), &reply, &all);
    EXPECT_EQ(std::pair(reply, all), std::pair(expects_reply, expects_all)) << from.mail << " " << to.back().mail;
  }
}

TEST_F(MailTextsTest, TheSenderHasANameAndASignatureOfToday) {
  AddAlias({"Shop", "shop@example.org"});
  const auto signature = entity::MakeHtmlSignature("$date$, and $date$");
  cache::GetSignatureCache()->UpdateItems({signature});
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
    // The outer spaces are trimmed, and "%s" must come through as plain text, not as a format.
    info->config.CloudSenderName = " Anna %s ";
    info->config.SignatureInfo = signature->id;
  });
  bool is_alias = true;
  EXPECT_EQ(FormatSenderAddress(account_, "anna@example.org", &is_alias), "Anna %s<anna@example.org>");
  EXPECT_FALSE(is_alias);
  EXPECT_EQ(FormatSenderAddress(account_, "shop@example.org", &is_alias), "Shop<shop@example.org>");
  // An address that is neither the account's nor a known alias is named by the part before "@" and
  // still reported as an alias.
  EXPECT_EQ(FormatSenderAddress(account_, "else@example.org", &is_alias), "else<else@example.org>");
  EXPECT_TRUE(is_alias);
  EXPECT_EQ(FormatSenderAddress(account_ + 1, "anna@example.org", &is_alias), "");

  // The date is filled in when the content is read, at both marks and without leading zeros.
  platform::SetClockForTests(platform::FromLocal({.year = 2024, .month = 5, .day = 7}));
  int kind = 0;
  std::string content;
  GetSignatureContent(account_, &kind, &content);
  EXPECT_EQ(std::pair(kind, content), std::pair(1, std::string("2024-5-7, and 2024-5-7")));
}

TEST_F(MailTextsTest, ASelectionKnowsWhatItSpans) {
  const auto make = [](entity::MailMeta mail) { return std::make_shared<entity::MailMeta>(mail); };
  const auto first = make(Mail({"", "a@b.c"})), second = make(Mail({"A", "A@b.c"})), sent = make(Mail({}, {}, "out"));
  // The mailbox id is the same as that of first, but ids count only within an account, so these
  // are two mailboxes.
  const auto foreign = make({.account_id = account_ + 1, .Mailbox = "in", .Froms = first->Froms});
  EXPECT_EQ(GetMailSelectionScope({first, second}).mailbox.Type, 1);
  EXPECT_FALSE(GetMailSelectionScope({first, sent}).one_mailbox);
  EXPECT_EQ(GetMailSelectionScope({first, sent}).account.id, account_);
  EXPECT_FALSE(GetMailSelectionScope({first, foreign}).one_mailbox);
  // No mail has a received date yet, so there is no latest one.
  EXPECT_FALSE(GetLatestReceivedMail({first, second}));
  first->ReceivedDate = second->ReceivedDate = 5;
  // first and second have the same date, and the one earlier in the list wins.
  EXPECT_EQ(GetLatestReceivedMail({sent, first, second}), first);
}

TEST_F(MailTextsTest, FoldersComeInTheOrderOfTheTree) {
  std::vector<int> types;
  for (const entity::Mailbox& mailbox : GetSortedMailboxes(account_)) {
    // Other folders the account may have are left out. Sorting by id would put "a" first, but the
    // inbox and the sent folder precede it.
    if (std::set<std::string>{"a", "in", "out"}.contains(mailbox.Id)) types.push_back(mailbox.Type);
  }
  EXPECT_EQ(types, std::vector({1, 3, 20}));
  EXPECT_EQ(IsSpecialSyncStateMailbox(account_, "in"), false);
  EXPECT_EQ(IsSpecialSyncStateMailbox(account_, "a"), true);
  // An unknown folder gives no answer at all, which differs from false.
  EXPECT_EQ(IsSpecialSyncStateMailbox(account_, "gone"), std::nullopt);
}

TEST_F(MailTextsTest, CalendarsAreOpaqueAndTheirFailuresHaveASource) {
  const auto make = [](int64_t id, int64_t account, uint32_t color) {
    return std::make_shared<ical::CalendarMeta>(ical::CalendarMeta{.Id = id, .AccountId = account, .Color = color});
  };
  // The calendar of account -1 is left out and the rest are ordered by id, so 5 precedes 7. A
  // color without alpha becomes opaque, 0x102030 turning into 0xFF102030, while an alpha of 0x80
  // is kept.
  CalendarCacheUtil::ResetCalendars({make(7, account_, 0x80102030), make(5, account_, 0x102030), make(6, -1, 0)});
  const CalendarCacheUtil::Calendars own = CalendarCacheUtil::GetAccountCalendars(account_);
  ASSERT_EQ(own.size(), 2u);
  EXPECT_EQ(std::pair(own[0]->Color, own[1]->Color), std::pair(0xFF102030, 0x80102030));

  const auto source = [&](const shared::ErrorPtr& error) {
    SetCalendarSyncError(account_, error);
    return GetCalendarSyncErrorSource(account_);
  };
  EXPECT_EQ(source(shared::MakeNetError(403, "", "")), "net");
  auto server = std::make_shared<entity::IMAPServerConfig>();
  server->host = "imap.qq.com";
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.IMAPServerConfig = server; });
  // The same network error now has another source, because the account has this IMAP host.
  EXPECT_EQ(source(shared::MakeNetError(403, "", "")), "caldav");
  EXPECT_EQ(source(shared::MakeLogicError(403, "", "")), "program");
  // Setting a null error clears the earlier one.
  EXPECT_EQ(source(nullptr), "");
}

}  // namespace
}  // namespace ui
