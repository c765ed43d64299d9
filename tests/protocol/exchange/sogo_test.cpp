/*
 * Runs the Exchange client against a real SOGo server, with Dovecot keeping the mails and an SMTP
 * server taking those that are sent. SyncFolders, Sync and List wrap the commands and carry the
 * sync keys along, since a question has to present the key of the answer before it. Tests put
 * mails directly into Dovecot and then watch through the client how they come, change, move and
 * go. Where SOGo cannot run, the tests are skipped.
 */
#include "protocol/exchange/autodiscover.h"
#include "protocol/exchange/folder_commands.h"
#include "protocol/exchange/mail_commands.h"
#include "protocol/exchange/protocol_command_getter.h"
#include "protocol/exchange/provision.h"
#include "protocol/exchange/sync.h"
#include "protocol/exchange/user_information.h"
#include "tests/peers/sogo_server.h"
#include "tests/protocol/exchange/exchange_test.h"

namespace as {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kUser[] = "anna@example.org", kPassword[] = "anna-secret";

// The subject is also the Message-ID, so it should have no blanks. The text is appended as it is
// and has to bring its own CRLF line ends.
std::string MakeMail(const std::string& subject, const std::string& text) {
  return "From: Bert <bert@example.org>\r\nTo: anna@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" +
         subject +
         "@example.org>\r\nDate: Mon, 02 Feb 2026 10:00:00 +0000\r\n"
         "MIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
         text;
}

// Against a real server.
class SogoTest : public ExchangeTest {
 protected:
  void SetUp() override {
    // Leaves SetUp at once, so sogo_ stays empty, and the test body does not run.
    if (!test::SogoServer::IsAvailable()) GTEST_SKIP() << "needs SOGo, and root to start it";
    dovecot_.AddUser(kUser, kPassword);
    sogo_.emplace(dovecot_, sending_, std::vector<std::pair<std::string, std::string>>{{kUser, kPassword}});
    // Only after SOGo has been started is its port known for the map.
    StartNetwork({{"example.org:443", "127.0.0.1:" + std::to_string(sogo_->port())}});
    server_.url = sogo_->url();
    server_.user = kUser;
    server_.pass = kPassword;
    server_.device_id = "0123456789ABCDEF0123456789ABCDEF";
    server_.supported_version = kVersion14_1 | kVersion14_0;
  }

  // With key "0" the server lists all folders; with a later key, only what has changed since. New
  // and changed folders come back in one list, the ids of deleted ones in deleted_. A failure
  // gives an empty list and leaves the old key.
  std::vector<entity::Mailbox> SyncFolders(const std::string& key = "0") {
    FolderSyncRequestSerializer command;
    command.sync_key = key;
    const auto answer = Ask(std::move(command));
    EXPECT_TRUE(answer && answer->status == 1);
    if (!answer) return {};
    hierarchy_key_ = answer->sync_key;
    deleted_ = answer->deleted;
    std::vector<entity::Mailbox> mailboxes = FolderSyncItemsToMailboxes(answer->added);
    std::ranges::move(FolderSyncItemsToMailboxes(answer->updated), std::back_inserter(mailboxes));
    return mailboxes;
  }
  // Lists all folders anew and thereby also refreshes hierarchy_key_, which the tests use for
  // their next folder command.
  std::string FindFolder(entity::MailboxType type) {
    for (const entity::Mailbox& each : SyncFolders()) {
      if (each.Type == type) return each.Id;
    }
    ADD_FAILURE() << "no folder of type " << type;
    return "";
  }

  // Goes on with the folder's key; null for an answer without the folder.
  std::shared_ptr<SyncCollectionResult> Sync(SyncRequestSerializer::Mode mode, SyncCollection collection) {
    SyncRequestSerializer command;
    command.mode = mode;
    // A folder not seen before gets an empty key here, which goes out as "0".
    collection.sync_key = keys_[collection.collection_id];
    command.collections = {collection};
    const auto answer = Ask(std::move(command));
    EXPECT_TRUE(answer && answer->status == 1);
    if (!answer || answer->collections.empty()) return nullptr;
    // The key is kept before the result is moved away. An answer without the folder brings no key,
    // so the old one stays valid.
    keys_[collection.collection_id] = answer->collections[0].sync_key;
    return std::make_shared<SyncCollectionResult>(std::move(answer->collections[0]));
  }
  std::shared_ptr<SyncCollectionResult> List(const std::string& folder) {
    // The first exchange brings only a key, the second the mails.
    if (keys_[folder].empty()) Sync(SyncRequestSerializer::kList, {.collection_id = folder});
    return Sync(SyncRequestSerializer::kList, {.collection_id = folder});
  }

  // SOGo uses both other servers, so it stands after them and is stopped first.
  test::Dovecot dovecot_;
  test::SmtpServer sending_{dovecot_, {.unknown_recipient = "nobody@example.org"}};
  std::optional<test::SogoServer> sogo_;
  std::string hierarchy_key_;
  std::vector<std::string> deleted_;
  std::map<std::string, std::string> keys_;
};

TEST_F(SogoTest, IsFoundAndTellsWhatItCan) {
  std::string url;
  const auto discover = [&](const std::string& password) {
    // Not a plain number, since 0 is a valid code and could not stand for waiting.
    std::optional<int> code;
    // The host is agreed to beforehand, so the search may log in there.
    AutoDiscover search(kUser, password, {.hosts = {"example.org"}});
    search.Start([&](AutoDiscover::Code found, const std::string&, const std::string& where) {
      code = found;
      url = where;
    });
    EXPECT_TRUE(test::RunUntil([&] { return code.has_value(); }));
    return code;
  };
  EXPECT_EQ(discover("other"), AutoDiscover::kLoginRefused);
  EXPECT_EQ(discover(kPassword), AutoDiscover::kFound);
  // The public name has to be reported, although the map leads the connection to a local port.
  EXPECT_EQ(url, "https://example.org/Microsoft-Server-ActiveSync");

  server_.url = url;
  const auto server = std::make_shared<entity::ActiveSyncServerConfig>(server_);
  std::optional<uint32_t> commands;
  ProtocolCommandGetter getter(server, false);
  getter.Start([&](const shared::ErrorPtr& error, uint32_t found, uint32_t versions) {
    EXPECT_FALSE(error) << ToText(error);
    EXPECT_EQ(ProtocolVersionString(versions), "14.1");
    commands = found;
  });
  ASSERT_TRUE(test::RunUntil([&] { return commands.has_value(); }));
  // The server may offer more; only these four have to be there.
  EXPECT_EQ(*commands & (kSync | kPing | kFolderSync | kMoveItems), kSync | kPing | kFolderSync | kMoveItems);

  std::optional<std::string> key;  // it has no policy
  Provision provision(server);
  provision.Start([&](const std::string& policy_key, const shared::ErrorPtr& error) {
    EXPECT_FALSE(error) << ToText(error);
    key = policy_key;
  });
  ASSERT_TRUE(test::RunUntil([&] { return key.has_value(); }));
  EXPECT_EQ(key, "0");

  const auto user = Ask(UserInformationRequestSerializer());
  EXPECT_TRUE(user && user->status == 1);
  // Ask copies server_ for each command, so the wrong password counts from here on. The copy in
  // `server` keeps the right one.
  server_.pass = "other";
  EXPECT_FALSE(Ask(FolderSyncRequestSerializer()));
  EXPECT_FALSE(Ask(UserInformationRequestSerializer()));
  EXPECT_EQ(error_->domain, "Exchange Http Error");
  EXPECT_EQ(error_->code, 401u);
}

TEST_F(SogoTest, FoldersAreMadeRenamedAndDeleted) {
  // Called for its side effect: creating a folder needs the key of a folder list.
  FindFolder(entity::kInbox);
  FolderCreateRequestSerializer create;
  create.sync_key = hierarchy_key_;
  create.display_name = "Grün & <gelb>";
  const auto created = Ask(std::move(create));
  ASSERT_TRUE(created && created->status == 1);

  FolderUpdateRequestSerializer rename;
  // Creating the folder has moved the key on, so the one in hierarchy_key_ is out of date.
  rename.sync_key = created->sync_key;
  rename.server_id = created->server_id;
  rename.display_name = "]]> 蓝";
  const auto renamed = Ask(std::move(rename));
  ASSERT_TRUE(renamed && renamed->status == 1);
  std::vector<std::string> names;
  // Collecting the names shows that the folder is there exactly once, with the new name. It also
  // refreshes hierarchy_key_ for the delete below.
  for (const entity::Mailbox& each : SyncFolders()) {
    if (each.Id == created->server_id) names.push_back(each.DisplayName);
  }
  EXPECT_THAT(names, ElementsAre("]]> 蓝"));

  FolderDeleteRequestSerializer remove;
  remove.sync_key = hierarchy_key_;
  remove.server_id = created->server_id;
  const auto removed = Ask(std::move(remove));
  ASSERT_TRUE(removed && removed->status == 1);
  for (const entity::Mailbox& each : SyncFolders()) EXPECT_NE(each.Id, created->server_id);

  sogo_->Forget(kUser, server_.device_id);
  FolderSyncRequestSerializer again;
  again.sync_key = hierarchy_key_;
  // A key the server no longer knows is not a failed request: the result arrives with status 9,
  // and the client has to begin again with "0".
  EXPECT_EQ(Ask(std::move(again))->status, 9);
}

TEST_F(SogoTest, MailsComeChangeMoveAndGo) {
  // The line with a single dot, the markup and the umlauts test that nothing is escaped or cut;
  // the long tail makes the listing shorten the body.
  const std::string mail = MakeMail("first", "Grüße ]]> <&amp;>\r\n\r\n.\r\n" + std::string(20'000, 'x') + "\r\n");
  dovecot_.Deliver(kUser, "INBOX", mail);
  dovecot_.Deliver(kUser, "Sent", MakeMail("elsewhere", "the same id\r\n"), true);
  const std::string inbox = FindFolder(entity::kInbox), sent = FindFolder(entity::kSent);

  auto listed = List(inbox);
  ASSERT_TRUE(listed && listed->added.size() == 1);
  const AddSyncItem& item = listed->added[0];
  EXPECT_EQ(item.subject, "first");
  EXPECT_FALSE(item.read);
  EXPECT_TRUE(item.truncated);
  const std::string id = item.server_id;
  const auto fetched = Sync(SyncRequestSerializer::kFetch, {.collection_id = inbox, .server_ids = {id}});
  ASSERT_TRUE(fetched && fetched->added.size() == 1);
  // The listing had only a part; fetching brings the mail byte for byte.
  EXPECT_EQ(fetched->added[0].body_data, mail);

  SyncCollection change = {.collection_id = inbox, .server_ids = {id}};
  // Says which of the fields below are meant; the others are not sent as changes.
  change.change_flags = SyncCollection::kRead | SyncCollection::kFlag;
  change.read = true;
  change.flag_status = 2;
  const auto changed = Sync(SyncRequestSerializer::kChange, change);
  ASSERT_TRUE(changed && changed->status == 1);
  EXPECT_THAT(changed->refused, IsEmpty());

  // Both have the id 1, and only the folder says which is which.
  const auto elsewhere = List(sent);
  ASSERT_TRUE(elsewhere && elsewhere->added.size() == 1);
  EXPECT_EQ(elsewhere->added[0].server_id, id);
  FolderCreateRequestSerializer create;
  create.sync_key = hierarchy_key_;
  create.display_name = "Both";
  const auto created = Ask(std::move(create));
  ASSERT_TRUE(created);
  MoveItemsRequestSerializer move;
  // Two moves in one command with the same mail id, told apart by their source folder.
  move.moves = {{id, inbox, created->server_id}, {id, sent, created->server_id}};
  const auto moved = Ask(std::move(move));
  ASSERT_TRUE(moved && moved->items.size() == 2);
  // For a move, 3 is the status of success, unlike the 1 of the other commands.
  for (const auto& each : moved->items) EXPECT_EQ(each.status, 3);
  const auto both = List(created->server_id);
  ASSERT_TRUE(both && both->added.size() == 2);
  for (const AddSyncItem& each : both->added) {
    // Goes by the new id that the move reported, since the order of the listing is not fixed.
    const bool is_first = each.server_id == moved->items[0].destination_message_id;
    EXPECT_EQ(each.subject, is_first ? "first" : "elsewhere");
    EXPECT_EQ(each.flag_status, is_first ? 2 : 0);
    EXPECT_TRUE(each.read);
  }
  // To the folder it came from, a moved mail is a deleted one.
  listed = List(inbox);
  ASSERT_TRUE(listed);
  EXPECT_THAT(listed->deleted, ElementsAre(id));

  ASSERT_TRUE(Sync(SyncRequestSerializer::kDelete,
                   {.collection_id = created->server_id, .server_ids = {moved->items[0].destination_message_id}}));
  // Takes what may still be due after the delete, so that the second call has nothing to get and
  // the answer lacks the folder.
  List(created->server_id);
  EXPECT_EQ(List(created->server_id), nullptr);  // nothing new
}

TEST_F(SogoTest, MailsAreSentOrRefused) {
  const auto send = [&](const std::string& recipient, const std::string& text) {
    const auto command = std::make_shared<SendEmailRequestSerializer>();
    std::string mail = MakeMail("sent", text);
    mail.replace(mail.find("anna@"), 16, recipient);
    command->mime = std::make_shared<const std::string>(mail);
    return Ask(command) != nullptr;
  };
  // Whole lines keep their ends, as a signature needs it.
  const std::string text = "Grüße ]]> <b>\r\n\r\n蓝\r\nend\r\n";
  EXPECT_TRUE(send("bert@example.org", text));
  const auto mails = sending_.WaitForMails(1);
  ASSERT_EQ(mails.size(), 1u);
  EXPECT_THAT(mails[0].recipients, ElementsAre(HasSubstr("bert@example.org")));
  // The body starts right after the empty line that ends the headers.
  EXPECT_THAT(mails[0].data, HasSubstr("\r\n\r\n" + text));

  EXPECT_FALSE(send("nobody@example.org", text));
  // The refusal arrives as a status inside a successful HTTP answer, hence another domain than for
  // a 401.
  EXPECT_EQ(error_->domain, "Exchange Global Status");
  EXPECT_EQ(error_->code, 120u);
  server_.supported_version = 0x8;  // an old server takes the bare mail
  EXPECT_TRUE(send("bert@example.org", text));
  // Two and not three: the refused mail was not taken.
  EXPECT_EQ(sending_.WaitForMails(2).size(), 2u);
}

TEST_F(SogoTest, WaitsForNewMail) {
  dovecot_.Deliver(kUser, "INBOX", MakeMail("first", "text\r\n"));
  const std::string inbox = FindFolder(entity::kInbox);
  // Until an answer has nothing new; otherwise the first mail could already end the wait.
  while (List(inbox)) {
  }
  const auto server = std::make_shared<entity::ActiveSyncServerConfig>(server_);
  const auto ping = std::make_shared<PingRequestSerializer>();
  // Set by hand, since Ask is not used: it would block until the answer, and the second mail has
  // to be delivered meanwhile.
  ping->server = server;
  // Longer than the 20 seconds that the test waits, so an answer in time comes from the mail and
  // not from the end of the interval.
  ping->heartbeat_interval = 60;
  ping->folders = {{.id = inbox}};
  std::shared_ptr<PingResponse> answer;
  ExchangeRequest request(ping,
                          [&](std::shared_ptr<PingResponse> result, const shared::ErrorPtr&) { answer = result; });
  request.Start();
  dovecot_.Deliver(kUser, "INBOX", MakeMail("second", "text\r\n"));
  ASSERT_TRUE(test::RunUntil([&] { return answer != nullptr; }, 20'000));
  // Status 2 says that there are changes in the folders named.
  EXPECT_EQ(answer->status, 2);
  EXPECT_THAT(answer->changed_folders, ElementsAre(inbox));
}

}  // namespace
}  // namespace as
