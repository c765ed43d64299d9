/*
 * Sends read receipts through a test SMTP server and checks what arrives there, what the stored
 * mail says about it and what the read view is told. Store puts a mail into the database that asks
 * for a receipt, and Send answers it through a callback with an error or null. On the way each new
 * state is reported as JSON, which the fixture strings together in told_, so a test can compare
 * the order of the states. StateOf reads the state from the database.
 */
#include "engine/sending/read_receipt.h"

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

class ReadReceiptTest : public testing::Test {
 protected:
  void SetUp() override {
    server_.AddUser(kUser, "secret");
    client_.emplace(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret", &sending_);
    // The texts are joined without a separator, in the order in which they come.
    events_.OnReadViewEvent = [this](int64_t, int64_t, int, const std::string& json) { told_ += json; };
  }

  entity::MailKey Store(const std::string& subject, const std::string& html, bool asks = true) {
    const auto mail = test::MakeIMAPMail(account_, subject);
    // The addresses in this list are the ones that ask for a receipt. Without them Send has nobody
    // to write to and must fail.
    if (asks) mail->meta->DispositionNotifycationTos = std::vector<entity::MailAddress>{{"Bert", "bert@example.com"}};
    *mail->contents[0]->OrigBody = html;
    EXPECT_TRUE(client_->OnDb([&] { return storage::SaveMail(mail); }));
    return mail->meta->key();
  }
  int StateOf(const entity::MailKey& mail) {
    return client_->OnDb(
        [&] { return storage::LoadFullMail(mail.account_id, mail.mail_id)->meta->DispositionNotifycationSent; });
  }
  static ReadReceipt MakeReceipt(const entity::MailKey& mail, const std::string& html = "<p>It was read.</p>") {
    return {.mail = mail, .sender = {"Anna", kUser}, .html = html, .chinese = false};
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  // The limit lies between the short receipts, which pass, and the one with 5000 characters, which
  // is refused.
  const test::SmtpServer sending_{server_, {.largest_mail = 3000}};
  std::optional<test::Client> client_;
  int64_t account_ = 0;
  notify::MailReadViewNotificationDelegate events_;
  std::string told_;
};

TEST_F(ReadReceiptTest, OneLeavesForAllWhoAsk) {
  const entity::MailKey mail = Store("Lunch", "<p>At one?</p>");
  SendReadReceiptManager* const receipts = SendReadReceiptManager::GetInstance();
  const auto first = client_->Expect<DoneCallback>(), second = client_->Expect<DoneCallback>();
  receipts->Send(MakeReceipt(mail), first);
  EXPECT_TRUE(receipts->IsSending(mail));
  // The first receipt is still on its way, so this call joins it: both callbacks report success,
  // but the server gets one mail.
  receipts->Send(MakeReceipt(mail), second);
  EXPECT_FALSE(std::get<0>(first.Wait()));
  EXPECT_FALSE(std::get<0>(second.Wait()));
  EXPECT_FALSE(receipts->IsSending(mail));
  EXPECT_EQ(StateOf(mail), kReceiptSent);
  // The states before this one are in told_ as well, so only its end is compared.
  EXPECT_TRUE(told_.ends_with(R"({"ReadReceiptStatus":1})")) << told_;

  const auto sent = sending_.WaitForMails(1);
  ASSERT_EQ(sent.size(), 1u);
  EXPECT_EQ(sent[0].recipients, std::vector<std::string>{"bert@example.com"});
  // MakeReceipt sets chinese to false, which gives the English words before the subject.
  EXPECT_TRUE(sent[0].data.contains("Subject: Read Receipt: Lunch")) << sent[0].data;
  EXPECT_TRUE(sent[0].data.contains("It was read."));
  EXPECT_FALSE(sent[0].data.contains("Disposition-Notification-To")) << "receipts ask for no receipts";
}

TEST_F(ReadReceiptTest, AFailureIsToldAndStored) {
  const entity::MailKey silent = Store("Lunch", "<p>At one?</p>", false), mail = Store("Dinner", "<p>At eight?</p>");
  const auto unasked = client_->Expect<DoneCallback>(), refused = client_->Expect<DoneCallback>();
  SendReadReceiptManager::GetInstance()->Send(MakeReceipt(silent), unasked);
  EXPECT_TRUE(std::get<0>(unasked.Wait())) << "nobody has asked for it";
  // The 5000 characters alone exceed the 3000 that the server takes, so the error comes from the
  // sending and not from the mail.
  SendReadReceiptManager::GetInstance()->Send(MakeReceipt(mail, std::string(5000, 'x')), refused);
  EXPECT_TRUE(std::get<0>(refused.Wait()));
  EXPECT_EQ(StateOf(mail), kReceiptFailed);
}

TEST_F(ReadReceiptTest, ALateOneCorrectsTheState) {
  const entity::MailKey mail = Store("Lunch", "<p>At one?</p>");
  // With the limit of 1 this manager stops waiting before the receipt has left. The callback gets
  // an error while the sending goes on.
  SendReadReceiptManager receipts(1);
  const auto done = client_->Expect<DoneCallback>();
  receipts.Send(MakeReceipt(mail), done);
  EXPECT_TRUE(std::get<0>(done.Wait()));
  EXPECT_TRUE(test::Becomes([&] { return StateOf(mail); }, kReceiptSent, 20000));
  // 5 is told when the sending starts, 2 when the wait is given up and 1 when the receipt has left
  // after all.
  EXPECT_EQ(told_, R"({"ReadReceiptStatus":5}{"ReadReceiptStatus":2}{"ReadReceiptStatus":1})");
}

TEST_F(ReadReceiptTest, TheLanguageIsThatOfTheText) {
  // A mail without text counts as Chinese.
  const std::pair<const char*, bool> cases[] = {{"<p>See you</p>", false}, {"<p>明天见</p>", true}, {"", true}};
  for (const auto& [html, chinese] : cases) {
    const auto answer = client_->Expect<std::function<void(bool)>>();
    SendReadReceiptHelper::CheckIncludeChinese(Store("Hi", html), answer);
    EXPECT_EQ(std::get<0>(answer.Wait()), chinese) << html;
  }
}

}  // namespace
}  // namespace qx
