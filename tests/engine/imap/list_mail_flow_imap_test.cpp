/*
 * Lists the INBOX of a Dovecot server through the public list calls and compares the answer, the
 * cursor and the stored mails. Tests deliver mails, call Start to make the client and its account,
 * and then use List and Stored. Some put SpoilingServer between the two by changing the account's
 * port after the sign-in, to get broken structures or lost connections; these drop the client
 * before the relay goes. Others rebuild the folder under the client or turn on the backup.
 */
#include "engine/imap/list_mail_flow_imap.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <unistd.h>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "entity/part_kinds.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

std::string MakeMessage(const std::string& subject, const std::string& type = "text/plain", std::string body = {}) {
  // The default body names the subject, so a text can be matched to its mail. The date is the same
  // in all messages and tells nothing about their order.
  if (body.empty()) body = "Hello " + subject + "\r\n";
  return "From: bert@example.org\r\nTo: anna@example.org\r\nSubject: " + subject +
         "\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\nMessage-ID: <" + subject +
         "@example.org>\r\nMIME-Version: 1.0\r\nContent-Type: " + type + "\r\n\r\n" + body;
}

std::string Subjects(const entity::MailMetas& mails) {
  // The set sorts the subjects and drops doubles, so the order of the mails does not matter: 1002
  // and 1001 give "1001 1002 ".
  std::set<std::string> subjects;
  for (const entity::MailMetaPtr& mail : mails) subjects.insert(mail->Subject);
  std::string text;
  for (const std::string& subject : subjects) text += subject + " ";
  return text;
}

// Between client and server: it spoils the structure of the messages of type text/broken, takes pages and multiparts
// for plain text, and breaks the connection when the server says "hang up". text/separately is a multipart, of which
// the real server knows nothing.
class SpoilingServer {
 public:
  explicit SpoilingServer(uint16_t target) : server_([target](test::Peer& client) { Relay(client, target); }) {}
  uint16_t port() const { return server_.port(); }

 private:
  // Passes data both ways for one client connection until a side closes, writing fails or nothing
  // comes for 20 seconds. Returning closes both connections, which is how "hang up" breaks off a
  // transfer.
  static void Relay(test::Peer& client, uint16_t port) {
    test::Peer server(test::ConnectToLoopback(port));
    for (pollfd sockets[] = {{client.socket(), POLLIN, 0}, {server.socket(), POLLIN, 0}};
         poll(sockets, 2, 20000) > 0;) {
      if (sockets[0].revents != 0) {
        const std::string data = client.Read();
        if (data.empty() || !server.Write(data)) return;
      }
      if (sockets[1].revents != 0) {
        std::string data = server.Read();
        // Replaces the quoted type, six characters, by a list in brackets, which is no valid
        // structure. The pattern no longer matches there, so the loop ends.
        for (size_t at; (at = data.find("\"text\" \"broken\"")) != data.npos;) data.replace(at, 6, "(\"t\")");
        for (size_t at; (at = data.find("\"text\" \"html\"")) != data.npos;) data.replace(at, 13, "\"text\" \"plain\"");
        // Also swaps the parameter list, up to its closing bracket, for NIL, so the boundary is
        // missing from the structure and stands in the message's own header alone.
        for (size_t at; (at = data.find("\"text\" \"separately\" (")) != data.npos;) {
          data.replace(at, data.find(')', at) + 1 - at, "\"text\" \"plain\" NIL");
        }
        // This stands inside message data whose length the server has announced. Both texts have
        // 15 characters, so the announced length stays right; another length would upset the
        // protocol.
        for (size_t at; (at = data.find("text/separately")) != data.npos;) data.replace(at, 15, "multipart/mixed");
        if (data.empty() || data.contains("hang up") || !client.Write(data)) return;
      }
    }
  }
  test::Server server_;
};

class ListMailFlowIMAPTest : public testing::Test {
 protected:
  ListMailFlowIMAPTest() { server_.AddUser(kUser, "secret"); }
  void Deliver(int from, int to) {
    for (int number = from; number <= to; ++number) {
      // Adding 1000 gives all subjects four digits, so sorting them as text is sorting by number,
      // and in a fresh folder the mail with UID 7 is "1007".
      server_.Deliver(kUser, "INBOX", MakeMessage(std::to_string(1000 + number)));
    }
  }
  void Start() {
    // Comes after the first deliveries in the tests and signs in at the real port.
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  }
  void SetPort(uint16_t port) {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
      // The configuration is shared by pointer, so a copy is changed and put in its place instead
      // of altering what others may be reading.
      auto config = std::make_shared<entity::IMAPServerConfig>(*info->config.IMAPServerConfig);
      config->port = port;
      info->config.IMAPServerConfig = config;
    });
  }
  // With this set a listing brings whole messages, files included, and not just their headers.
  void KeepBackup() {
    cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.MailBackupType = 1; });
  }
  entity::Mailbox Inbox() const { return cache::GetMailboxById(account_, "INBOX"); }

  // "1001 1002 cursor", with " more" when there may be more.
  std::string List(bool list_new, int64_t cursor = 0) {
    const auto listed = client_->Expect<ListMailCallback>();
    (list_new ? ListNewMails : ListOldMails)(Inbox(), {.uid_cursor = cursor}, kAllMails, 2, listed, {});
    const auto& [error, mails, result] = listed.Wait();
    // An error takes the place of the subjects, but the cursor still follows it.
    return (error ? shared::ToText(error) : Subjects(mails)) + std::to_string(result.cursor) +
           (result.has_more ? " more" : "");
  }
  std::map<std::string, entity::MailMetaPtr> Stored() {
    std::map<std::string, entity::MailMetaPtr> mails;
    for (const auto& mail : client_->ReadStoredMails(account_, "INBOX")) mails[mail->Subject] = mail;
    return mails;
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
};

TEST_F(ListMailFlowIMAPTest, PagesFromTheNewestToTheOldest) {
  Deliver(1, 104);
  Start();
  std::string expected;
  for (int i = 1055; i <= 1104; ++i) expected += std::to_string(i) + " ";
  // A page holds fifty mails: of 104 it takes the UIDs 55 to 104, and the cursor is the lowest of
  // them.
  EXPECT_EQ(List(true), expected + "55 more");
  // Nothing new has come, so no mail is told, but the cursor stays usable for older ones.
  EXPECT_EQ(List(true), "55 more");
  Deliver(105, 105);
  // The newest fifty are now 56 to 105; only the mail not yet known is told.
  EXPECT_EQ(List(true), "1105 56 more");
  // Older mails are those below the cursor, here 1 to 6. Below 1 there is nothing, and the cursor
  // becomes 0.
  EXPECT_EQ(List(false, 7), "1001 1002 1003 1004 1005 1006 1 more");
  EXPECT_EQ(List(false, 1), "0");
  EXPECT_EQ(List(false, 0), "0");
  // These are 50 of the first page, 1 new and 6 old ones; 1007 to 1054 were not asked for.
  EXPECT_EQ(Stored().size(), 57u);

  const auto outbox = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxByType(account_, -10), {}, kAllMails, 2, outbox);
  EXPECT_FALSE(std::get<0>(outbox.Wait()));
}

TEST_F(ListMailFlowIMAPTest, ARebuiltFolderCostsNoFlagAndNoMail) {
  Deliver(1, 4);
  Start();
  List(true);
  const auto before = Stored();
  ASSERT_TRUE(client_->OnDb([&] {  // as of an import that found it there
    return storage::GetMailMetaProvider(account_)->SetImported({before.at("1001")->LocalId}, entity::kQueuedForUpload);
  }));
  const auto changes = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  // Without a callback the changes stay in the queue, so they still carry the old numbers when the
  // folder is rebuilt.
  changes->SetChangeCallback(nullptr);  // nobody replays them
  const auto change = [&](const char* subject, entity::SyncType type) {
    const entity::MailMeta& mail = *before.at(subject);
    changes->AddAll({{.account_id = account_,
                      .account_kind = entity::kImap,
                      .MailId = mail.LocalId,
                      .RemoteId = mail.RemoteId,
                      .Mailbox = "INBOX",
                      .Type = type}});
  };
  change("1002", entity::kStarMail);
  change("1003", entity::kDeleteMail);
  // The deletion takes effect in the store at once, while the server still has the mail.
  ASSERT_TRUE(test::Becomes([&] { return Stored().size(); }, 3, 10000));

  // Every mail gets the number of another one: the first is gone, and all come in another order.
  server_.Stop();
  std::vector<std::string> mails = server_.ReadMails(kUser, "INBOX");
  // The messages are alike up to their subject, so this puts 1004 first and 1001 last. Three of
  // them follow "new", which gives the UIDs new 1, 1004 2, 1003 3 and 1002 4; 1001 is left out.
  std::ranges::sort(mails, std::greater());
  server_.RebuildFolder(kUser, "INBOX");  // the next one cannot get its UIDVALIDITY
  std::filesystem::remove_all(server_.mail_folder(kUser));
  server_.Deliver(kUser, "INBOX", MakeMessage("new"));
  for (size_t i = 0; i < 3; ++i) server_.Deliver(kUser, "INBOX", mails[i]);
  server_.Start();

  // Only the unknown mail counts as new. 1003 does not come back, since its deletion is still
  // waiting, and 1001 goes despite its upload mark.
  EXPECT_EQ(List(true), "new 1 more");
  const auto after = Stored();
  EXPECT_EQ(after.size(), 3u);  // 1002 and 1004 are the same rows
  for (const char* subject : {"1002", "1004"}) {
    ASSERT_TRUE(after.contains(subject));
    EXPECT_EQ(after.at(subject)->LocalId, before.at(subject)->LocalId);
  }
  EXPECT_TRUE(after.at("1002")->Starred);
  EXPECT_EQ(after.at("1002")->RemoteId, "4");
  storage::SyncCache::Changes queued;
  changes->GetAll(&queued);
  ASSERT_EQ(queued.size(), 2u);
  // The star was queued for UID 2, which now belongs to 1004. The queue has to follow the mail to
  // its new number.
  EXPECT_EQ(queued[0].RemoteId, "4");
  EXPECT_EQ(queued[1].RemoteId, "3");

  // The client was killed when it had forgotten the old ids.
  EXPECT_TRUE(client_->OnDb([&] {
    uint32_t value = 0;
    storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
    // Forgets the ids under the validity that is already stored, so the next listing cannot tell
    // from a changed validity that it has to match the mails again.
    return storage->mailbox_provider()->GetUidValidity("INBOX", &value) &&
           storage::ForgetRemoteIds(storage, "INBOX", value);
  }));
  // The old client has to be gone before another one opens the same profile.
  client_.reset();
  client_ = std::make_unique<test::Client>(profile_.path());
  EXPECT_EQ(List(true), "1 more");
  for (const auto& [subject, mail] : Stored()) EXPECT_EQ(mail->RemoteId, after.at(subject)->RemoteId);
  // What the user did reaches the right mails.
  EXPECT_TRUE(test::RunUntil([&] {
    // The new client replays the queue, as its callback has not been taken away.
    storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&queued);
    return queued.empty();
  }));
  const std::vector<std::string> left = server_.ReadMails(kUser, "INBOX");
  // Of the four messages on the server the one deleted by the user is gone, and no other.
  EXPECT_EQ(left.size(), 3u);
  EXPECT_THAT(left, testing::Not(testing::Contains(testing::HasSubstr("Subject: 1003"))));
}

TEST_F(ListMailFlowIMAPTest, AMessageThatCannotBeReadKeepsNoOtherAway) {
  Deliver(1, 30);
  server_.Deliver(kUser, "INBOX", MakeMessage("broken", "text/broken"));
  Deliver(31, 31);
  Start();
  SpoilingServer spoiling(server_.imap_port());
  SetPort(spoiling.port());
  List(true);
  const auto stored = Stored();
  // The broken message stands among 31 good ones and must cost none of them, before or after it.
  EXPECT_EQ(stored.size(), 32u);
  ASSERT_TRUE(stored.contains("broken"));
  const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, stored.at("broken")->LocalId); });
  ASSERT_EQ(mail->contents.size(), 1u);
  // Without a usable structure the text is still taken from the message itself.
  EXPECT_EQ(*mail->contents[0]->OrigBody, "Hello broken\r\n");
  // The client belongs to the fixture and would outlive the relay, a local of this test. It is
  // dropped first, so that no connection is left to a relay that is going.
  client_.reset();
}

TEST_F(ListMailFlowIMAPTest, AMessageIsWhatItsOwnHeaderSays) {
  const std::string page = "<p>Hello</p>\r\n", parts = "--b\r\nContent-Type: text/html\r\n\r\n" + page + "--b--\r\n";
  server_.Deliver(kUser, "INBOX", MakeMessage("page", "text/html", page));
  server_.Deliver(kUser, "INBOX", MakeMessage("parts", "text/separately; boundary=b", parts));
  Start();
  SpoilingServer server(server_.imap_port());
  SetPort(server.port());
  List(true);
  for (const auto& [subject, meta] : Stored()) {
    const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, meta->LocalId); });
    ASSERT_EQ(mail->contents.size(), 1u);
    // The structure called both messages plain text. The header of the one says it is a page, that
    // of the other says it is a multipart with a page in it.
    EXPECT_EQ(mail->contents[0]->ContentType, entity::kHtmlBody) << subject << ": else its source shows";
    EXPECT_TRUE(mail->contents[0]->OrigBody->starts_with("<p>Hello</p>"));
  }
  client_.reset();
}

TEST_F(ListMailFlowIMAPTest, WinmailDatIsUnpackedAndNeverCostsAMail) {
  // One file, "../plan.txt".
  constexpr const char* kPacked =
      "eJ8+IgEAAQaQCAAEAAAAAAABAAEAAgKQBgAOAAAAAAAAAAAAAAAAAAAAAAAAAAIQgAEADAAAAC4uL3BsYW4udHh0"
      "AMQDAg+ABgAIAAAAdGhlIHBsYW4MAw==";
  const auto deliver = [&](const std::string& subject, const std::string& packed) {
    const std::string part =
        "--b\r\nContent-Type: application/ms-tnef; name=winmail.dat\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
        packed + "\r\n";
    // The same part goes in twice, so each mail must yield two files even though their names are
    // equal.
    server_.Deliver(kUser, "INBOX", MakeMessage(subject, "multipart/mixed; boundary=b", part + part + "--b--\r\n"));
  };
  deliver("good", kPacked);
  deliver("damaged", "QUJD");
  Start();
  EXPECT_EQ(List(true), "damaged good 1 more");
  const auto describe = [&](const std::string& subject) {
    const int64_t id = Stored().at(subject)->LocalId;
    const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, id); });
    std::string text;
    for (const auto& file : mail->attachments) text += file->Name + "=" + test::ReadText(file->LocalPath) + " ";
    return text;
  };
  // The files inside take the place of the container, and the path before the name is dropped.
  EXPECT_EQ(describe("good"), "plan.txt=the plan plan.txt=the plan ");
  // What cannot be unpacked stays as an attachment under its own name, for which there is no
  // content yet.
  EXPECT_EQ(describe("damaged"), "winmail.dat= winmail.dat= ");
}

TEST_F(ListMailFlowIMAPTest, WhoAsksWhenHeHearsOfTheMailsIsAnswered) {
  Deliver(1, 1);
  Start();
  const auto again = client_->Expect<ListMailCallback>();
  notify::MailNotificationDelegate observer;
  // Asks for a listing in the midst of the notice that the running one sends. The request must not
  // be lost with the flow that is ending, or the last wait would fail.
  observer.OnMailsUpdated = [&](const auto&...) { ListNewMails(Inbox(), {}, kAllMails, 2, again); };
  List(true);
  again.Wait();
}

TEST_F(ListMailFlowIMAPTest, APushDuringAListingBringsItsMail) {
  Deliver(1, 1);
  Start();
  KeepBackup();  // tells of mails while it runs
  bool pushed = false;
  notify::MailNotificationDelegate observer;
  observer.OnMailsUpdated = [&](const auto&...) {
    // Later notices, among them the one for the new mail, must not deliver and push again.
    if (std::exchange(pushed, true)) return;
    Deliver(2, 2);
    // The listing that is running may have settled its page before mail 2 arrived, so the push
    // must lead to another look at the folder.
    FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(account_, true, {Inbox()});
  };
  List(true);
  EXPECT_TRUE(test::Becomes([&] { return Stored(); }, testing::Contains(testing::Key("1002")), 30000));
}

TEST_F(ListMailFlowIMAPTest, ABackupThatIsBrokenOffIsMadeWholeLater) {
  server_.Deliver(kUser, "INBOX", MakeMessage("cut", "text/plain", "hang up\r\n"));
  Start();
  KeepBackup();
  SpoilingServer spoiling(server_.imap_port());
  SetPort(spoiling.port());
  // List begins with the error's text here, so it is enough that the subject does not come first.
  EXPECT_THAT(List(true), testing::Not(testing::StartsWith("cut")));
  SetPort(server_.imap_port());
  // The broken attempt has left nothing that passes for a finished mail: the whole one is still
  // told as new.
  EXPECT_EQ(List(true), "cut 1 more");
  ASSERT_TRUE(Stored().at("cut")->Summary);
  EXPECT_EQ(*Stored().at("cut")->Summary, "hang up");
  client_.reset();
}

TEST_F(ListMailFlowIMAPTest, ABackupShowsWhatCameOfAMessageThatIsAlwaysBrokenOff) {
  server_.Deliver(kUser, "INBOX", MakeMessage("cut", "text/plain", "hang up\r\n"));
  Start();
  KeepBackup();
  SpoilingServer spoiling(server_.imap_port());
  SetPort(spoiling.port());
  // Two broken attempts leave the mail out, in the hope of a better one. The third stores what
  // there is, so the mail does not stay hidden for good.
  for (const bool last : {false, false, true}) {
    List(true);
    EXPECT_EQ(Stored().contains("cut"), last);
  }
  client_.reset();
}

TEST_F(ListMailFlowIMAPTest, ABackupHoldsWholeMessages) {
  const std::string body =
      "--b\r\nContent-Type: text/html\r\n\r\n<p>Hello</p>\r\n--b\r\nContent-Type: text/csv; name=a.csv\r\n"
      "Content-Disposition: attachment; filename=a.csv\r\n\r\nthe file\r\n--b--\r\n";
  for (int i = 0; i < 12; ++i) {
    // The last argument marks one message, "13", as already read on the server.
    server_.Deliver(kUser, "INBOX", MakeMessage(std::to_string(10 + i), "multipart/mixed; boundary=b", body), i == 3);
  }
  Start();
  KeepBackup();
  EXPECT_EQ(List(true), "10 11 12 13 14 15 16 17 18 19 20 21 1 more");
  for (const auto& [subject, meta] : Stored()) {
    EXPECT_EQ(meta->Unread, subject != "13");
    const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, meta->LocalId); });
    ASSERT_EQ(mail->attachments.size(), 1u);
    // No fetch was asked for: the listing itself has brought the file.
    EXPECT_EQ(test::ReadText(mail->attachments[0]->LocalPath), "the file");
    EXPECT_EQ(*mail->contents[0]->OrigBody, "<p>Hello</p>");
  }

  // It stays when the server has it no more.
  server_.Stop();
  server_.RebuildFolder(kUser, "INBOX");  // the next one cannot get its UIDVALIDITY
  std::filesystem::remove_all(server_.mail_folder(kUser));
  server_.Start();
  // An empty folder gives no mails, the cursor 0 and nothing more to list.
  EXPECT_EQ(List(true), "0");
  const auto kept = Stored();
  EXPECT_EQ(kept.size(), 12u);
  // The old number means nothing in the new folder, so a mark that is no UID takes its place and
  // keeps the mail from being sought or removed.
  EXPECT_EQ(kept.at("10")->RemoteId, "-4");
}

}  // namespace
}  // namespace qx
