/*
 * Follows mails from the send command to a local SMTP server and checks what the user is told and
 * what starts another try. A test stores a draft with SaveDraft and sends it by its local id; the
 * mail then stays in the outbox until a server takes it, and after that lies in the mailbox of
 * type 3. SetServer breaks or mends the account's server between tries, and WaitForReport waits
 * for the end of an attempt and returns the failure window, if there is one. The second fixture
 * opens that window directly, without sending, and checks its buttons, keys and texts.
 */
#include "engine/folders/folder_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/sending/send_failure.h"
#include "engine/uplink/save_draft_flow.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/sockets/trust.h"
#include "shared/service_settings.h"
#include "storage/mail/local_mailboxes.h"
#include "tests/peers/sogo_server.h"
#include "tests/ui/login_window/server_setting_support.h"
#include "tests/ui/popups/desktop_opener.h"
#include "tests/ui/support/window_test.h"
#include "tests/ui/support/written_mail.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/mail_write_window/mail_write_controller.h"
#include "ui/main_window/main_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/network/network_status_manager.h"
#include "ui/sending/main_window_sending.h"
#include "ui/sending/send_mail_error_window.h"

namespace ui {
namespace {

constexpr char kUser[] = "anna@example.org";

class SendMailTest : public test::WindowTest {
 protected:
  void SetUp() override {
    server_.AddUser(kUser, "secret");
    account_ = client_.AddIMAPAccount(server_, kUser, "secret", &sending_);
    // Failure windows are owned by the main window, so it has to be there before a mail is sent.
    GetOrCreateMainWindow()->ShowWindow();
    // Success and failure both count as a report, which is why an attempt that went well ends a
    // wait, too.
    send_events_.OnSendReport = [this](const auto&) { ++reports_; };
  }

  entity::AccountKind GetKind() const { return cache::GetAccountMeta(account_)->type; }
  // Builds a mail to one recipient in the account's own kind, stores it and returns the stored
  // copy, whose local id is what sending needs. An empty file name leaves the attachment without
  // one.
  entity::MailPtr SaveDraft(const std::string& recipient, const std::vector<std::string>& files = {}) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>(entity::MailMeta{
        .account_id = account_, .account_kind = GetKind(), .Subject = "Seats", .Froms = {"Anna", kUser}});
    // The old date lets a test see whether sending puts in the current one.
    mail->meta->OrigDate = mail->meta->ReceivedDate = 1'000'000'000'000;  // in 2001
    mail->meta->Tos = std::vector<entity::MailAddress>{{"", recipient}};
    mail->contents = {entity::CreateMailContentForAccountType(GetKind())};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
    for (const std::string& name : files) {
      // All attachments point to this one file, which is written again for each; only their names
      // differ.
      test::WriteText(profile_ / "file.txt", "the file");
      mail->attachments.push_back(entity::CreateMailAttachmentForAccountType(GetKind()));
      mail->attachments.back()->Name = name;
      mail->attachments.back()->LocalPath = profile_ / "file.txt";
    }
    return Save(mail, {});
  }
  // Saving is asynchronous, and the callback's first value is the stored mail. An empty
  // association stores a new draft; one with a draft key ties the mail to that draft.
  entity::MailPtr Save(const entity::MailPtr& mail, const qx::WriteMailAssociation& association) {
    const auto saved = client_.Expect<qx::WriteMailCallback>();
    qx::SaveDraft(false, mail, association, saved);
    return std::get<0>(saved.Wait());
  }
  void Send(const entity::MailPtr& mail) { SendMailWithoutWindow(account_, mail->meta->LocalId, ""); }
  // What tells of the failure; null: nothing does.
  SendMailErrorWindow* WaitForReport() {
    // The counter goes back to 0 only after the wait, so a report that came before the call also
    // ends it, and several count as one. The window found may be one still open from an earlier
    // failure.
    EXPECT_TRUE(test::RunUntil([&] { return reports_ > 0; }, 60000));
    reports_ = 0;
    test::act::Settle();
    return test::FindOpen<SendMailErrorWindow>();
  }
  void SetServer(uint16_t port, const std::string& password) {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
      // The configuration is copied and the pointer exchanged, so whoever still holds the old one
      // does not see it change. The tests use port 1 for a server that cannot be reached.
      auto config = std::make_shared<entity::SMTPServerConfig>(*info->config.SMTPServerConfig);
      config->port = port;
      config->pass = password;
      info->config.SMTPServerConfig = config;
    });
  }
  entity::MailMetas ReadOutbox() {
    return client_.ReadStoredMails(account_, storage::GetOutboxMailboxId({account_, GetKind()}));
  }
  int64_t GetNewestInOutbox() {
    // A new try stores the mail under a higher local id, so a changed value shows that a try was
    // made. 0 stands for an empty outbox.
    int64_t newest = 0;
    for (const entity::MailMetaPtr& mail : ReadOutbox()) newest = std::max(newest, mail->LocalId);
    return newest;
  }
  size_t Count(int type) {
    return client_.ReadStoredMails(account_, cache::GetMailboxByType(account_, type).Id).size();
  }

  test::Dovecot server_;
  // Built from server_, so it has to be declared after it. Mails to this one recipient are
  // refused.
  const test::SmtpServer sending_{server_, {.unknown_recipient = "nobody@example.com"}};
  int64_t account_ = 0;
  int reports_ = 0;
  notify::SendNotificationDelegate send_events_;
};

TEST_F(SendMailTest, AMailThatFailedIsSentOnceWhenTheUserTriesAgain) {
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  SetServer(1, "secret");
  Send(SaveDraft("bert@example.com", {"plan.txt"}));
  SendMailErrorWindow* window = WaitForReport();
  ASSERT_TRUE(window);
  EXPECT_EQ(platform::GetOwner(window->GetHandle()), GetMainWindow()->GetHandle());
  EXPECT_EQ(test::TextOf(window, "mail_info"), "Seats");
  EXPECT_EQ(test::TextOf(window, "error_info"), "原因：服务器连接失败，请稍后重试");

  // The connection now works and the login fails. That is told by a message box, not by a failure
  // window, and the null result also shows that the retry closed the first window.
  SetServer(port, "wrong");
  test::Click(window, "retry");
  EXPECT_FALSE(WaitForReport()) << "the question for the password tells enough";
  ASSERT_TRUE(test::FindOpen<MsgBox>());
  EXPECT_EQ(test::TextOf(test::FindOpen<MsgBox>(), "subject"), "anna@example.org登录失败，请重新登录");
  test::FindOpen<MsgBox>()->Destroy();
  ASSERT_EQ(ReadOutbox().size(), 1u);

  SetServer(port, "secret");
  notify::SendNotificationDelegate meanwhile;
  // Asks for the same mail again while it is being sent. Only one may arrive, which the count of
  // received mails checks.
  meanwhile.OnSendProgress = [&](auto...) {
    for (const entity::MailMetaPtr& mail : ReadOutbox()) SendMailWithoutWindow(account_, mail->LocalId, "");
  };
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(account_));
  EXPECT_FALSE(WaitForReport()) << "what waited for the password leaves by itself";
  const std::vector<test::ReceivedMail> received = sending_.WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_EQ(received[0].recipients, std::vector<std::string>{"bert@example.com"});
  EXPECT_TRUE(received[0].data.contains("Subject: Seats") && received[0].data.contains("plan.txt"));
  EXPECT_TRUE(received[0].data.contains("dGhlIGZpbGU=")) << "what the file holds, after three trips to the outbox";
  // The outbox is empty and mailbox 3 holds one mail, so it was moved and not copied. The tuple
  // shows all three numbers when one is wrong.
  EXPECT_EQ(std::tuple(ReadOutbox().size(), Count(2), Count(3)), std::tuple(0, 0, 1));
}

TEST_F(SendMailTest, WhoTriesAgainSendsWhatHeHasEditedSinceTheFailureAndNothingElse) {
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  SetServer(1, "secret");
  const entity::MailPtr draft = SaveDraft("bert@example.com");
  Send(draft);
  SendMailErrorWindow* const window = WaitForReport();
  ASSERT_TRUE(window);
  const auto edited = std::make_shared<entity::Mail>();
  edited->CopyFrom(*draft);
  edited->meta->OrigDate = platform::NowMs();
  edited->contents[0]->OrigBody = std::make_shared<std::string>("<p>Goodbye</p>");
  const entity::MailKey saved = Save(edited, {.draft = draft->meta->key()})->meta->key();

  const auto writing = std::make_shared<MailWriteController>();
  const auto loaded = client_.Expect<MailWriteController::Callback>();
  // Opening the failed copy from the outbox leads to the draft that was edited later, so both ways
  // to the mail end at the newest text.
  writing->Load({account_, entity::kImap}, GetNewestInOutbox(), MailWriteType::Edit, loaded);
  EXPECT_TRUE(std::get<0>(loaded.Wait()));
  EXPECT_EQ(writing->source()->meta->key(), saved) << "the old text would be written over the new one";

  SetServer(port, "secret");
  test::Click(window, "retry");
  EXPECT_FALSE(WaitForReport());
  const std::vector<test::ReceivedMail> received = sending_.WaitForMails(1);
  ASSERT_EQ(received.size(), 1u);
  EXPECT_TRUE(received[0].data.contains("Goodbye")) << received[0].data;
  EXPECT_EQ(std::tuple(ReadOutbox().size(), Count(2), Count(3)), std::tuple(0, 0, 1));
}

TEST_F(SendMailTest, WhatAnEarlierRunCouldNotSendWaitsForANewPasswordAndLeavesOnce) {
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  SetServer(port, "wrong");
  const entity::MailPtr draft = SaveDraft("bert@example.com");
  for (int i = 0; i < 2; ++i) {  // the user takes the draft again
    Send(draft);
    EXPECT_FALSE(WaitForReport());
    ASSERT_EQ(ReadOutbox().size(), 1u) << "a new version takes the place of the one that failed";
  }
  test::FindOpen<MsgBox>()->Destroy();
  // Closing and making the main window anew stands in for another run of the program, with the
  // mail still in the outbox.
  GetMainWindow()->Destroy();
  test::act::Settle();
  GetOrCreateMainWindow()->ShowWindow();

  // Mails are received, which says nothing about sending.
  const auto verify = [this] {
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                   *cache::GetAccountMeta(account_));
  };
  const int64_t newest = GetNewestInOutbox();
  verify();
  // Each read waits for the store, which gives a try that verify had started time to show. With
  // the refused password unchanged there is none, so the id stays.
  for (int i = 0; i < 5; ++i) ReadOutbox();
  EXPECT_EQ(GetNewestInOutbox(), newest);

  SetServer(port, "secret");
  // The same notice now sends the mail, because the password differs from the one that was
  // refused.
  verify();
  EXPECT_FALSE(WaitForReport());
  EXPECT_EQ(sending_.WaitForMails(1).size(), 1u);
  EXPECT_EQ(std::tuple(ReadOutbox().size(), Count(3)), std::tuple(0, 1));
}

TEST_F(SendMailTest, OnceTheServerTakesThePasswordAgainAllMailsLeave) {
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  SetServer(port, "wrong");
  Send(SaveDraft("bert@example.com"));
  EXPECT_FALSE(WaitForReport());
  ASSERT_TRUE(test::FindOpen<MsgBox>());
  EXPECT_FALSE(cache::GetAccountConfig(account_)->Authentication);
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(account_));
  EXPECT_TRUE(test::FindOpen<MsgBox>()) << "only receiving works";

  SetServer(port, "secret");
  Send(SaveDraft("carl@example.com"));
  // The second mail gets through with the new password, and that alone lets the first one follow:
  // no notice is sent and nothing is clicked.
  EXPECT_TRUE(test::RunUntil([&] { return Count(3) == 2 && ReadOutbox().empty(); }));
  EXPECT_EQ(sending_.mails().size(), 2u);
  EXPECT_TRUE(test::RunUntil([&] { return cache::GetAccountConfig(account_)->Authentication; })) << "the mark is gone";
  EXPECT_FALSE(test::FindOpen<MsgBox>()) << "nobody has to answer any more";
}

TEST_F(SendMailTest, WhatFoundNoServerLeavesOnceTheUserHasMendedThat) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  SetServer(1, "secret");
  for (const char* const recipient : {"bert@example.com", "carl@example.com"}) {
    Send(SaveDraft(recipient));
    ASSERT_TRUE(WaitForReport());
  }
  // One window is enough: saving servers that work sends both mails, not just the one it reports.
  test::Click(test::FindOpen<SendMailErrorWindow>(), "server_config");
  auto* const servers = test::FindOpen<ServerSettingWindow>();
  ASSERT_TRUE(servers);
  test::TypeServers(servers, server_, sending_, kUser, "secret");
  test::Click(servers, "btn_verify_and_save");
  EXPECT_TRUE(test::RunUntil([&] { return ReadOutbox().empty(); }));
  EXPECT_EQ(sending_.WaitForMails(2).size(), 2u);

  // Or in the settings, without the box of the failed mail.
  SetServer(1, "secret");
  Send(SaveDraft("dora@example.com"));
  // The two mails that left have raised the counter as well, so WaitForReport could return at
  // once. The window itself is awaited instead.
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<SendMailErrorWindow>(); }));
  ShowServerSettingWindow(account_);
  test::TypeServers(test::FindOpen<ServerSettingWindow>(), server_, sending_, kUser, "secret");
  test::Click(test::FindOpen<ServerSettingWindow>(), "btn_verify_and_save");
  EXPECT_TRUE(test::RunUntil([&] { return ReadOutbox().empty(); }));
  EXPECT_EQ(sending_.WaitForMails(3).size(), 3u);
}

TEST_F(SendMailTest, WithTheNetworkBackAllLeavesButWhatTheUserHasCancelled) {
  const uint16_t port = cache::GetAccountConfig(account_)->SMTPServerConfig->port;
  auto* const network = NetworkStatusManager::GetInstance();
  const auto set_network = [&](platform::ConnectionType type) {
    // Captured by value, since the probe is kept after this function has ended. Asking for the
    // state at once makes the manager notice the change.
    network->SetProbeForTests([type] { return type; });
    network->GetConnectionState();
  };
  set_network(platform::ConnectionType::kNone);
  SetServer(1, "secret");
  // Three ways to treat the window: cancel keeps the mail from later tries, closing only puts the
  // report away, and the third window stays open.
  for (const auto& [recipient, button] :
       {std::pair("bert@example.com", "cancel"), {"carl@example.com", "closebtn"}, {"dora@example.com", ""}}) {
    Send(SaveDraft(recipient));
    SendMailErrorWindow* const window = WaitForReport();
    ASSERT_TRUE(window);
    test::SavePicture(window->GetHandle(), "send_error_waits");
    if (*button) test::Click(window, button);
  }
  SetServer(port, "secret");
  set_network(platform::ConnectionType::kEthernet);
  // Of three mails the cancelled one stays in the outbox and two go out. The window left open for
  // the third closes by itself.
  EXPECT_TRUE(test::RunUntil([&] { return ReadOutbox().size() == 1 && Count(3) == 2; }));
  EXPECT_EQ(sending_.mails().size(), 2u);
  EXPECT_FALSE(test::FindOpen<SendMailErrorWindow>());

  Send(SaveDraft("emil@example.com"));  // which looks for others, too
  EXPECT_TRUE(test::RunUntil([&] { return Count(3) == 3; }));
  ASSERT_EQ(ReadOutbox().size(), 1u);
  EXPECT_EQ((*ReadOutbox()[0]->Tos.items().begin()).mail, "bert@example.com");
}

TEST_F(SendMailTest, WhoKnowsThatAMailWaitsIsNotToldOfEachAttempt) {
  // Answers each command with 250 but stops at DATA, so a try reaches the server and fails late.
  // An empty line, as when the client has gone, ends the loop as well.
  const test::Server takes_no_mail([](test::Peer& peer) {
    peer.Write("220 mail.test\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty() && !line.starts_with("DATA");) peer.Write("250 Ok\r\n");
  });
  SetServer(takes_no_mail.port(), "secret");
  Send(SaveDraft("bert@example.com"));
  ASSERT_TRUE(WaitForReport());
  const auto try_again = [this] {
    // The id from before the try is compared with the one after it, so a missing window cannot be
    // mistaken for a missing try.
    const int64_t failed = GetNewestInOutbox();
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                   *cache::GetAccountMeta(account_));
    SendMailErrorWindow* const window = WaitForReport();
    EXPECT_GT(GetNewestInOutbox(), failed) << "it was tried";
    return window;
  };
  // As long as the window has not been closed, a failed try still ends with one on the screen.
  // After closing, tries started by a notice stay silent, and a send the user asks for reports
  // again.
  SendMailErrorWindow* const left_open = try_again();
  ASSERT_TRUE(left_open) << "else he would take the mail for sent";
  test::Click(left_open, "closebtn");
  EXPECT_FALSE(try_again());
  SendMailWithoutWindow(account_, GetNewestInOutbox(), "");
  EXPECT_TRUE(WaitForReport()) << "he has asked for that himself";
}

// An Exchange server gets the mails by the login that receives them.
TEST_F(SendMailTest, WhatAnExchangeServerRefusedLeavesOnceThePasswordIsRight) {
  if (!test::SogoServer::IsAvailable()) GTEST_SKIP() << "needs SOGo, and root to start it";
  constexpr char kOther[] = "carla@example.org";
  server_.AddUser(kOther, "secret");
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  const test::SogoServer exchange(server_, sending_, {{kOther, "secret"}});
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kActiveSync;
  account.meta.email = account.config.Email = kOther;
  const auto login = std::make_shared<entity::ActiveSyncServerConfig>();
  std::tie(login->url, login->user, login->pass) = std::tuple(exchange.url(), kOther, "secret");
  account.config.ActiveSyncServerConfig = login;
  account_ = client_.AddAccount(std::move(account));
  const auto folders = client_.Expect<qx::SyncFoldersCallback>();
  // The folders are fetched while the password is still right; the next step replaces it by one
  // that the server refuses. The helpers go by account_ and so work with the Exchange account from
  // here on.
  qx::SyncFolders(account_, 2, folders);
  folders.Wait();
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    const auto old = std::make_shared<entity::ActiveSyncServerConfig>(*info->config.ActiveSyncServerConfig);
    old->pass = "old";
    info->config.ActiveSyncServerConfig = old;
  });
  Send(SaveDraft("bert@example.com"));
  EXPECT_FALSE(WaitForReport());
  ASSERT_TRUE(test::FindOpen<MsgBox>());
  EXPECT_EQ(ReadOutbox().size(), 1u);

  test::Click(test::FindOpen<MsgBox>(), "btn_yes");
  ASSERT_TRUE(test::RunUntil([] { return test::FindOpen<ServerSettingWindow>(); }));
  auto* const servers = test::FindOpen<ServerSettingWindow>();
  servers->FindControl<RichEdit>("rch_exchange_server_password")->SetText("secret");
  test::Click(servers, "btn_verify_and_save");
  EXPECT_TRUE(test::RunUntil([&] { return ReadOutbox().empty(); }, 60000));
  EXPECT_EQ(sending_.WaitForMails(1).size(), 1u);
}

TEST_F(SendMailTest, AMailLeavesWithTheDateOfNowAndALateClickDoesNotSendItAgain) {
  const int64_t start = platform::NowMs();
  Send(SaveDraft("bert@example.com"));
  EXPECT_FALSE(WaitForReport());
  const entity::MailMetas sent = client_.ReadStoredMails(account_, cache::GetMailboxByType(account_, 3).Id);
  ASSERT_EQ(sent.size(), 1u);
  EXPECT_GE(std::min(sent[0]->OrigDate, sent[0]->ReceivedDate), start - 1000);

  SendMailWithoutWindow(account_, sent[0]->LocalId, "");  // it had this id in the outbox, too
  // The second mail gives a wrongly repeated first one time to arrive. Two mails with different
  // recipients show that there was none.
  Send(SaveDraft("carl@example.com"));
  EXPECT_FALSE(WaitForReport());
  const std::vector<test::ReceivedMail> received = sending_.WaitForMails(2);
  EXPECT_EQ(Count(3), 2u);
  ASSERT_EQ(received.size(), 2u);
  EXPECT_NE(received[0].recipients, received[1].recipients);
  EXPECT_FALSE(received[0].data.contains("Sep 2001"));
}

TEST_F(SendMailTest, ARefusedRecipientIsNamedAndTheMailCanBeEdited) {
  Send(SaveDraft("nobody@example.com"));
  SendMailErrorWindow* const window = WaitForReport();
  ASSERT_TRUE(window);
  EXPECT_EQ(test::TextOf(window, "error_detail"), "<nobody@example.com>");
  test::SavePicture(window->GetHandle(), "send_error_recipient");
  // Return takes the window's main action, here to edit. What is opened is the copy in the outbox,
  // by its local id.
  test::act::Press(platform::kKeyReturn);
  ASSERT_EQ(ReadOutbox().size(), 1u);
  EXPECT_EQ(test::TakeWrittenMail(), "4 " + std::to_string(ReadOutbox()[0]->LocalId));
  EXPECT_FALSE(test::FindOpen<SendMailErrorWindow>());
}

TEST_F(SendMailTest, AMailWhoseFileIsGoneIsNotSent) {
  // Without a name the file's own name is shown, put in for FILE. Names are cut to 20 characters:
  // here six for the percent signs and their letters, a blank and 13 Chinese ones. With two files
  // the first is named and the number told. The percent signs come through as plain text.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{""}, "附件“FILE”已不存在，请重新编辑后发送"},
      {{"%s%n%d 一二三四五六七八九十一二三四五六七八", "b"},
       "“%s%n%d 一二三四五六七八九十一二三”等2个附件已不存在，请重新编辑后发送"}};
  for (auto [names, text] : cases) {
    const entity::MailPtr draft = SaveDraft("bert@example.com", names);
    for (const auto& attachment : draft->attachments) platform::DeletePath(attachment->LocalPath, false);
    ReplaceAll("FILE", platform::NameOf(draft->attachments[0]->LocalPath).substr(0, 20), &text);
    Send(draft);
    // The draft may have reached the server first, whose box is replaced. This one is modal.
    ASSERT_TRUE(test::RunUntil([] { return !platform::IsEnabled(GetMainWindow()->GetHandle()); }));
    EXPECT_EQ(test::TextOf(test::FindOpen<MsgBox>(), "subject"), text);
    test::Click(test::FindOpen<MsgBox>(), "btn_yes");
    EXPECT_TRUE(test::RunUntil([] { return test::FindOpen<MailWriteWindow>(); }));
    EXPECT_EQ(test::TakeWrittenMail(), "4 " + std::to_string(draft->meta->LocalId));
    // Missing files are noticed before the mail enters the outbox, so it is the draft itself that
    // is opened for editing.
    EXPECT_TRUE(ReadOutbox().empty());
  }
}

TEST_F(SendMailTest, OfADraftThatWentToTheServerWithoutItsFileTheUserHearsOnce) {
  const entity::MailPtr draft = SaveDraft("bert@example.com", {"plan.pdf"});
  platform::DeletePath(draft->attachments[0]->LocalPath, false);
  const auto tell = [&] {
    // Calls the hook directly and waits up to half a second for a box. The second call has to let
    // that time run out.
    qx::GetLostFilesHook()(draft->meta->key(), draft->attachments);
    return test::RunUntil([] { return test::FindOpen<MsgBox>(); }, 500);
  };
  ASSERT_TRUE(tell());
  EXPECT_EQ(test::TextOf(test::FindOpen<MsgBox>(), "subject"), "附件“plan.pdf”已不存在，请重新编辑后发送");
  test::Click(test::FindOpen<MsgBox>(), "btn_cancel");
  // The first box must have gone, else the second call would find it and count as told again.
  ASSERT_TRUE(test::RunUntil([] { return !test::FindOpen<MsgBox>(); }));
  EXPECT_FALSE(tell());
}

class SendMailErrorWindowTest : public test::WindowTest {
 protected:
  SendMailErrorWindow* Show(int type, const std::string& text, const std::string& subject = "周六读书会的座位表") {
    SendMailErrorWindow* const window = ShowSendMailErrorWindow(type, {subject, "", text, account_, 7});
    // Notes "retry" and the code typed, which is empty except where the window asks for one.
    window->SetRetryCallback([this](const std::string& code) { story_ += "retry" + code; });
    test::act::Settle();
    return window;
  }
  static std::string GetButtons(Window* window) {
    std::string names;
    for (const char* name : {"resend", "retry", "rewrite", "complain", "server_config", "btn_ok", "cancel"}) {
      if (test::IsShown(window, name)) names += std::string(name) + " ";
    }
    return names;
  }

  // The characters &, + and @ have a meaning in a web address, so the complaint link shows whether
  // they are escaped as %26, %2B and %40.
  const int64_t account_ = AddAccount("an&na+1@example.org");
  std::string story_;
};

TEST_F(SendMailErrorWindowTest, EachFailureOffersWhatHelps) {
  // Per type of failure: the buttons shown and what Return does. Return can do more than the
  // buttons tell: type 8 shows only btn_ok and still opens the mail for editing, and type 1 ends
  // in the retry callback although its button is resend.
  const std::tuple<int, std::string, std::string> cases[] = {
      {1, "resend cancel ", "retry"},    {2, "rewrite cancel ", "rewrite"}, {4, "retry server_config cancel ", "retry"},
      {7, "rewrite cancel ", "rewrite"}, {8, "btn_ok ", "rewrite"},         {10, "rewrite cancel ", "rewrite"},
      {11, "retry cancel ", "retry"}};
  for (const auto& [type, buttons, on_return] : cases) {
    SendMailErrorWindow* const window = Show(type, "原因：服务器连接失败，请稍后重试");
    EXPECT_EQ(GetButtons(window), buttons);
    if (type == 4) test::SavePicture(window->GetHandle(), "send_error_server");
    test::act::Press(platform::kKeyReturn);
    if (!test::TakeWrittenMail().empty()) story_ += "rewrite";
    EXPECT_EQ(std::exchange(story_, ""), on_return) << type;
    EXPECT_FALSE(test::FindOpen<SendMailErrorWindow>()) << "nor one of an earlier failure";
  }
  Show(4, "")->OnKey({.down = true, .key = platform::kKeyReturn, .repeated = true});  // held since the last try
  test::Click(Show(4, ""), "server_config");
  ASSERT_TRUE(test::FindOpen<ServerSettingWindow>());
  test::FindOpen<ServerSettingWindow>()->Destroy();
  // With the focus on cancel, Return presses that and not the main button. The empty story covers
  // this and the two steps above.
  Show(4, "")->FindControl("cancel")->SetFocus();
  test::act::Press(platform::kKeyReturn);
  EXPECT_EQ(story_, "");

  const test::DesktopOpener opener;
  // The complaint button depends on the setting for its host: without one only btn_ok is shown.
  EXPECT_EQ(GetButtons(Show(9, "")), "btn_ok ") << "nobody hears an appeal";
  shared::SetServiceSettings(shared::Json::Object{{"antispam_host", "appeals.example"}});
  test::Click(Show(9, ""), "complain");
  EXPECT_TRUE(opener.Take().ends_with("appeals.example/antispam/complain.php?user=an%26na%2B1%40example.org"));
  shared::SetServiceSettings({});
  EXPECT_TRUE(test::FindOpen<SendMailErrorWindow>());
}

TEST_F(SendMailErrorWindowTest, AServersWordsAreOnlyTextAndScrollWhenTheyAreMany) {
  // Tags, percent signs and an entity in one line: the text must come out letter by letter,
  // neither rendered nor used as a format.
  const std::string words = "554 5.7.1 <b>Rejected</b> %s%n &amp; see the policy of this server. ";
  SendMailErrorWindow* window = Show(11, words, "");
  EXPECT_EQ(test::TextOf(window, "error_detail"), words);
  EXPECT_EQ(test::TextOf(window, "mail_info"), "（无主题）");
  std::string many;
  // Thirty repeats are too much for the label, so the text goes to rch_etc, and the window stays
  // below 300 high although the subject is just as long.
  for (int i = 0; i < 30; ++i) many += words;
  window = Show(11, many, many);
  EXPECT_TRUE(test::IsShown(window, "rch_etc") && !test::IsShown(window, "error_detail"));
  EXPECT_EQ(test::TextOf(window, "rch_etc"), many);
  EXPECT_LT(window->GetPos().height(), 300);
  test::SavePicture(window->GetHandle(), "send_error_details");
}

TEST_F(SendMailErrorWindowTest, AFailureWaitsForTheUnlocking) {
  Lock();
  // Under the lock the window is made but not shown, and Return does not start a retry.
  SendMailErrorWindow* const window = Show(4, "");
  test::act::Press(platform::kKeyReturn);
  EXPECT_TRUE(test::GetVisibleWindows().empty() && story_.empty());
  Unlock();
  EXPECT_TRUE(platform::IsVisible(window->GetHandle()));
}

TEST_F(SendMailErrorWindowTest, ACodeIsAskedForWithItsPicture) {
  std::function<void(const shared::ErrorPtr&, const std::string&)> answer;
  // The hook keeps the callback, so the test chooses when and how a picture request ends. Refresh
  // is disabled while the request is running.
  GetWindowHooks().load_verify_code_image = [&](int64_t, const auto& loaded) { answer = loaded; };
  SendMailErrorWindow* const window = Show(qx::SendFailure::kVerifyCode, "");
  EXPECT_FALSE(window->FindControl("btn_refresh")->IsEnabled());
  // A failed load enables refresh again, and clicking that asks anew, which puts a fresh callback
  // into answer.
  answer(shared::MakeNetError(1, "", ""), "");
  test::Click(window, "btn_refresh");
  const auto picture = platform::Image::Make(120, 40);
  {
    platform::Canvas canvas(picture);
    canvas.DrawText({0, 0, 120, 40}, "k7Rm", window->GetFont(10), 0xFF2463B8, platform::kTextCenter);
  }
  answer(nullptr, platform::EncodeImage(*picture, platform::ImageType::kPng));
  test::Click(window, "rch_code");
  // With an empty code Return does nothing and retry stays disabled, so no empty code is handed
  // on.
  test::act::Press(platform::kKeyReturn);
  EXPECT_FALSE(window->FindControl("retry")->IsEnabled());
  test::act::Type("k7Rm");
  test::SavePicture(window->GetHandle(), "send_error_code");
  test::Click(window, "retry");
  EXPECT_EQ(story_, "retryk7Rm");
  answer(nullptr, "late");
}

}  // namespace
}  // namespace ui
