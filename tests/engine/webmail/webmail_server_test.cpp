#include <gmock/gmock.h>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/webmail/request_context_getter.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/channel_services.h"

namespace qx {
namespace {

constexpr char kAnna[] = "anna@mail.example";

class WebmailServerTest : public testing::Test {
 protected:
  WebmailServerTest() : client_(profile_.path()) {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    auto* const core = rorav::Core::GetInstance();
    core->SetContextProvider(std::make_shared<RequestContextGetter>());
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kWebmail;
    account.meta.email = account.meta.name = account.config.Email = kAnna;
    auto server = std::make_shared<entity::RoravServerConfig>();
    server->user = kAnna;
    server->pass = "anna";
    account.config.RoravServerConfig = server;
    account_ = client_.AddAccount(std::move(account));
    bool logged_in = false;
    core->Login(account_, kAnna, "anna", [&](const auto& token, const auto&) { logged_in = token != nullptr; });
    EXPECT_TRUE(test::RunUntil([&] { return logged_in; }));
  }
  ~WebmailServerTest() override {
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
  }

  // Subjects, and "more" when older ones may follow.
  std::string List(const std::string& folder) {
    const auto listed = client_.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, folder), {}, kAllMails, 2, listed);
    const auto& [error, mails, result] = listed.Wait();
    std::string text = error ? shared::ToText(error) : "";
    for (const entity::MailMetaPtr& mail : mails) text += mail->Subject + " ";
    return text + (result.has_more ? "more" : "");
  }
  void Deliver(const std::string& subject, const std::string& more = "") {
    services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":")" + subject + "\"" + more + "}");
  }

  test::ChannelServices services_;
  const test::TemporaryFolder profile_;
  test::Client client_;
  int64_t account_ = 0;
};

TEST_F(WebmailServerTest, MailsAreListedOnceAndFollowTheirFolder) {
  Deliver("one");
  Deliver("two");
  EXPECT_EQ(List("1"), "two one ");
  EXPECT_EQ(List("1"), "");
  // Another client moves a mail.
  const auto stored = client_.ReadStoredMails(account_, "1");
  ASSERT_EQ(stored.size(), 2);
  bool moved = false;
  rorav::Core::GetInstance()->UpdateMessageInfos(account_, {stored[0]->RemoteId}, {.folder = 5},
                                                 [&](const shared::ErrorPtr& error) { moved = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return moved; }));
  EXPECT_EQ(List("5"), stored[0]->Subject + " ");
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "5")[0]->LocalId, stored[0]->LocalId);
}

TEST_F(WebmailServerTest, AMailIsReadWithItsPicturesAndFiles) {
  const std::string raw =
      "From: zoe@far.example\\r\\nTo: anna@mail.example\\r\\nSubject: Report\\r\\nMIME-Version: 1.0\\r\\n"
      "Content-Type: multipart/mixed; boundary=b\\r\\n\\r\\n--b\\r\\nContent-Type: text/html\\r\\n\\r\\n"
      "<p>See <img src='cid:p1'></p>\\r\\n--b\\r\\nContent-Type: image/png\\r\\nContent-ID: "
      "<p1>\\r\\n\\r\\npicture\\r\\n"
      "--b\\r\\nContent-Type: text/plain\\r\\nContent-Disposition: attachment; "
      "filename=a.txt\\r\\n\\r\\nfile\\r\\n--b--\\r\\n";
  Deliver("", R"(,"raw":")" + raw + "\"");
  EXPECT_EQ(List("1"), "Report ");
  const int64_t id = client_.ReadStoredMails(account_, "1")[0]->LocalId;
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, id, false, 2, {.fetch_done = fetched});
  const auto& [mail, error] = fetched.Wait();
  EXPECT_FALSE(error) << shared::ToText(error);
  ASSERT_TRUE(mail->FindContent(1));
  EXPECT_THAT(*mail->FindContent(1)->OrigBody, testing::HasSubstr("src='cid:p1'"));
  ASSERT_EQ(mail->GetAttachmentsOfType1().size(), 1);
  EXPECT_TRUE(mail->GetAttachmentsOfType1()[0]->IsComplete());
  ASSERT_EQ(mail->GetAttachmentsOfType2().size(), 1);
  const auto part = client_.Expect<DoneCallback>();
  FetchAttachment(account_, id, mail->GetAttachmentsOfType2()[0]->LocalId, 2, part);
  EXPECT_FALSE(std::get<0>(part.Wait()));
}

TEST_F(WebmailServerTest, FoldersAreThoseOfTheServer) {
  const auto sync = [&] {
    const auto synced = client_.Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    return std::ranges::count(std::get<1>(synced.Wait()), "Work", &entity::Mailbox::DisplayName);
  };
  EXPECT_EQ(sync(), 0);
  std::string id;
  auto* const core = rorav::Core::GetInstance();
  core->CreateFolder(account_, "", "Work", [&](const shared::ErrorPtr&, const std::string& folder) { id = folder; });
  EXPECT_TRUE(test::RunUntil([&] { return !id.empty(); }));
  EXPECT_EQ(sync(), 1);
  bool deleted = false;
  core->DeleteFolder(account_, id, [&](const shared::ErrorPtr& error) { deleted = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return deleted; }));
  EXPECT_EQ(sync(), 0);
}

}  // namespace
}  // namespace qx
