/*
 * Runs the mail client engine against a small ActiveSync server in the same process, and checks
 * that folders, mails, marks and moves end up as they should when answers are refused, late, wrong
 * or lost. A test usually fills the server, calls AddAccount, which starts the client and lists
 * the folders, and lists mailboxes, so that both sides agree before the trouble starts. It then
 * lays answers by command name, does what the user or another device would do, and compares the
 * stored mails with the server's. Laid answers are used up in order, so their number has to fit
 * the requests that the client makes. The helpers wait for callbacks or for a condition, and what
 * is still under way when they return has to be waited for by the test. After each test the server
 * is asked whether it got two commands at once.
 */
#include <gmock/gmock.h>

#include <future>

#include "engine/accounts/account_config_detect_flow.h"
#include "engine/accounts/account_servers.h"
#include "engine/accounts/log_in.h"
#include "engine/arrival/unwanted_folders.h"
#include "engine/care/mail_space_manager.h"
#include "engine/downlink/downlink_service.h"
#include "engine/exchange/account_turns.h"
#include "engine/exchange/active_sync_ping.h"
#include "engine/exchange/fetch_item.h"
#include "engine/fetching/fetch_message_flow.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_operation_flow_scheduler.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/login_hosts.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/sending/read_receipt.h"
#include "engine/sending/send_failure.h"
#include "engine/uplink/revocable_move.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/sockets/trust.h"
#include "protocol/base/error_meaning.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "tests/engine/asked_user.h"
#include "tests/engine/exchange/strict_exchange.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

constexpr char kAnna[] = "anna@example.org";
// Its function writes nothing, so the client gets no reply to its request. Laid with `does_it`, it
// stands for work that was done and whose answer was lost.
const test::HttpAnswer kNoAnswer = {.talk = [](test::Peer&) {}};

// The subject is the Message-ID too, and the date is fixed. Two messages with the same subject are
// therefore copies of one mail: Remove from one folder and Deliver to another is how these tests
// let another device move a mail. The text goes in as it is, without any encoding, so it may hold
// 8-bit bytes.
std::string MakeMessage(const std::string& subject, const std::string& text = "text\r\n") {
  return "From: Bert <bert@example.org>\r\nTo: anna@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" +
         subject +
         "@example.org>\r\nDate: Mon, 02 Feb 2026 10:00:00 +0000\r\nMIME-Version: 1.0\r\n"
         "Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
         text;
}

// The refusal is in the body, under HTTP 200, and names the mail by the id it has on the server.
// The tests use status 5 for a plain refusal and 1 for a mail that the server does not find where
// the client says it is. No new id is given, as nothing was moved.
test::HttpAnswer RefuseMove(const std::string& id, int status) {
  as::WbxmlWriter body;
  body.Add("Move:MoveItems", [&] {
    body.Add("Move:Response", [&] {
      body.Add("Move:SrcMsgId", id);
      body.Add("Move:Status", status);
    });
  });
  return {200, body.Take()};
}

// Holds one server, one profile folder and at most one client in this process. A test that resets
// `client_` and emplaces it again with the same path plays a restart: what was only in memory is
// lost, what was stored is there, and `account_` still names the account.
class StrictExchangeTest : public testing::Test {
 protected:
  // Writes the server settings by hand, with the version and the commands that StrictExchange
  // offers. The port is taken from `server_` now, so a test that needs another server, as for
  // "https", has to replace it before this call. Folders that are on the server by then are known
  // afterwards; those added later need another SyncFolders.
  void AddAccount(const std::string& scheme = "http") {
    client_.emplace(profile_.path());
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kActiveSync;
    account.meta.email = account.config.Email = account.meta.name = kAnna;
    const auto server = std::make_shared<entity::ActiveSyncServerConfig>();
    server->url = scheme + "://127.0.0.1:" + std::to_string(server_->port()) + "/as";
    server->user = kAnna;
    server->pass = "secret";
    server->device_id = "D1";
    server->supported_version = as::kVersion14_1;
    server->supported_command = static_cast<int32_t>(as::ParseCommandList(test::StrictExchange::kCommands));
    account.config.ActiveSyncServerConfig = server;
    account_ = client_->AddAccount(std::move(account));
    SyncFolders();
  }
  // Asks the server that is in `server_` at the end. Servers that a test makes beside it are not
  // asked.
  void TearDown() override { EXPECT_FALSE(server_->has_overlapped()) << "two commands at once"; }
  // Waits for the folder list and takes an error for a failed test. Tests that expect an error
  // call the free function themselves, which needs the `qx::` here because this method hides it.
  void SyncFolders() {
    const auto synced = client_->Expect<SyncFoldersCallback>();
    qx::SyncFolders(account_, 2, synced);
    EXPECT_FALSE(std::get<2>(synced.Wait())) << shared::ToText(std::get<2>(synced.Wait()));
  }
  // Looks in the cache, so it knows what the last folder listing has brought. Where no folder has
  // that name the result is an empty mailbox, and tests read an empty Id as "not there".
  entity::Mailbox Folder(const std::string& name) {
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_)) {
      if (mailbox.DisplayName == name) return mailbox;
    }
    return {};
  }
  // Lists one mailbox and hands the error back, null when it went well, for tests in which the
  // listing is meant to fail. The mailbox has to be in the cache already, since it is looked up
  // there by its id.
  shared::ErrorPtr TryToList(const std::string& mailbox) {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, mailbox), {}, kAllMails, 2, listed);
    return std::get<0>(listed.Wait());
  }
  // Returns what is stored after the listing and not what the listing reported, so mails that
  // should have gone and are still here show up as well.
  std::vector<std::string> List(const std::string& mailbox) {
    const shared::ErrorPtr error = TryToList(mailbox);
    EXPECT_FALSE(error) << shared::ToText(error);
    return Read(mailbox);
  }
  // Uses the signs of StrictExchange::Subjects, "!" before "*", so both sides can be compared as
  // text: an unread mail with a star is "mail!*", a read one without is "mail". It asks the server
  // for nothing.
  std::vector<std::string> Read(const std::string& mailbox) {
    std::vector<std::string> subjects;
    for (const auto& mail : client_->ReadStoredMails(account_, mailbox)) {
      subjects.push_back(mail->Subject + (mail->Unread ? "!" : "") + (mail->Starred ? "*" : ""));
    }
    return subjects;
  }
  // Lists the mailbox with each call, which moves things on when it stands in a RunUntil. The
  // order does not count but the number does: a mail that is here twice and there once is a
  // difference. A listing that fails also fails the test, through List.
  bool AreAlike(const std::string& mailbox) {
    return testing::Matches(testing::UnorderedElementsAreArray(server_->Subjects(mailbox)))(List(mailbox));
  }
  // Gives the stored mails with exactly this subject: none, one, or several where there are
  // copies. Take the element only after its presence is sure, as `[0]` does not check. The metas
  // are those of this moment; after a move or a new listing call it again.
  entity::MailMetas Find(const std::string& mailbox, const std::string& subject) {
    entity::MailMetas found = client_->ReadStoredMails(account_, mailbox);
    std::erase_if(found, [&](const auto& mail) { return mail->Subject != subject; });
    return found;
  }
  // A listing that runs already may have asked before.
  void Receive(const std::string& mailbox, const std::string& subject) {
    // Goes on listing until the mail is here. The subject must be new to the mailbox, or the first
    // look would be content with an older mail of that name.
    server_->Deliver(mailbox, MakeMessage(subject));
    EXPECT_TRUE(test::RunUntil([&] {
      List(mailbox);
      return !Find(mailbox, subject).empty();
    }));
  }
  // Until the server has been asked, and the pass has what came of it: who starts one before would only join it.
  void Change(const char* command, const std::function<void()>& change) {
    // The count is taken and the callback is set before `change` runs, so a pass that is over very
    // quickly is not missed. Both conditions are needed: the request alone does not mean that its
    // result is in the queue yet. The flag is shared with the callback, which the queue holds
    // until it is cleared at the end.
    const size_t asked = server_->Requests(command).size();
    const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
    const auto has_ended = std::make_shared<bool>(false);
    queue->SetRemovedCallback([has_ended](bool, const auto&) { *has_ended = true; });
    change();
    EXPECT_TRUE(test::Becomes([&] { return server_->Requests(command).size(); }, testing::Gt(asked)));
    EXPECT_TRUE(test::RunUntil([&] { return *has_ended; }));
    queue->ClearRemovedCallback();
  }
  // Moves from "in" and returns when the server was asked and the queue has dealt with the entry.
  // That says nothing of success: after a laid 503 or a reset the move may still be waiting, and
  // SyncUp takes it up again.
  void Move(const std::string& subject, const std::string& target) {
    Change("MoveItems", [&] { MarkMoved(Find("in", subject), target); });
  }
  // Starts an uplink loop and waits for its end. An end is no promise that the server has taken
  // everything, which is why tests look at the server afterwards or repeat the call in a RunUntil.
  void SyncUp() {
    bool done = false;
    StartSyncUplinkLoop(account_, 2, [&] { done = true; });
    EXPECT_TRUE(test::RunUntil([&] { return done; }));
  }
  // Builds a new mail to one recipient with an HTML body. `meta` can still be changed by the test
  // before Send, which is how recipients are added or the mail is made a new one.
  std::shared_ptr<entity::Mail> Write(const std::string& subject) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account_;
    mail->meta->account_kind = entity::kActiveSync;
    mail->meta->Subject = subject;
    mail->meta->Froms = {"Anna", kAnna};
    mail->meta->Tos = entity::ParseMailAddressList("bert@example.org");
    mail->contents = {entity::CreateMailContentForAccountType(entity::kActiveSync)};
    mail->contents[0]->ContentType = 1;
    mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hi</p>");
    return mail;
  }
  // Stores the mail in the outbox first and sends what came back from there. The result is the
  // error of the first report, null when the mail counts as sent. The long wait leaves room for
  // the client to look for the mail on the server when an answer was lost.
  shared::ErrorPtr Send(const entity::MailPtr& mail) {
    const auto outgoing = client_->Expect<WriteMailCallback>();
    SaveMailToOutbox(mail, {}, outgoing);
    const auto reported = client_->Expect<SendReportCallback>();
    SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
    return std::get<0>(reported.Wait(30'000)).at(0).error;
  }
  // The next listing of "in" tells that these were read, and nothing else.
  void TellRead(const std::vector<std::string>& ids) {
    // Goes out in place of the server's own answer and carries no new key. The server does not do
    // anything for it: its mails stay unread there, and changes that it has still to tell come
    // with a later listing.
    as::WbxmlWriter body;
    body.Add("AirSync:Sync", [&] {
      body.Add("AirSync:Collections", [&] {
        body.Add("AirSync:Collection", [&] {
          body.Add("AirSync:CollectionId", "in");
          body.Add("AirSync:Status", 1);
          body.Add("AirSync:Commands", [&] {
            for (const std::string& id : ids) {
              body.Add("AirSync:Change", [&] {
                body.Add("AirSync:ServerId", id);
                body.Add("AirSync:ApplicationData", [&] { body.Add("Email:Read", 1); });
              });
            }
          });
        });
      });
    });
    server_->AnswerNext("Sync", {200, body.Take()});
  }
  // Asks the cache with each call, so a url or policy key that the client has just taken over is
  // seen. Copy a value that is to be compared later.
  as::ServerPtr settings() { return cache::GetAccountConfig(account_)->ActiveSyncServerConfig; }

  // The order of the members matters, as they are destroyed from the last to the first: the client
  // ends before its folder is deleted, and the folder goes before the server, which can so answer
  // until the client is gone.
  std::optional<test::StrictExchange> server_{std::in_place};
  const test::TemporaryFolder profile_;
  std::optional<test::Client> client_;
  int64_t account_ = 0;
};

// Kills a client between the arrival of a page and its storing. The server has then moved to a new
// key that the client never stored, and it has to answer the older one with the same mails again.
TEST_F(StrictExchangeTest, APageThatWasNotStoredComesAgain) {
  for (const char* const subject : {"a", "b", "c", "d", "e"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  // The child process opens the same profile, so this client has to let go of it first.
  client_.reset();
  test::ClientProcess process(profile_.path(), [this](test::Client& client) {
    shared::PostTask(shared::QX_SEARCH, [] { pause(); });  // where answers are read before they are stored
    ListNewMails(cache::GetMailboxById(account_, "in"), {}, kAllMails, 2, {});
    client.TellStep();
    test::RunUntil([] { return false; }, 60'000);
  });
  EXPECT_TRUE(process.WaitForSteps(1));
  // No client runs in this process now, so it polls by itself, up to 1000 times 10 ms, which makes
  // 10 seconds. The pause after that gives the answer time to reach the child.
  for (int i = 0; i < 1000 && server_->Requests("Sync").size() < 2; ++i) usleep(10'000);
  usleep(300'000);
  process.Kill();
  // The first request gets the key and the second the first page, which holds three of the five
  // mails. A third one would show that the client had gone on behind the page, and the kill would
  // come too late for this test.
  EXPECT_EQ(server_->Requests("Sync").size(), 2u);
  client_.emplace(profile_.path());
  EXPECT_THAT(Read("in"), IsEmpty());
  EXPECT_THAT(List("in"), UnorderedElementsAre("a!", "b!", "c!", "d!", "e!"));
}

// A policy can be announced by a status in the body or by an HTTP code. In both cases a single
// listing has to accept it, repeat its request and bring the mail. The subject doubles as the
// policy key, so the last check of the loop shows that the new key was stored.
TEST_F(StrictExchangeTest, AcceptsANewPolicyAndFollowsAMovedServer) {
  AddAccount();
  for (const bool told_by_status : {false, true}) {
    const std::string subject = told_by_status ? "status" : "code";
    server_->SetPolicy(subject, told_by_status);
    server_->Deliver("in", MakeMessage(subject));
    EXPECT_THAT(List("in"), testing::Contains(subject + "!"));
    EXPECT_EQ(settings()->policy_key, subject);
  }
  server_->SetPolicy("later", false);  // is no reason to call a password wrong
  const auto checked = client_->Expect<DoneCallback>();
  MailServer::Of(entity::kActiveSync)->CheckLogin(*cache::GetAccountConfig(account_), 2, checked);
  EXPECT_FALSE(std::get<0>(checked.Wait())) << shared::ToText(std::get<0>(checked.Wait()));

  test::StrictExchange other;
  other.Deliver("in", MakeMessage("there"));
  other.SetPolicy("status", false);
  const std::string url = "http://127.0.0.1:" + std::to_string(other.port()) + "/as";
  // The answer names another server, which has its own policy and keys. The same listing has to go
  // there, accept that policy and start with an empty key; that "there!" stands alone shows that
  // the mails of the former server are gone from the folder.
  server_->AnswerNext("Sync", {451, "", {"X-MS-Location: " + url}});
  EXPECT_THAT(List("in"), ElementsAre("there!"));  // which knows nothing of this client
  EXPECT_EQ(settings()->url, url);
  // After a restart the cache is filled from the profile, so this shows that url and policy key
  // were written and not just held in memory.
  client_.reset();
  client_.emplace(profile_.path());
  EXPECT_EQ(settings()->url, url);
  EXPECT_EQ(settings()->policy_key, "status");
}

TEST_F(StrictExchangeTest, NeverFollowsAServerToAnOpenLine) {
  // The extra certificate authority is a setting of the whole process. It is taken back at the
  // end, so that the tests that follow do not run with it.
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  server_.emplace(test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  AddAccount("https");
  test::StrictExchange open;
  const std::string url = settings()->url;
  server_->AnswerNext("Sync", {451, "", {"X-MS-Location: http://127.0.0.1:" + std::to_string(open.port()) + "/as"}});
  // The listing must fail rather than go to a server without TLS: the url stays, and the open
  // server has not been asked for any mails.
  EXPECT_TRUE(TryToList("in"));
  EXPECT_EQ(settings()->url, url);
  EXPECT_THAT(open.Requests("Sync"), IsEmpty());
  platform::SetExtraCaFile("");
}

// "localhost" is the host of somebody else.
TEST_F(StrictExchangeTest, AnotherHostGetsTheAccountWhenTheUserAgrees) {
  platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
  server_.emplace(test::CertificateAuthority::Get().Issue("IP:127.0.0.1"));
  AddAccount("https");
  const std::string url = settings()->url;
  test::StrictExchange other(test::CertificateAuthority::Get().Issue("DNS:localhost"));
  other.Deliver("in", MakeMessage("there"));
  const std::string other_url = "https://localhost:" + std::to_string(other.port()) + "/as";
  test::AskedUser user;
  const auto move = [&] {
    server_->AnswerNext("Sync", {451, "", {"X-MS-Location: " + other_url}});
    return TryToList("in");
  };
  // Both listings fail, as nobody has answered yet, but the user is asked once. The second attempt
  // must not bring a second question.
  EXPECT_TRUE(move() && move());
  EXPECT_THAT(user.questions(), ElementsAre(std::string(kAnna) + " localhost"));
  user.Answer(false);
  // The refusal has to outlive a restart: the next redirect fails as before, the count of
  // questions stays at one, and the other server has seen no listing.
  client_.reset();
  client_.emplace(profile_.path());
  EXPECT_TRUE(move());
  EXPECT_EQ(user.questions().size(), 1u);
  EXPECT_EQ(settings()->url, url);
  EXPECT_THAT(other.Requests("Sync"), IsEmpty());

  // With the answer turned to yes, the same redirect is followed without a new question and the
  // account keeps the new url.
  SetLoginHostAnswer(kAnna, "localhost", true);
  EXPECT_FALSE(move());
  EXPECT_EQ(settings()->url, other_url);
  EXPECT_THAT(Read("in"), ElementsAre("there!"));
  platform::SetExtraCaFile("");
}

// It might lock the account.
TEST_F(StrictExchangeTest, AServerThatHasRefusedThePasswordIsAskedAgainWhenTheUserWantsIt) {
  // After one 401 the client has to stay away from the server. The fake marks the account as
  // refused in the cache, as its login service would, and the test then counts requests to see
  // that nothing is sent.
  AddAccount();
  test::FakeServices::Install().logins->login_refused = [](const entity::AccountMeta& account) {
    cache::UpdateAccountAuthentication(account.id, false);
  };
  server_->AnswerNext("Sync", {.code = 401});
  EXPECT_NE(TryToList("in"), nullptr);
  const size_t asked = server_->Requests("Sync").size();
  // These three listings fail with the meaning of a refused login, yet the number of requests
  // stays the same, so the error is made here and does not come from the server.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(mail::MeaningOf(TryToList("in")), mail::Meaning::kLoginRefused);
  EXPECT_EQ(server_->Requests("Sync").size(), asked);
  // Opens the way for one more attempt. It meets a demand for a policy instead of a plain success,
  // which still proves the password good, so the account has to count as authenticated again.
  LetLoginBeTried(account_);
  server_->AnswerNext("Sync", {.code = 449});  // the login is good, but there is a new policy to accept
  EXPECT_EQ(TryToList("in"), nullptr);
  EXPECT_TRUE(cache::GetAccountConfig(account_)->Authentication);
  EXPECT_EQ(TryToList("in"), nullptr);
}

// Five ways in which a move can go wrong, one after the other in the same account. The local id
// shows whether the client recognised a mail: if it had stored the mail anew, the id would differ.
TEST_F(StrictExchangeTest, MovesAreRefusedRepeatedOrFound) {
  const std::string work = server_->AddFolder("Work"), archive = server_->AddFolder("Archive");
  for (const char* const subject : {"refused", "lost", "silent", "moved", "further", "unseen"}) {
    server_->Deliver("in", MakeMessage(subject));
  }
  AddAccount();
  List("in");
  const std::string refused_id = Find("in", "refused")[0]->RemoteId;
  server_->AnswerNext("MoveItems", RefuseMove(refused_id, 5));
  Move("refused", work);
  // The refusal puts the mail back where it was. That happens after the queue has let go of the
  // entry, hence the wait, and the mail has to keep the server id that it had before.
  ASSERT_TRUE(test::Becomes([&] { return Find("in", "refused").size(); }, 1));
  EXPECT_EQ(Find("in", "refused")[0]->RemoteId, refused_id);

  // The server has done it, and the answer is lost.
  const test::HttpAnswer reset{.talk = [](test::Peer& peer) { peer.Reset(); }};
  server_->AnswerNext("MoveItems", reset, true);
  const int64_t silent = Find("in", "silent")[0]->LocalId;
  Move("silent", work);
  SyncUp();
  // The moved mail has a new id on the server that the client was never told. It has to find it in
  // the target folder and give that id to its own mail, so there is one mail with the old local id
  // and a valid server id.
  ASSERT_EQ(Find(work, "silent").size(), 1u);
  EXPECT_EQ(Find(work, "silent")[0]->LocalId, silent);
  EXPECT_TRUE(storage::IsValidRemoteId(Find(work, "silent")[0]->RemoteId));

  // The server does not find it where it was, and then has no time to tell what is in the other folder.
  server_->AnswerNext("MoveItems", reset, true);
  const int64_t lost = Find("in", "lost")[0]->LocalId;
  Move("lost", work);
  // These two answers are for the search that follows the lost move: the first tells of no change,
  // the second fails. While the search is open the mail has to stay in the target folder. Later
  // listings complete it.
  server_->AnswerNext("Sync", {200, ""});
  server_->AnswerNext("Sync", {503});
  SyncUp();
  EXPECT_EQ(Find(work, "lost").size(), 1u);
  List("in");
  List(work);
  SyncUp();
  ASSERT_EQ(Find(work, "lost").size(), 1u);
  EXPECT_EQ(Find(work, "lost")[0]->LocalId, lost);
  EXPECT_THAT(server_->Subjects(work), UnorderedElementsAre("silent!", "lost!"));

  // The server does not find it for a moment, as while somebody renames the folder.
  server_->AnswerNext("MoveItems", RefuseMove(Find("in", "unseen")[0]->RemoteId, 1));
  Move("unseen", work);
  EXPECT_EQ(Find(work, "unseen").size(), 1u);
  EXPECT_THAT(server_->Subjects(work), testing::Contains("unseen!"));

  // The user moves it on before it is found.
  server_->AnswerNext("MoveItems", reset, true);
  const int64_t further = Find("in", "further")[0]->LocalId;
  Move("further", work);
  MarkMoved(Find(work, "further"), archive);
  // The first move was done without the client's knowledge, so the second one has to start from a
  // mail whose new id is still to be found. Several passes may be needed, one to find it and one
  // to move it on.
  EXPECT_TRUE(test::RunUntil([&] {
    SyncUp();
    return server_->Subjects(archive).size() == 1;
  }));
  ASSERT_EQ(Find(archive, "further").size(), 1u);
  EXPECT_EQ(Find(archive, "further")[0]->LocalId, further);
}

TEST_F(StrictExchangeTest, AMovedMailStaysUntilTheServerHasToldThatItIsGone) {
  const std::string work = server_->AddFolder("Work"), archive = server_->AddFolder("Archive");
  for (const char* const subject : {"hidden", "other id"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  // Two refusals, so that the repetition within the pass fails as well; the test before this one
  // has a single refusal, which the repetition overcomes. The mail must still stay in its new
  // folder here and go with the next pass.
  for (int i = 0; i < 2; ++i) server_->AnswerNext("MoveItems", RefuseMove(Find("in", "hidden")[0]->RemoteId, 1));
  Move("hidden", work);
  EXPECT_EQ(Find(work, "hidden").size(), 1u);
  SyncUp();
  EXPECT_THAT(server_->Subjects(work), ElementsAre("hidden!"));
  EXPECT_THAT(List(work), ElementsAre("hidden!"));

  // It has gone without a word, or has another id.
  const int64_t other_id = Find("in", "other id")[0]->LocalId;
  // Gives the mail an id that the server does not know, as if it had been numbered anew. The move
  // by that id must fail, and the client has to find the mail in its old folder under its real id
  // before it can move it.
  client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetRemoteId(other_id, "m999"); });
  Move("other id", work);
  EXPECT_EQ(Find(work, "other id").size(), 1u);
  for (int i = 0; i < 2; ++i) SyncUp();
  EXPECT_THAT(server_->Subjects(work), UnorderedElementsAre("hidden!", "other id!"));
  EXPECT_THAT(List(work), UnorderedElementsAre("hidden!", "other id!"));

  // Another device takes the mail elsewhere while the move is waiting. Without the start over the
  // listing is told of the deletion; with it the folder is listed from the first key, and the
  // absence of the mail has to say the same. In both cases the mail leaves "work" only after the
  // pass.
  for (const bool starts_over : {false, true}) {
    SCOPED_TRACE(starts_over);
    const std::string taken = "taken" + std::to_string(starts_over);
    Receive("in", taken);
    server_->AnswerNext("MoveItems", {503});
    Move(taken, work);
    server_->Remove("in", taken);  // another device moves it
    server_->Deliver(archive, MakeMessage(taken));
    if (starts_over) server_->ForgetClients();
    List("in");
    EXPECT_EQ(Find(work, taken).size(), 1u);
    SyncUp();
    EXPECT_THAT(List(work), UnorderedElementsAre("hidden!", "other id!"));
    EXPECT_THAT(List(archive), testing::Contains(taken + "!"));
  }
}

// The user takes the mail from "in" by "work" and "archive" to "third" while none of it reaches
// the server. Meanwhile another device puts it into "archive", a stop on his way. The mail that
// appears there has to be taken for his and moved on to the last folder.
TEST_F(StrictExchangeTest, AMailThatAnotherDevicePutsWhereTheUserHasMovedItFromGoesOnWithHim) {
  const std::string work = server_->AddFolder("Work"), archive = server_->AddFolder("Archive"),
                    third = server_->AddFolder("Third");
  server_->Deliver("in", MakeMessage("mail"));
  AddAccount();
  List("in");
  server_->AnswerNext("MoveItems", {503});
  Move("mail", work);
  MarkMoved(Find(work, "mail"), archive);
  ASSERT_TRUE(test::Becomes([&] { return Find(archive, "mail").size(); }, 1));
  MarkMoved(Find(archive, "mail"), third);
  ASSERT_TRUE(test::Becomes([&] { return Find(third, "mail").size(); }, 1));
  server_->Remove("in", "mail");
  server_->Deliver(archive, MakeMessage("mail"));
  // "archive" is listed first, so the mail turns up in its new place before the client hears that
  // it has left the old one. It must not become a second mail in between.
  List(archive);
  List("in");
  EXPECT_TRUE(test::RunUntil([&] {
    SyncUp();
    return !server_->Subjects(third).empty();
  }));
  EXPECT_THAT(List(third), ElementsAre("mail!"));
  EXPECT_THAT(List(archive), IsEmpty());
}

// Here the user's way leads back through "in" before it ends in "third", and the other device puts
// the mail into "in" again, where it gets a new id. The old id is deleted and the new one looks
// like a new mail, yet the move has to be done with it.
TEST_F(StrictExchangeTest, AMailThatAnotherDeviceTakesOutAndPutsBackGoesWhereTheUserWantsIt) {
  const std::string work = server_->AddFolder("Work"), third = server_->AddFolder("Third");
  server_->Deliver("in", MakeMessage("mail"));
  AddAccount();
  List("in");
  server_->AnswerNext("MoveItems", {503});
  Move("mail", work);
  std::string from = work;
  for (const std::string& to : {std::string("in"), third}) {
    MarkMoved(Find(from, "mail"), to);
    ASSERT_TRUE(test::Becomes([&] { return Find(to, "mail").size(); }, 1));
    from = to;
  }
  server_->Remove("in", "mail");
  server_->Deliver("in", MakeMessage("mail"));
  List("in");
  EXPECT_TRUE(test::RunUntil([&] {
    SyncUp();
    return !server_->Subjects(third).empty();
  }));
  EXPECT_THAT(List(third), ElementsAre("mail!"));
  EXPECT_THAT(List("in"), IsEmpty());
}

TEST_F(StrictExchangeTest, AMoveThatIsTakenBackLeavesNoMailThatAnotherDeviceHasMovedAway) {
  const std::string work = server_->AddFolder("Work");
  for (const char* const subject : {"mail", "other"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  // Drops the server ids of the folder, so that it is listed from the beginning. The removal of
  // the mail can then be seen from its absence alone, and the client has to draw that conclusion
  // for a mail that has just come back from a move.
  client_->OnDb([&] { return storage::ForgetRemoteIds(storage::GetAccountStorage(account_), "in", 0); });
  const std::unique_ptr<RevocableMove> move = RevocableMove::Begin(Find("in", "mail"), work);
  ASSERT_TRUE(test::Becomes([&] { return Find(work, "mail").size(); }, 1));
  server_->Remove("in", "mail");
  move->TakeBack();
  ASSERT_TRUE(test::Becomes([&] { return Find("in", "mail").size(); }, 1));
  EXPECT_THAT(List("in"), ElementsAre("other!"));
}

TEST_F(StrictExchangeTest, AMailThatAnotherDeviceReadsWhileItsMoveCanBeTakenBackIsRead) {
  server_->Deliver("in", MakeMessage("mail"));
  AddAccount();
  List("in");
  const entity::MailMetas mails = Find("in", "mail");
  const std::unique_ptr<RevocableMove> move = RevocableMove::Begin(mails, "bin");
  ASSERT_TRUE(test::Becomes([&] { return Find("bin", "mail").size(); }, 1));
  // The mail lies in "bin" here and in "in" on the server, so the news about it comes with the
  // listing of the old folder. It has to reach the mail in its new place, and still be there when
  // the move is taken back: "mail" without the "!".
  TellRead({mails.at(0)->RemoteId});
  List("in");
  move->TakeBack();
  EXPECT_TRUE(test::Becomes([&] { return Read("in"); }, ElementsAre("mail")));
}

TEST_F(StrictExchangeTest, AMarkReachesTheMailThatAnotherDeviceHasPutWhereTheUserWantsIt) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  Receive("in", "mail");
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  // As long as this is held, the changes of the mail stay in the queue. The mark and the move are
  // thus both waiting while the other device moves the mail. After the release they have to find
  // the copy in "work", which has another id.
  std::shared_ptr<const void> hold = queue->Hold({Find("in", "mail").at(0)->LocalId});
  SyncMail::MarkFlagged(Find("in", "mail"));
  MarkMoved(Find("in", "mail"), work);
  ASSERT_TRUE(test::Becomes([&] { return Find(work, "mail").size(); }, 1));
  server_->Remove("in", "mail");
  server_->Deliver(work, MakeMessage("mail"));
  List(work);
  hold.reset();
  EXPECT_TRUE(test::Becomes([&] { return server_->Subjects(work); }, ElementsAre("mail!*")));
  EXPECT_THAT(List(work), ElementsAre("mail!*"));
}

TEST_F(StrictExchangeTest, AMarkReachesTheMailThatIsFoundWhereTheUserWantsItWhileTheServerIsAsked) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  Receive("in", "mail");
  std::promise<void> found;
  // Two answers are laid: one for the listing that goes before a mark, and one for the mark
  // itself, which is held back until the promise is kept. Between them the mail moves away.
  server_->AnswerNext("Sync", {500});  // the folder is listed before the mark
  server_->AnswerNext("Sync", {.talk = [&](test::Peer& client) {
                        found.get_future().wait();
                        client.Write("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");  // it has found nothing to mark
                      }});
  const size_t asked = server_->Requests("Sync").size();
  SyncMail::MarkFlagged(Find("in", "mail"));
  // Waits until the request with the mark is at the server. From here on the client cannot take
  // back what it has sent, and everything that follows happens while that request is open.
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("Sync").size(); }, asked + 2));
  MarkMoved(Find("in", "mail"), work);
  ASSERT_TRUE(test::Becomes([&] { return Find(work, "mail").size(); }, 1));
  server_->Remove("in", "mail");
  server_->Deliver(work, MakeMessage("mail"));
  List(work);
  // The held answer is an empty one, which could pass for success although nothing was marked. The
  // client has to see that the mail has gone to "work" and send the mark there.
  found.set_value();
  EXPECT_TRUE(test::Becomes([&] { return server_->Subjects(work); }, ElementsAre("mail!*")));
  EXPECT_THAT(List(work), ElementsAre("mail!*"));
}

// Some servers never tell of what another device has done to a mail once it was marked from here.
TEST_F(StrictExchangeTest, AListingThatWaitsForItsTurnGoesBeforeAMark) {
  const std::string work = server_->AddFolder("Work");
  server_->Deliver(work, MakeMessage("mail"));
  AddAccount();
  List("in");
  List(work);
  // The listing of "in" is held at the server, so the listing of "work" is still waiting for its
  // turn when the mark is made.
  std::promise<void> done;
  const size_t asked = server_->Requests("Sync").size();
  server_->AnswerNext("Sync", {.talk = [&](test::Peer&) { done.get_future().wait(); }});
  for (const std::string& folder : {std::string("in"), work}) {
    ListNewMails(cache::GetMailboxById(account_, folder), {}, kAllMails, 2, {});
  }
  SyncMail::MarkFlagged(Find(work, "mail"));
  EXPECT_TRUE(test::Becomes([&] { return server_->Subjects(work); }, ElementsAre("mail!*")));
  // `asked` is the number of requests before, so at that index lies the held listing of "in", and
  // the next one is the first for "work". Without Commands it is a plain listing. The path down
  // leads from the request to Collections and to the one Collection.
  as::Element listing = server_->Requests("Sync").at(asked + 1);
  EXPECT_FALSE(listing.children.at(0).children.at(0).Find("AirSync:Commands"));
  done.set_value();
}

// The user moves a mail to "work", the other device does so too and then changes its mind in three
// ways. "moved back" is gone from "work" and again in "in", "copied back" is in both, and
// "deleted" is in neither.
TEST_F(StrictExchangeTest, WhatAnotherDeviceDoesToAMailThatTheUserMovesIsHereAsOnTheServer) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  for (const std::string subject : {"moved back", "copied back", "deleted"}) {
    SCOPED_TRACE(subject);
    Receive("in", subject);
    const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
    std::shared_ptr<const void> hold = queue->Hold({Find("in", subject).at(0)->LocalId});
    MarkMoved(Find("in", subject), work);
    ASSERT_TRUE(test::Becomes([&] { return Find(work, subject).size(); }, 1));
    server_->Remove("in", subject);
    server_->Deliver(work, MakeMessage(subject));
    List(work);
    SyncMail::MarkFlagged(Find(work, subject));
    if (subject != "copied back") server_->Remove(work, subject);
    if (subject != "deleted") server_->Deliver("in", MakeMessage(subject));
    List(work);
    EXPECT_EQ(Find(work, subject).size(), 1u) << "the user's own move is still to come";
    // For the two cases with a mail in "in" the folders start over as well, so the client gets no
    // word of deletions and has to compare.
    if (subject != "deleted") server_->ForgetClients();
    Change("MoveItems", [&] { hold.reset(); });
    // The user's move comes last and wins: what lay in "in" has to leave it. "work" is compared
    // with the server and not with fixed names, because the result differs between the three
    // cases.
    EXPECT_TRUE(test::RunUntil([&] {
      SyncUp();
      return AreAlike(work) && server_->Subjects("in").empty();
    }));
  }
}

TEST_F(StrictExchangeTest, AMailThatTheUserMovesToAndFroBesideItsCopyIsThereTwice) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  Receive("in", "same");
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  std::shared_ptr<const void> hold = queue->Hold({Find("in", "same").at(0)->LocalId});
  // The mail goes to "work", back, and to "work" again, all while it is held. The server has seen
  // nothing of that and still has it in "in".
  std::string from = "in";
  for (const std::string& to : {work, std::string("in"), work}) {
    MarkMoved(Find(from, "same"), to);
    ASSERT_TRUE(test::Becomes([&] { return Find(to, "same").size(); }, 1));
    from = to;
  }
  // With this the server has "same" twice in "in", the user's mail and a copy. The listing from
  // the first key has to count one of them as the mail that is on its way to "work", and show the
  // other.
  for (const char* const subject : {"a", "b", "c", "same"}) server_->Deliver("in", MakeMessage(subject));  // two pages
  server_->ForgetClients();
  EXPECT_THAT(List("in"), UnorderedElementsAre("a!", "b!", "c!", "same!"));
  hold.reset();
  EXPECT_TRUE(test::RunUntil([&] {
    SyncUp();
    return AreAlike(work) && AreAlike("in") && server_->Subjects(work).size() == 1;
  }));
}

// The request and its repetition are both answered by a reset, after the server has moved on. It
// has told of "new", and the client has not heard it.
TEST_F(StrictExchangeTest, WhatALostAnswerHasToldComesAgain) {
  server_->Deliver("in", MakeMessage("old"));
  AddAccount();
  List("in");
  const test::HttpAnswer reset{.talk = [](test::Peer& peer) { peer.Reset(); }};
  server_->Deliver("in", MakeMessage("new"));
  for (int i = 0; i < 2; ++i) server_->AnswerNext("Sync", reset, true);
  EXPECT_TRUE(TryToList("in"));
  // A command with the older key gets a key from the server that lies behind the changes it thinks
  // are told. A mark sent with it would skip "new" for good, so the client has to have the listing
  // repeated first.
  Change("Sync", [&] { SyncMail::MarkFlagged(Find("in", "old")); });
  EXPECT_THAT(List("in"), UnorderedElementsAre("old!*", "new!"));
}

TEST_F(StrictExchangeTest, AMoveGoesOnWhenTheClientHasEndedWhileItsFolderStartedOver) {
  const std::string work = server_->AddFolder("Work");
  server_->Deliver("in", MakeMessage("mail"));
  AddAccount();
  List("in");
  const entity::MailMetas mails = Find("in", "mail");
  // Makes the state that is left when the client ends while the folder starts over: the mails are
  // here without server ids. The metas were read before, so the move is made with a mail whose id
  // is no longer valid.
  client_->OnDb([&] { return storage::ForgetRemoteIds(storage::GetAccountStorage(account_), "in", 0); });
  MarkMoved(mails, work);
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  // Waits until the queue knows of a mail in "in" whose id is missing. The listing that follows
  // can then give it one, and the move goes on.
  EXPECT_TRUE(test::RunUntil([&] { return !queue->FindLost("in").empty(); }));
  List("in");
  SyncUp();
  EXPECT_THAT(server_->Subjects(work), ElementsAre("mail!"));
  EXPECT_THAT(List(work), ElementsAre("mail!"));
}

TEST_F(StrictExchangeTest, AServerWithoutTimeIsAskedAgain) {
  const std::string work = server_->AddFolder("Work");
  server_->Deliver("in", MakeMessage("one"));
  AddAccount();
  List("in");
  // Change returns when the pass is over, and the server does not have the mark yet. It must have
  // stayed in the queue, since the next pass delivers it without the user doing anything.
  server_->AnswerNext("Sync", {503, "", {"Retry-After: 30"}});
  Change("Sync", [&] { SyncMail::MarkFlagged(Find("in", "one")); });
  EXPECT_THAT(server_->Subjects("in"), ElementsAre("one!"));
  SyncUp();
  EXPECT_THAT(server_->Subjects("in"), ElementsAre("one!*"));

  server_->Deliver("in", MakeMessage("two"));
  List("in");
  as::WbxmlWriter later;
  // The status stands for the whole command and there is no Response for single mails. The client
  // must keep both moves and not try them one by one, which would ask a busy server twice more.
  later.Add("Move:MoveItems", [&] { later.Add("Move:Status", 111); });
  server_->AnswerNext("MoveItems", {200, later.Take()});
  Change("MoveItems", [&] { MarkMoved(client_->ReadStoredMails(account_, "in"), work); });
  EXPECT_EQ(server_->Requests("MoveItems").size(), 1u) << "not for each mail at once";
  SyncUp();
  EXPECT_THAT(server_->Subjects(work), UnorderedElementsAre("one!*", "two!"));

  server_->Deliver("in", MakeMessage("three"));
  List("in");
  as::WbxmlWriter locked;
  // The same for a mark: here the status lies directly under Sync, above the level of the single
  // folders, and the mark has to wait for the next pass.
  locked.Add("AirSync:Sync", [&] { locked.Add("AirSync:Status", 133); });
  server_->AnswerNext("Sync", {200, locked.Take()});
  Change("Sync", [&] { SyncMail::MarkFlagged(Find("in", "three")); });
  SyncUp();
  EXPECT_THAT(server_->Subjects("in"), ElementsAre("three!*"));
}

// The server knows no key any more, so the folder is listed from the beginning and mails that are
// missing from the list have to go. The second round ends with an empty list, which has to count
// as an answer too and not as a failure.
TEST_F(StrictExchangeTest, StartsOverWithAFolderThatIsEmptyByNow) {
  for (const char* const subject : {"a", "b"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  EXPECT_EQ(List("in").size(), 2u);
  server_->ForgetClients();
  server_->Remove("in", "a");
  EXPECT_THAT(List("in"), ElementsAre("b!"));
  server_->ForgetClients();
  server_->Remove("in", "b");
  EXPECT_THAT(List("in"), IsEmpty());
}

// They do not find the folder then, and some say nothing of it.
TEST_F(StrictExchangeTest, AFolderThatIsListedAnewKeepsItsMailsWhileTheServerCannotReadThem) {
  constexpr int kFirstPage = 2;  // its key and three mails
  for (const char* const subject : {"a", "b", "c", "d", "e"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  const auto read = [&] {
    std::set<int64_t> ids;
    for (const auto& mail : client_->ReadStoredMails(account_, "in")) ids.insert(mail->LocalId);
    return ids;
  };
  // Puts the folder back to its beginning and lets the server answer as many requests itself as
  // the first page needs. The laid answers are used after that, so the trouble comes in the middle
  // of the listing.
  const auto begin_anew = [&] {
    client_->OnDb([&] { return storage::ForgetRemoteIds(storage::GetAccountStorage(account_), "in", 0); });
    server_->DoNext("Sync", kFirstPage);
  };
  const std::set<int64_t> before = read();
  begin_anew();
  server_->AnswerNext("Sync", {});
  // The empty answer leaves open whether the folder is at its end. The question for the folders
  // could settle it but fails as well, so the listing has to report an error and leave the five
  // mails alone.
  server_->AnswerNext("FolderSync", {503});
  EXPECT_TRUE(TryToList("in"));
  EXPECT_EQ(read(), before);
  List("in");
  // The full listing has to recognise its mails: the same local ids, and none stored anew.
  EXPECT_EQ(read(), before);

  begin_anew();  // and now the others are gone
  // Now the client can learn that the folder is there, and the empty answer is repeated. It then
  // has to believe it: three mails from the first page stay, and the two that were not listed go.
  for (int i = 0; i < 2; ++i) server_->AnswerNext("Sync", {});
  EXPECT_EQ(List("in").size(), 3u);
}

TEST_F(StrictExchangeTest, MarksReachAllMailsOfAFolderThatIsListedAnewJustThen) {
  for (const char* const subject : {"a", "b", "c", "d", "e"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  server_->ForgetClients();
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "in"), {}, kAllMails, 2, listed);
  // The marks are set while the listing is still giving the mails their new ids. Those made for
  // mails of the second page have to wait or follow, so that all five get their star.
  SyncMail::MarkFlagged(client_->ReadStoredMails(account_, "in"));
  EXPECT_TRUE(test::Becomes([&] { return server_->Subjects("in"); }, ElementsAre("a!*", "b!*", "c!*", "d!*", "e!*")));
  EXPECT_FALSE(std::get<0>(listed.Wait()));
}

// First, a chain of listings in which each starts the next one must not keep BringIntoStep waiting
// without end. Then the order of AccountTurns is checked on its own.
TEST_F(StrictExchangeTest, NobodyWaitsForAllWhoComeLater) {
  AddAccount();
  const entity::Mailbox inbox = cache::GetMailboxById(account_, "in");
  bool is_in_step = false, is_asking = true;
  const std::function<void()> ask = [&] {
    ListNewMails(inbox, {}, kAllMails, 2, [&](const shared::ErrorPtr&, const entity::MailMetas&, const auto&) {
      is_asking = !is_in_step;
      if (is_asking) ask();
    });
  };
  ask();
  BringIntoStep(inbox, 2, [&](const shared::ErrorPtr&) { is_in_step = true; });
  EXPECT_TRUE(test::RunUntil([&] { return is_in_step; }));
  // Ends the chain even if the wait above has failed. The last callback has to come before the
  // test goes on, because the callbacks use its local variables.
  is_in_step = true;
  EXPECT_TRUE(test::RunUntil([&] { return !is_asking; }));

  std::string order;
  AccountTurns::Turn first;
  const auto wait = [&, account = account_ + 1](const std::string& folder, bool urgent, bool reads = false) {
    const auto ready = [&, folder](AccountTurns::Turn turn) {
      // Whoever gets the turn writes down its name. "a" keeps the turn, so the others line up
      // behind it; each of them gives it back when this function returns, and so the next one
      // comes.
      order += folder;
      if (folder == "a") first = std::move(turn);
    };
    AccountTurns::GetInstance()->Wait(account, {folder}, urgent, ready, reads);
  };
  wait("a", false);
  wait("b", false);
  for (const char* const folder : {"c", "d"}) wait(folder, true);
  for (const char* const folder : {"e", "f"}) wait(folder, true, true);  // he has gone past the first one
  wait("g", true);
  first.reset();
  // After "a" come the urgent ones in the order of their coming, c, d and g, though g came after e
  // and f. Then the urgent ones that read, the last first, f before e. "b", which is not urgent,
  // is at the end.
  EXPECT_TRUE(test::Becomes([&] { return order; }, "acdgfeb"));
}

TEST_F(StrictExchangeTest, TheMailThatTheUserComesBackToIsTheNext) {
  for (const char* const subject : {"a", "b", "c"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  AccountTurns::Turn other;
  // Takes the turn for the folder, so that the three fetches below have to wait and their order
  // can still change.
  AccountTurns::GetInstance()->Wait(account_, {"in"}, true, [&](AccountTurns::Turn turn) { other = std::move(turn); });
  ASSERT_TRUE(test::RunUntil([&] { return other != nullptr; }));
  std::string order;
  std::map<std::string, FetchItem> items;
  for (const std::string subject : {"a", "b", "c"}) {
    const auto done = [&, subject](const shared::ErrorPtr& error, const auto&) { order += error ? "!" : subject; };
    items[subject].Run(Find("in", subject).at(0)->key(), 2, done);
  }
  bool do_wait = false;
  shared::PostTaskAndReply(
      shared::QX_DB, [] {}, [&] { do_wait = true; });  // it comes after their places
  ASSERT_TRUE(test::RunUntil([&] { return do_wait; }));
  // Without this the last one would come first: c, b, a. Raised again, "a" goes ahead of them, and
  // the other two keep their order, which gives "acb".
  items["a"].RaisePriority(2);
  other.reset();
  EXPECT_TRUE(test::Becomes([&] { return order; }, "acb"));
}

// Some servers would take a change with the first key for a sign that the mails have come.
TEST_F(StrictExchangeTest, TheFirstKeyCountsOnceThereIsAListWithIt) {
  server_->Deliver("in", MakeMessage("a"));
  AddAccount();
  as::WbxmlWriter first_key;
  first_key.Add("AirSync:Sync", [&] {
    first_key.Add("AirSync:Collections", [&] {
      first_key.Add("AirSync:Collection", [&] {
        first_key.Add("AirSync:SyncKey", "-1");
        first_key.Add("AirSync:CollectionId", "in");
        first_key.Add("AirSync:Status", 1);
      });
    });
  });
  server_->AnswerNext("Sync", {200, first_key.Take()});
  const test::HttpAnswer reset{.talk = [](test::Peer& peer) { peer.Reset(); }};
  // The key has come, and the request for the mails that follows is lost together with its
  // repetition. The stored key has to be "0", with which a folder begins; had "-1" been kept, the
  // next listing would not start from the beginning.
  for (int i = 0; i < 2; ++i) server_->AnswerNext("Sync", reset);
  EXPECT_TRUE(TryToList("in"));
  EXPECT_EQ(client_->OnDb([&] {
    std::string key;
    storage::GetMailboxProvider(account_)->GetActiveSyncKey("in", &key);
    return key;
  }),
            "0");
  EXPECT_THAT(List("in"), ElementsAre("a!"));
}

// What the server has not told while the folder got its name.
TEST_F(StrictExchangeTest, AFolderThatAnotherDeviceRenamesIsAsOnTheServer) {
  const std::string work = server_->AddFolder("Work");
  for (const char* const subject : {"a", "b"}) server_->Deliver(work, MakeMessage(subject));
  AddAccount();
  EXPECT_THAT(List(work), UnorderedElementsAre("a!", "b!"));
  // Leaves no word of the removal behind, so a listing with the old key would not show it. "b"
  // disappears because the client lists the folder anew after its name has changed.
  server_->Remove(work, "b", false);
  server_->RenameFolder(work, "Job");
  SyncFolders();
  EXPECT_THAT(List(work), ElementsAre("a!"));
  EXPECT_EQ(Folder("Job").Id, work);
}

TEST_F(StrictExchangeTest, FoldersFollowOtherClients) {
  const std::string old = server_->AddFolder("Old"), gone = server_->AddFolder("Gone");
  AddAccount();
  server_->RenameFolder(old, "New");
  server_->RemoveFolder(gone);
  server_->AddFolder("Third");
  SyncFolders();
  EXPECT_EQ(Folder("New").Id, old);
  EXPECT_TRUE(Folder("Gone").Id.empty());
  EXPECT_FALSE(Folder("Third").Id.empty());

  server_->ForgetClients();  // and who has not heard of that yet makes a folder all the same
  const auto created = client_->Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Fourth"}, 2, created);
  EXPECT_FALSE(std::get<1>(created.Wait())) << shared::ToText(std::get<1>(created.Wait()));
  EXPECT_THAT(server_->FolderNames(), testing::Contains("Fourth"));
  server_->ForgetClients();
  as::WbxmlWriter nothing;  // as long as it cannot read its mails
  nothing.Add("FolderHierarchy:FolderSync", [&] {
    nothing.Add("FolderHierarchy:Status", 1);
    nothing.Add("FolderHierarchy:SyncKey", "k");
  });
  as::WbxmlWriter mismatch;
  mismatch.Add("FolderHierarchy:FolderSync", [&] { mismatch.Add("FolderHierarchy:Status", 9); });
  // The first answer sends the client back to the beginning and the second then tells of no folder
  // at all. That has to be an error: taken at its word it would delete the Inbox with its mails.
  server_->AnswerNext("FolderSync", {200, mismatch.Take()});
  server_->AnswerNext("FolderSync", {200, nothing.Take()});
  const auto synced = client_->Expect<SyncFoldersCallback>();
  qx::SyncFolders(account_, 2, synced);
  EXPECT_TRUE(std::get<2>(synced.Wait()));
  EXPECT_FALSE(Folder("Inbox").Id.empty());
  // The next full listing is a real one, and the differences count again: "New" goes, and the
  // folder made before stays.
  server_->RemoveFolder(old);
  SyncFolders();
  EXPECT_TRUE(Folder("New").Id.empty());
  EXPECT_FALSE(Folder("Fourth").Id.empty());
}

TEST_F(StrictExchangeTest, MailsStayThoughTheServerCallsTheirInboxDeleted) {
  // Builds a folder answer with these deletions and, if `inbox` is not null, an added Inbox under
  // that id. Without either it is a valid answer that tells of nothing.
  const auto answer = [](const std::vector<const char*>& deleted, const char* inbox) {
    as::WbxmlWriter body;
    body.Add("FolderHierarchy:FolderSync", [&] {
      body.Add("FolderHierarchy:Status", 1);
      body.Add("FolderHierarchy:SyncKey", "k");
      body.Add("FolderHierarchy:Changes", [&] {
        for (const char* const id : deleted) {
          body.Add("FolderHierarchy:Delete", [&] { body.Add("FolderHierarchy:ServerId", id); });
        }
        if (!inbox) return;
        body.Add("FolderHierarchy:Add", [&] {
          body.Add("FolderHierarchy:ServerId", inbox);
          body.Add("FolderHierarchy:ParentId", "0");
          body.Add("FolderHierarchy:DisplayName", "Inbox");
          body.Add("FolderHierarchy:Type", 2);
        });
      });
    });
    return test::HttpAnswer{200, body.Take()};
  };
  server_->Deliver("in", MakeMessage("a"));
  AddAccount();
  List("in");
  const int64_t mail = Find("in", "a").at(0)->LocalId;

  // All three folders are called deleted, and the second answer, which tells of none, seems to
  // confirm it. The listing has to fail and the mail has to stay with its local id.
  server_->AnswerNext("FolderSync", answer({"in", "bin", "out"}, nullptr));  // as long as it cannot read its mails
  server_->AnswerNext("FolderSync", answer({}, nullptr));
  const auto synced = client_->Expect<SyncFoldersCallback>();
  qx::SyncFolders(account_, 2, synced);
  EXPECT_TRUE(std::get<2>(synced.Wait()));
  EXPECT_EQ(Find("in", "a").at(0)->LocalId, mail);
  SyncFolders();

  // Here the deletion is real in one sense: the Inbox comes back in the same answer under another
  // id. Its mail has to be carried over to "in2" with its local id instead of being dropped with
  // the old folder.
  server_->AnswerNext("FolderSync", answer({"in"}, "in2"));  // it has got another id
  server_->AnswerNext("FolderSync", answer({}, "in2"));
  SyncFolders();
  ASSERT_EQ(Find("in2", "a").size(), 1u);
  EXPECT_EQ(Find("in2", "a")[0]->LocalId, mail);
}

// Servers tell of each once.
TEST_F(StrictExchangeTest, AFolderComesThoughTheAnswerThatTellsOfItIsLost) {
  // The server has told of the folder and its answer is lost. The client still has the former key,
  // with which the server tells it again.
  AddAccount();
  server_->AddFolder("Late");
  server_->AnswerNext("FolderSync", kNoAnswer, true);
  SyncFolders();
  EXPECT_NE(Folder("Late").Id, "");

  // The client ends before the answer has come.
  server_->AddFolder("Later");
  // Waits for more from the client and writes nothing, so the request is still open when the
  // client ends below. The new client can only go by the key that was stored, and that must not
  // lie behind the untold folder.
  server_->AnswerNext("FolderSync", {.talk = [](test::Peer& peer) { peer.ReadLine(); }}, true);
  const size_t asked = server_->Requests("FolderSync").size();
  qx::SyncFolders(account_, 2, {});
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("FolderSync").size(); }, asked + 1));
  client_.reset();
  client_.emplace(profile_.path());
  SyncFolders();
  EXPECT_NE(Folder("Later").Id, "");
}

TEST_F(StrictExchangeTest, AFolderComesThoughTheLoginIsCheckedFirst) {
  // From now on a repeated question with an older key brings no folder a second time. If a check
  // of the login asks for the folders, it uses up the news, and the client must not lose the
  // folder by it.
  server_->SetTellsFoldersOnce(true);
  AddAccount();
  server_->AddFolder("Checked");
  const auto checked = client_->Expect<DoneCallback>();
  MailServer::Of(entity::kActiveSync)->CheckLogin(*cache::GetAccountConfig(account_), 2, checked);
  EXPECT_FALSE(std::get<0>(checked.Wait())) << shared::ToText(std::get<0>(checked.Wait()));
  SyncFolders();
  EXPECT_NE(Folder("Checked").Id, "");

  // The user types a new password, or another address of the server, and then may not store it.
  for (const std::string host : {"127.0.0.1", "localhost"}) {
    server_->AddFolder(host);
    std::vector<DetectInfo> servers = GetAccountServers(*cache::GetAccountConfig(account_), "new");
    servers.at(0).url = "http://" + host + ":" + std::to_string(server_->port()) + "/as";
    AccountConfigDetectFlow detect;
    detect.AddServerConfig(servers[0]);
    std::unique_ptr<entity::AccountInfo> found;
    detect.Start(false, [&](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
      EXPECT_FALSE(error) << shared::ToText(error);
      found = std::move(account);
    });
    ASSERT_TRUE(test::RunUntil([&] { return found != nullptr; }));
    // With the first address the checked settings are stored, with the second they are thrown
    // away. The folder has to come in both cases, so the account may not rely on what the check
    // has brought.
    if (host == "127.0.0.1") {
      const auto stored = client_->Expect<DoneCallback>();
      StoreAccountServers(account_, found->config, true, stored);
      EXPECT_FALSE(std::get<0>(stored.Wait()));
    }
    SyncFolders();
    EXPECT_NE(Folder(host).Id, "") << host;
  }
}

// The user opened them before the listing began.
TEST_F(StrictExchangeTest, AFolderComesThoughSettingsAreStoredWhileTheAnswerIsLost) {
  server_->SetTellsFoldersOnce(true);
  AddAccount();
  // A copy, with the sync state of this moment, as a settings page would hold it while it is open.
  const entity::AccountConfig opened = *cache::GetAccountConfig(account_);
  server_->AddFolder("Late");
  std::promise<void> may_end;
  server_->AnswerNext("FolderSync", {.talk = [&](test::Peer&) { may_end.get_future().wait(); }}, true);
  const size_t asked = server_->Requests("FolderSync").size();
  const auto synced = client_->Expect<SyncFoldersCallback>();
  qx::SyncFolders(account_, 2, synced);
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("FolderSync").size(); }, asked + 1));
  const auto store = [&](const entity::AccountConfig& config) {
    const auto stored = client_->Expect<DoneCallback>();
    StoreAccountServers(account_, config, true, stored);
    EXPECT_FALSE(std::get<0>(stored.Wait()));
  };
  // Stores the older copy while the server has already told of the folder and its answer is held.
  // The state in the copy must not replace what the client knows of the running listing, or "Late"
  // would be lost, since this server tells of it once.
  store(opened);
  may_end.set_value();
  EXPECT_FALSE(std::get<2>(synced.Wait()));
  EXPECT_NE(Folder("Late").Id, "");

  // Of another mailbox nothing has been heard.
  auto other = std::make_shared<entity::ActiveSyncServerConfig>(*settings());
  // Another login name means another mailbox, for which the old key has no meaning. It has to be
  // empty afterwards, so that the folders are listed from the beginning.
  other->user = "bert@example.org";
  store({.ActiveSyncServerConfig = other});
  EXPECT_EQ(settings()->sync_key, "");
}

// Some servers do not tell a client again of what it has done.
TEST_F(StrictExchangeTest, AFolderIsWhatTheUserHasMadeOfItThoughTheAnswerIsLost) {
  AddAccount();
  const test::HttpAnswer reset{.talk = [](test::Peer& peer) { peer.Reset(); }};
  const auto run = [&](const char* command, const auto& change, FolderOperationInfo folder) {
    // The first request is lost before the server acts, so it has to be repeated. The second is
    // lost after it, and a third would make the folder twice or look for one that is gone. Exactly
    // two requests without an error show that the client looked at the folders instead.
    server_->AnswerNext(command, reset);  // before the server has done anything
    server_->AnswerNext(command, reset, true);
    const auto changed = client_->Expect<FolderOperationCallback>();
    change(folder, changed);
    EXPECT_FALSE(std::get<1>(changed.Wait())) << command << ": " << shared::ToText(std::get<1>(changed.Wait()));
    EXPECT_EQ(server_->Requests(command).size(), 2u);
    return std::get<0>(changed.Wait()).mailbox_id;
  };
  const std::string id =
      run("FolderCreate", [&](auto folder, auto done) { CreateFolder(account_, {}, folder, 2, done); },
          {.display_name = "Old"});
  EXPECT_EQ(Folder("Old").Id, id);
  run("FolderUpdate", [&](auto folder, auto done) { RenameFolder(account_, folder, 2, done); },
      {.mailbox_id = id, .display_name = "New"});
  EXPECT_EQ(Folder("New").Id, id);
  run("FolderDelete", [&](auto folder, auto done) { DeleteFolder(account_, folder, 2, done); },
      {.mailbox_id = id, .display_name = "New"});
  EXPECT_EQ(Folder("New").Id, "");

  // The client ends before the answer has come.
  server_->AnswerNext("FolderCreate", {.talk = [](test::Peer& peer) { peer.ReadLine(); }}, true);
  CreateFolder(account_, {}, {.display_name = "Late"}, 2, {});
  EXPECT_TRUE(test::Becomes([&] { return server_->FolderNames(); }, testing::Contains("Late")));
  client_.reset();
  client_.emplace(profile_.path());
  SyncFolders();
  std::string key;
  // The last listing has to start at "0". With its stored key the client might hear nothing of the
  // folder, as it was made by this client itself, and it ended before it could note the id.
  server_->Requests("FolderSync").back().Take("FolderHierarchy:SyncKey", &key);
  EXPECT_EQ(key, "0");
  EXPECT_NE(Folder("Late").Id, "");
}

TEST_F(StrictExchangeTest, AFolderThatGoesOnlyWhenEmptyKeepsTheMailThatCameWhileTheAnswerWasLost) {
  const std::string old = server_->AddFolder("Old");
  server_->Deliver("in", MakeMessage("kept"));
  AddAccount();
  List("in");
  std::promise<void> moved;
  // The request is held until the user has moved a mail into the folder and is then reset, without
  // the server having deleted anything. To repeat it now would delete that mail.
  server_->AnswerNext("FolderDelete", {.talk = [&](test::Peer& peer) {
                        moved.get_future().wait();
                        peer.Reset();
                      }});
  DeleteEmptyFolder(account_, {.mailbox_id = old, .display_name = "Old"}, 2);
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("FolderDelete").size(); }, 1));
  MarkMoved(Find("in", "kept"), old);
  EXPECT_TRUE(test::Becomes([&] { return Find(old, "kept").size(); }, 1));
  moved.set_value();
  auto* const deletions = FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>();
  // The deletion has to end by itself and leave the folder. Only then does the pass bring the mail
  // there.
  EXPECT_TRUE(test::RunUntil([&] { return !deletions->IsDeleting(account_, old); }));
  ASSERT_THAT(server_->FolderNames(), testing::Contains("Old"));
  SyncUp();
  EXPECT_THAT(server_->Subjects(old), ElementsAre("kept!"));
  EXPECT_EQ(Find(old, "kept").size(), 1u);
}

TEST_F(StrictExchangeTest, ADeletionThatGoesOnByItselfIsNotForgottenWhenTheServerCannotBeAsked) {
  AddAccount();
  auto* const deletions = FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>();
  for (const char* const failing : {"FolderDelete", "MoveItems"}) {
    SCOPED_TRACE(failing);
    const std::string name = std::string("Old ") + failing;
    const std::string old = server_->AddFolder(name);
    server_->Deliver(old, MakeMessage(failing));
    SyncFolders();
    List(old);
    // For this case the mail leaves the folder first, so the deletion of the folder itself is what
    // fails. In the other case the move starts after the failures are laid, and the deletion is
    // held up by the mail that cannot leave.
    if (failing == std::string("FolderDelete")) Change("MoveItems", [&] { MarkMoved(Find(old, failing), "in"); });
    ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailboxProvider(account_)->SetUnwanted(old, true); }));
    // Three, so that repetitions within one attempt fail as well. What is left over meets the
    // later attempts.
    for (int i = 0; i < 3; ++i) server_->AnswerNext(failing, {.code = 503});
    if (failing == std::string("MoveItems")) MarkMoved(Find(old, failing), "in");
    const size_t asked = server_->Requests(failing).size();
    DeleteUnwantedFolders(account_);
    EXPECT_TRUE(test::Becomes([&] { return server_->Requests(failing).size(); }, testing::Gt(asked)));
    EXPECT_TRUE(test::RunUntil([&] { return !deletions->IsDeleting(account_, old); }));
    EXPECT_THAT(server_->FolderNames(), testing::Contains(name));
    // The mark in storage outlives the failed attempt, so the deletion can be started again from
    // there. A new one is started when none is running, until the folder has gone on both sides.
    EXPECT_TRUE(test::RunUntil([&] {
      if (!deletions->IsDeleting(account_, old)) DeleteUnwantedFolders(account_);
      return Folder(name).Id.empty();
    }));
    EXPECT_THAT(server_->FolderNames(), testing::Not(testing::Contains(name)));
  }
  EXPECT_THAT(server_->Subjects("in"), testing::UnorderedElementsAre("FolderDelete!", "MoveItems!"));
}

TEST_F(StrictExchangeTest, AMoveIntoAFolderThatTheUserHasDeletedIsTakenBackWhateverTheServerCallsThat) {
  AddAccount();
  for (const bool tells : {true, false}) {
    SCOPED_TRACE(tells);
    server_->SetTellsMissingTargets(tells);
    const std::string subject = "kept" + std::to_string(tells);
    server_->Deliver("in", MakeMessage(subject));
    List("in");
    // "gone" is no folder of the server. The mail goes there at first and the server turns the
    // move down, either because the target is missing or, less clearly, because it claims not to
    // have the mail. Both have to bring it back to "in".
    MarkMoved(Find("in", subject), "gone");
    EXPECT_TRUE(test::Becomes([&] { return Find("gone", subject).size(); }, 1));
    EXPECT_TRUE(test::RunUntil([&] {
      SyncUp();
      return Find("in", subject).size() == 1;
    }));
    // Nothing may be left in the queue, or the move would be tried with every pass.
    std::vector<entity::SyncInfo> queued;
    storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&queued);
    EXPECT_THAT(queued, testing::IsEmpty());
  }
}

// Runs through four cases: the folder may go with its mails or only when empty, and the answer
// arrives or is lost. In each the server has deleted the folder, and the user moves a mail into it
// before the client knows that.
TEST_F(StrictExchangeTest, AMailThatComesIntoAFolderWhileThatIsDeletedOutlivesIt) {
  AddAccount();
  as::WbxmlWriter deleted;
  deleted.Add("FolderHierarchy:FolderDelete", [&] { deleted.Add("FolderHierarchy:Status", 1); });
  const std::string body = deleted.Take();
  // The answer is written by hand, head and all, because the function that holds it back has to
  // write the bytes itself.
  const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  auto* const deletions = FlowManager::GetInstance()->Get<FolderOperationFlowScheduler>();
  for (const bool only_when_empty : {false, true}) {
    for (const bool is_lost : {false, true}) {
      const std::string kept = "kept" + std::to_string(only_when_empty) + std::to_string(is_lost);
      SCOPED_TRACE(kept);
      const std::string old = server_->AddFolder("Old " + kept);
      server_->Deliver("in", MakeMessage(kept));
      SyncFolders();
      List("in");
      std::promise<void> moved;
      const auto answer_late = [&](test::Peer& peer) {
        moved.get_future().wait();
        is_lost ? peer.Reset() : void(peer.Write(answer));
      };
      server_->AnswerNext("FolderDelete", {.talk = answer_late}, true);
      const size_t asked = server_->Requests("FolderDelete").size();
      const FolderOperationInfo folder{.mailbox_id = old, .display_name = "Old " + kept};
      only_when_empty ? DeleteEmptyFolder(account_, folder, 2) : DeleteFolder(account_, folder, 2, {});
      EXPECT_TRUE(test::Becomes([&] { return server_->Requests("FolderDelete").size(); }, testing::Gt(asked)));
      MarkMoved(Find("in", kept), old);
      EXPECT_TRUE(test::Becomes([&] { return Find(old, kept).size(); }, 1));
      moved.set_value();
      EXPECT_TRUE(test::RunUntil([&] { return !deletions->IsDeleting(account_, old); }));
      SyncUp();
      SyncFolders();
      List("in");
      const std::string made = Folder("Old " + kept).Id;  // anew, where it was to go only when empty
      // The mail has to be here exactly once, in "in" or in the folder that was made anew, and
      // below the same is asked of the server. Zero would be a lost mail, two a doubled one.
      EXPECT_EQ(Find("in", kept).size() + (made.empty() ? 0 : Find(made, kept).size()), 1u);
      std::vector<std::string> there = server_->Subjects("in");
      if (!made.empty()) std::ranges::copy(server_->Subjects(made), std::back_inserter(there));
      EXPECT_EQ(std::ranges::count(there, kept + "!"), 1);
    }
  }
}

TEST_F(StrictExchangeTest, NobodyListsAFolderWhileItGetsItsName) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  const auto renamed = client_->Expect<FolderOperationCallback>();
  const auto listed = client_->Expect<ListMailCallback>();
  // Both are started without waiting between them. Each has to succeed, and the check in TearDown
  // fails if the server got them at the same time.
  RenameFolder(account_, {.mailbox_id = work, .display_name = "Job"}, 2, renamed);
  ListNewMails(cache::GetMailboxById(account_, work), {}, kAllMails, 2, listed);
  EXPECT_FALSE(std::get<1>(renamed.Wait())) << shared::ToText(std::get<1>(renamed.Wait()));
  EXPECT_FALSE(std::get<0>(listed.Wait()));
  EXPECT_THAT(server_->FolderNames(), testing::Contains("Job"));
}

TEST_F(StrictExchangeTest, AFolderIsDeletedOnlyBehindTheMailsThatLeaveIt) {
  const std::string old = server_->AddFolder("Old");
  for (const char* const subject : {"left", "deleted"}) server_->Deliver(old, MakeMessage(subject));
  AddAccount();
  List(old);
  // True when the deletion was reported without an error. It can be repeated, as the folder is
  // named by its id.
  const auto remove = [&] {
    const auto removed = client_->Expect<FolderOperationCallback>();
    DeleteFolder(account_, {.mailbox_id = old, .display_name = "Old"}, 2, removed);
    return std::get<1>(removed.Wait()) == nullptr;
  };
  for (int i = 0; i < 3; ++i) server_->AnswerNext("MoveItems", {.code = 503});
  MarkMoved(Find(old, "left"), "in");
  // "left" cannot leave the folder while the moves fail, so the deletion has to fail with them.
  // Once the moves go through, it succeeds: "left" is in "in", and "deleted" goes with the folder.
  EXPECT_FALSE(remove());
  EXPECT_THAT(server_->FolderNames(), testing::Contains("Old"));
  EXPECT_TRUE(test::RunUntil([&] { return remove(); }));
  EXPECT_THAT(server_->FolderNames(), testing::Not(testing::Contains("Old")));
  EXPECT_THAT(server_->Subjects("in"), ElementsAre("left!"));
}

TEST_F(StrictExchangeTest, LocalFoldersAreMadeOneAfterTheOther) {
  AddAccount();
  server_->AddFolder("Second");  // as it is when the client was killed before it stored the answer
  EXPECT_TRUE(client_->OnDb([&] {
    // Puts three folders into storage that exist here alone, with made-up ids that begin with
    // "local". One of them has a namesake on the server already.
    return std::ranges::all_of(std::vector{"First", "Second", "Third"}, [&](const char* name) {
      entity::Mailbox mailbox;
      mailbox.Id = std::string("local ") + name;
      mailbox.DisplayName = name;
      mailbox.Type = entity::kUserFolder;
      mailbox.SyncState = entity::kNotOnServer;
      return storage::GetMailboxProvider(account_)->InsertMailbox(mailbox);
    });
  }));
  SyncFolders();
  // The first folder to be made is made, and the client is not told. It has to find it in the list
  // instead of making it again, just as it has to take the server's "Second" for its own.
  server_->AnswerNext("FolderCreate", kNoAnswer, true);
  const auto made = client_->Expect<SyncLocalFoldersCallback>();
  SyncLocalFolders(account_, 2, made);
  EXPECT_FALSE(std::get<2>(made.Wait())) << shared::ToText(std::get<2>(made.Wait()));
  SyncFolders();
  EXPECT_THAT(server_->FolderNames(), IsSupersetOf({"First", "Second", "Third"}));
  const entity::Mailboxes folders = cache::GetMailboxes(account_);
  // Each name stands in the cache once, belongs to the server, and has the server's id instead of
  // the made-up one.
  for (const char* const name : {"First", "Second", "Third"}) {
    EXPECT_EQ(std::ranges::count(folders, name, &entity::Mailbox::DisplayName), 1) << name;
    EXPECT_EQ(Folder(name).SyncState, entity::kOnServer) << name;
    EXPECT_FALSE(Folder(name).Id.starts_with("local")) << name;
  }
}

TEST_F(StrictExchangeTest, AMessageKeepsItsBytesAndItsFilesComeBack) {
  // Control characters, the end sign of a CDATA section, an entity, bytes beyond ASCII and a line
  // with a single dot: things that a transfer by XML or by lines could change. The fetched text
  // has to be equal byte for byte.
  const std::string strange = MakeMessage("strange", "\x01\x0c ]]> &amp; \xe4\xff\r\n\r\n.\r\n \r\n");
  const std::string with_file =
      "From: bert@example.org\r\nSubject: file\r\nMessage-ID: <f@example.org>\r\nMIME-Version: 1.0\r\n"
      "Disposition-Notification-To: bert@example.org\r\n"
      "Content-Type: multipart/mixed; boundary=m\r\n\r\n--m\r\nContent-Type: text/plain\r\n\r\nText\r\n--m\r\n"
      "Content-Type: text/csv; name=a.csv\r\nContent-Disposition: attachment; filename=a.csv\r\n\r\n1,2\r\n--m--\r\n";
  server_->Deliver("in", strange);
  server_->Deliver("in", with_file);
  AddAccount();
  List("in");
  const auto flow = MailServer::Of(entity::kActiveSync)->MakeFetchMessageFlow(Find("in", "strange")[0]->key(), 2).flow;
  const auto fetched = client_->Expect<FetchMessageFlow::Callback>();
  flow->Fetch(fetched);
  ASSERT_TRUE(std::get<1>(fetched.Wait()).text);
  EXPECT_EQ(*std::get<1>(fetched.Wait()).text, strange);

  const entity::MailKey mail = Find("in", "file").at(0)->key();
  // Reads the mail from storage with each call, as the object from before does not follow the
  // later changes.
  const auto load = [&] {
    return client_->OnDb([&] {
      const auto whole = storage::LoadFullMail(mail.account_id, mail.mail_id);
      return whole->attachments.empty() ? nullptr : whole->attachments[0];
    });
  };
  entity::MailAttachmentPtr attachment = load();
  ASSERT_TRUE(attachment && IsAttachmentDownloaded(*attachment));
  // Deletes the file behind the back of the storage. The attachment must then count as not
  // downloaded, and fetching it has to bring the content back, decoded: "1,2".
  platform::DeletePath(attachment->LocalPath, false);
  EXPECT_FALSE(IsAttachmentDownloaded(*load()));
  const auto again = client_->Expect<DoneCallback>();
  FetchAttachment(mail.account_id, mail.mail_id, attachment->LocalId, 2, again);
  EXPECT_FALSE(std::get<0>(again.Wait())) << shared::ToText(std::get<0>(again.Wait()));
  attachment = load();
  EXPECT_TRUE(IsAttachmentDownloaded(*attachment));
  EXPECT_EQ(test::ReadText(attachment->LocalPath), "1,2");

  const auto answered = client_->Expect<DoneCallback>();
  // The recipient is taken from the header of the message that asks for a receipt, and not given
  // here.
  SendReadReceiptManager::GetInstance()->Send(
      {.mail = mail, .sender = {"Anna", kAnna}, .html = "<p>It was read.</p>", .chinese = false}, answered);
  EXPECT_FALSE(std::get<0>(answered.Wait())) << shared::ToText(std::get<0>(answered.Wait()));
  ASSERT_EQ(server_->sent().size(), 1u);
  EXPECT_THAT(server_->sent()[0], HasSubstr("To: bert@example.org"));
}

TEST_F(StrictExchangeTest, SpaceIsFreedAndTheMailsStayHere) {
  for (const char* const subject : {"kept", "deleted"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  const auto free = [&](MailSpaceMode mode) {
    MailSpaceManager manager(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "in")}, 0,
                             platform::NowMs() + 1000);
    const auto done = client_->Expect<MailSpaceCallback>();
    manager.Execute(
        mode, [](uint64_t, uint64_t) {}, done);
    return std::get<0>(done.Wait());
  };
  // The request to delete gets an empty answer and is not carried out. The work must not count as
  // done on the strength of that: afterwards the server's folder has to be empty.
  server_->AnswerNext("Sync", {200, ""}, false);  // nothing is said of the deletion
  EXPECT_EQ(free(MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_THAT(server_->Subjects("in"), IsEmpty());
  EXPECT_THAT(List("in"), UnorderedElementsAre("kept!", "deleted!"));

  // With the two mails that live here alone this makes 152. The listing must not drop those two
  // because the server does not have them.
  for (int i = 0; i < 150; ++i) server_->Deliver("in", MakeMessage("new " + std::to_string(i)));
  EXPECT_EQ(List("in").size(), 152u);
  EXPECT_EQ(free(MailSpaceMode::kDelete), MailSpaceResult::kDone);
  EXPECT_THAT(server_->Subjects("in"), IsEmpty());
}

// On its way out it lies in the trash for a moment.
TEST_F(StrictExchangeTest, AFreedMailDoesNotStayInATrashThatIsListedJustThen) {
  server_->Deliver("in", MakeMessage("freed"));
  AddAccount();
  List("in");
  MailSpaceManager manager(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "in")}, 0,
                           platform::NowMs() + 1000);
  const auto done = client_->Expect<MailSpaceCallback>();
  manager.Execute(
      MailSpaceMode::kBackUpAndDelete, [](uint64_t, uint64_t) {}, done);
  // The mail is on its way to the trash now, and listing the trash at this moment may bring it in
  // as a mail of that folder. After the end it has to be gone from there and remain in "in".
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("MoveItems").size(); }, 1));
  List("bin");
  EXPECT_EQ(std::get<0>(done.Wait()), MailSpaceResult::kDone);
  EXPECT_THAT(List("bin"), IsEmpty());
  EXPECT_THAT(List("in"), ElementsAre("freed!"));
}

TEST_F(StrictExchangeTest, AMailWhoseAnswerWasLostIsFoundAmongTheSentOnes) {
  AddAccount();
  List("out");
  const auto mail = Write("in doubt");
  const auto send = [&](bool does_it) {
    // The answer is lost in both calls; `does_it` decides whether the server has sent the mail.
    // When it has, the client finds it in "out" and reports success. When it has not, it cannot
    // know and has to say that it is in doubt.
    server_->AnswerNext("SendMail", kNoAnswer, does_it);
    return Send(mail);
  };
  const shared::ErrorPtr error = send(true);
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_THAT(Read("out"), ElementsAre("in doubt"));
  EXPECT_EQ(server_->sent().size(), 1u);
  // Makes a new mail of it, with no local id and no Message-ID, so that it is not taken for the
  // first one that does lie in "out". The copy keeps the first meta as it was.
  mail->meta = std::make_shared<entity::MailMeta>(*mail->meta);
  mail->meta->LocalId = 0;
  mail->meta->MessageId.clear();
  EXPECT_TRUE(IsInDoubt(send(false)));
  EXPECT_EQ(server_->sent().size(), 1u);
}

TEST_F(StrictExchangeTest, WhoIsToSeeOnlyHimselfGetsAMailOfHisOwnOnce) {
  AddAccount();
  List("out");
  const auto mail = Write("to each");
  mail->meta->ShowOneRcpt = true;
  mail->meta->Tos = entity::ParseMailAddressList("bert@example.org, carl@example.org");
  mail->meta->Bccs = entity::ParseMailAddressList("dora@example.org");
  // Three recipients mean three mails. The one to bert is confirmed, the one to carl is sent but
  // its answer is lost, so the whole is in doubt and stays in the outbox.
  server_->AnswerNext("SendMail", {200}, true);
  server_->AnswerNext("SendMail", kNoAnswer, true);
  EXPECT_TRUE(IsInDoubt(Send(mail)));
  const std::string outbox = storage::GetOutboxMailboxId({account_, entity::kActiveSync});
  const int64_t failed = Find(outbox, "to each").at(0)->LocalId;
  // Sends the mail from the outbox once more. The server ends with three mails, so bert and carl
  // get no second one and dora gets hers now.
  EXPECT_FALSE(Send(client_->OnDb([&] { return storage::LoadFullMail(account_, failed); })));

  const std::vector<std::string> sent = server_->sent();
  const char* const recipients[] = {"bert@", "carl@", "dora@"};
  ASSERT_EQ(sent.size(), std::size(recipients));
  for (size_t i = 0; i < sent.size(); ++i) {
    // Mail number i names recipient number i and neither of the others, also not in its headers.
    for (size_t j = 0; j < sent.size(); ++j) EXPECT_EQ(sent[i].contains(recipients[j]), i == j) << sent[i];
  }
  // In "out" the three count as one mail, with a server id and with both names that the user wrote
  // under To.
  EXPECT_THAT(List("out"), ElementsAre("to each"));
  const entity::MailMetaPtr copy = Find("out", "to each").at(0);
  EXPECT_TRUE(storage::IsValidRemoteId(copy->RemoteId));
  EXPECT_EQ(copy->Tos.items().size(), 2u) << "here all are named";
}

TEST_F(StrictExchangeTest, AFolderLivesOnWhateverTheServerSaysOfItsKey) {
  server_->Deliver("in", MakeMessage("a"));
  AddAccount();
  EXPECT_THAT(List("in"), ElementsAre("a!"));
  server_->Deliver("in", MakeMessage("b"));
  // The failure is repeated and says nothing of the key itself. The listing still has to bring "b"
  // and keep "a".
  for (int i = 0; i < 2; ++i) server_->AnswerNext("Sync", {501});
  EXPECT_THAT(List("in"), UnorderedElementsAre("a!", "b!"));

  server_->Remove("in", "b");
  as::WbxmlWriter anew;  // as if the folder, which another device has just renamed, had never been listed
  anew.Add("AirSync:Sync", [&] {
    anew.Add("AirSync:Collections", [&] {
      anew.Add("AirSync:Collection", [&] {
        anew.Add("AirSync:SyncKey", "-1");
        anew.Add("AirSync:CollectionId", "in");
        anew.Add("AirSync:Status", 1);
      });
    });
  });
  // The answer is a first key where the client expected changes. It has to list the folder from
  // there and notice that "b" is gone, instead of going on with the new key as if nothing had
  // changed.
  server_->AnswerNext("Sync", {200, anew.Take()});
  EXPECT_THAT(List("in"), ElementsAre("a!"));

  as::WbxmlWriter more;  // for ever
  more.Add("AirSync:Sync", [&] {
    more.Add("AirSync:Collections", [&] {
      more.Add("AirSync:Collection", [&] {
        more.Add("AirSync:SyncKey", "same");
        more.Add("AirSync:CollectionId", "out");
        more.Add("AirSync:Status", 1);
        more.Add("AirSync:MoreAvailable");
      });
    });
  });
  const std::string answer = more.Take();
  // Says each time that there is more, with the same key and no mails. Without a limit the client
  // would use up all hundred; fewer than ten requests are allowed, and the listing ends without an
  // error.
  for (int i = 0; i < 100; ++i) server_->AnswerNext("Sync", {200, answer});
  const size_t asked = server_->Requests("Sync").size();
  EXPECT_FALSE(TryToList("out"));
  EXPECT_LT(server_->Requests("Sync").size(), asked + 10);
}

TEST_F(StrictExchangeTest, AServerThatTellsTheSameForEverIsLeftInPeace) {
  server_->Deliver("in", MakeMessage("a"));
  AddAccount();
  List("in");
  // Unlike the empty answers of the test before, these have a new key and a change each time, so
  // neither tells that the server goes round in a circle. The change repeats what is known of
  // "m1", the first mail delivered, and that has to be enough to stop.
  for (int i = 0; i < 100; ++i) {
    as::WbxmlWriter more;
    more.Add("AirSync:Sync", [&] {
      more.Add("AirSync:Collections", [&] {
        more.Add("AirSync:Collection", [&] {
          more.Add("AirSync:SyncKey", "key" + std::to_string(i));
          more.Add("AirSync:CollectionId", "in");
          more.Add("AirSync:Status", 1);
          more.Add("AirSync:MoreAvailable");
          more.Add("AirSync:Commands", [&] {
            more.Add("AirSync:Change", [&] {
              more.Add("AirSync:ServerId", "m1");
              more.Add("AirSync:ApplicationData", [&] { more.Add("Email:Read", 1); });
            });
          });
        });
      });
    });
    server_->AnswerNext("Sync", {200, more.Take()});
  }
  const size_t asked = server_->Requests("Sync").size();
  EXPECT_FALSE(TryToList("in"));
  EXPECT_LT(server_->Requests("Sync").size(), asked + 10);
}

TEST_F(StrictExchangeTest, AFolderForWhichTheServerDoesNotAnswerKeepsNobodyFromTheOthers) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List("in");
  List(work);
  server_->Deliver(work, MakeMessage("mail"));
  std::promise<void> done;
  const size_t asked = server_->Requests("Sync").size();
  // Holds the listing of "in" open. Until the promise is kept, the client has to list another
  // folder and move a mail out of it.
  server_->AnswerNext("Sync", {.talk = [&](test::Peer&) { done.get_future().wait(); }});
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "in"), {}, kAllMails, 2, listed);
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("Sync").size(); }, testing::Gt(asked)));
  EXPECT_THAT(List(work), ElementsAre("mail!"));
  Change("MoveItems", [&] { MarkMoved(Find(work, "mail"), "bin"); });
  EXPECT_THAT(server_->Subjects("bin"), ElementsAre("mail!"));
  done.set_value();
  EXPECT_FALSE(std::get<0>(listed.Wait()));
}

// Some servers forget then which mails they have told of.
TEST_F(StrictExchangeTest, NobodyListsAFolderWhileMailsAreMovedThere) {
  const std::string work = server_->AddFolder("Work");
  server_->Deliver("in", MakeMessage("moved"));
  AddAccount();
  for (const std::string& folder : {std::string("in"), work, std::string("bin")}) List(folder);
  std::promise<void> done;
  // Holds the move open. The target folder must not be listed during that time, but "bin", which
  // the move does not touch, may be.
  server_->AnswerNext("MoveItems", {.talk = [&](test::Peer&) { done.get_future().wait(); }});
  MarkMoved(Find("in", "moved"), work);
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("MoveItems").size(); }, 1));
  server_->Deliver(work, MakeMessage("new"));
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, work), {}, kAllMails, 2, listed);
  List("bin");
  // The listing of "bin" was asked for later and is done, while that of "work" is still waiting.
  // It has to end well once the move has its answer.
  EXPECT_THAT(Find(work, "new"), IsEmpty());
  done.set_value();
  EXPECT_FALSE(std::get<0>(listed.Wait()));
  EXPECT_EQ(Find(work, "new").size(), 1u);
}

TEST_F(StrictExchangeTest, AMailIsFetchedOnceHoweverManyWantIt) {
  std::string lines;
  // A line has 29 bytes, which makes 145,000 for the text, so the check for more than 100,000
  // below tells the whole text from a part.
  for (int i = 0; i < 5000; ++i) lines += "A long text has many lines.\r\n";
  server_->Deliver("in", MakeMessage("long", lines));
  AddAccount();
  List("in");  // which has the text fetched behind it
  const int64_t mail = Find("in", "long").at(0)->LocalId;
  const auto read = client_->Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, mail, false, 3, {.fetch_done = read});
  EXPECT_FALSE(std::get<1>(read.Wait()));
  const auto& content = std::get<0>(read.Wait())->contents.at(0);
  EXPECT_TRUE(content->OrigBody && content->OrigBody->size() > 100'000);
  // Leaves time for a second fetch that would start late, before the requests are counted.
  test::RunUntil([] { return false; }, 500);
  int fetches = 0;
  // Goes down the tree of each request as far as it reaches, since a listing may have no Commands,
  // and counts the requests with a Fetch. The listing's own fetch and the user's have to share
  // one.
  for (as::Element& request : server_->Requests("Sync")) {
    as::Element* const collections = request.Find("AirSync:Collections");
    as::Element* const collection = collections ? collections->Find("AirSync:Collection") : nullptr;
    as::Element* const commands = collection ? collection->Find("AirSync:Commands") : nullptr;
    fetches += commands && commands->Find("AirSync:Fetch");
  }
  EXPECT_EQ(fetches, 1);
}

TEST_F(StrictExchangeTest, WhatAnotherDeviceMovesIsInItsNewFolderAtOnce) {
  const std::string folder = server_->AddFolder("Work");
  server_->Deliver("in", MakeMessage("moved"));
  AddAccount();
  List("in");
  List(folder);
  server_->Remove("in", "moved");
  server_->Deliver(folder, MakeMessage("moved"));
  EXPECT_THAT(List("in"), IsEmpty());
  // Read does not ask the server. The client itself has to list "work" after it has heard that the
  // mail left "in".
  EXPECT_TRUE(test::RunUntil([&] { return !Read(folder).empty(); }));
}

TEST_F(StrictExchangeTest, AMailThatAnotherDeviceDeletesWhereTheUserHasJustMovedItGoesHereToo) {
  for (const char* const subject : {"deleted", "stays"}) server_->Deliver("in", MakeMessage(subject));
  AddAccount();
  List("in");
  List("bin");
  Change("MoveItems", [&] { MarkMoved(client_->ReadStoredMails(account_, "in"), "bin"); });
  // The server will not tell of this deletion. The client has to look at the folder by itself
  // after its move and compare, and two more listings must not bring the mail back.
  server_->Remove("bin", "deleted", false);  // nobody has listed it there
  EXPECT_TRUE(test::Becomes([&] { return Read("bin"); }, ElementsAre("stays!"))) << "nobody has asked for the folder";
  for (int i = 0; i < 2; ++i) EXPECT_THAT(List("bin"), ElementsAre("stays!"));
}

// Scanners and faxes send such mails. The listing cuts them.
TEST_F(StrictExchangeTest, LongMailsWithoutAMessageIdStayWhatTheyAreWhenTheirFolderStartsOver) {
  const std::string scan(150'000, 's');
  // The two scans have the same sender and subject and no Message-ID. They differ in the minute
  // and in the first characters of the text.
  for (const char* const minute : {"01", "02"}) {
    server_->Deliver("in", std::string("From: scan@example.org\r\nSubject: scan\r\nDate: Mon, 02 Feb 2026 10:") +
                               minute + ":00 +0000\r\n\r\n" + minute + scan);
  }
  AddAccount();
  const auto read = [&] {
    std::map<int64_t, std::string> ids;
    for (const auto& mail : Find("in", "scan")) ids[mail->LocalId] = mail->RemoteId;
    return ids;
  };
  // Waits until the whole text is here and not just the part that the listing brought, so that the
  // comparison has to be made between a whole mail and a cut one.
  const auto are_whole = [&] {
    return std::ranges::all_of(Find("in", "scan"), [](const auto& mail) { return mail->Size > 150'000; });
  };
  List("in");
  const auto before = read();
  ASSERT_EQ(before.size(), 2u);
  ASSERT_TRUE(test::RunUntil(are_whole));
  client_->OnDb([&] { return storage::ForgetRemoteIds(storage::GetAccountStorage(account_), "in", 0); });
  List("in");
  // Local and server ids are compared in pairs, so two scans that were mistaken for each other
  // would be noticed as well as one stored anew.
  EXPECT_EQ(read(), before);
}

TEST_F(StrictExchangeTest, AnAlarmIsNotTakenForAnotherOfTheSameSecond) {
  std::map<std::string, size_t> folders;  // with the length of their alarms: long ones are cut in the list
  for (const size_t length : {100, 150'000}) {
    const std::string folder = server_->AddFolder("Alarms " + std::to_string(length));
    folders[folder] = length;
    // These two differ in their subject alone; sender, second and text are the same. One is then
    // removed without a word, and the other must not be taken for it when the folder starts over.
    for (const char* const subject : {"gone", "here"}) {
      server_->Deliver(folder, std::string("From: alarm@example.org\r\nSubject: ") + subject +
                                   "\r\nDate: Mon, 02 Feb 2026 10:00:00 +0000\r\n\r\n" + std::string(length, 'a'));
    }
  }
  AddAccount();
  for (const auto& [folder, length] : folders) {
    EXPECT_THAT(List(folder), UnorderedElementsAre("gone!", "here!"));
    ASSERT_TRUE(test::RunUntil([&] {
      return std::ranges::all_of(client_->ReadStoredMails(account_, folder),
                                 [&](const auto& mail) { return mail->Size > static_cast<int64_t>(length); });
    }));
    server_->Remove(folder, "gone", false);
    client_->OnDb([&] { return storage::ForgetRemoteIds(storage::GetAccountStorage(account_), folder, 0); });
    EXPECT_THAT(List(folder), ElementsAre("here!"));
  }
}

TEST_F(StrictExchangeTest, AMailOfWhichTheServerTellsOnlyAChangeComes) {
  server_->Deliver("in", MakeMessage("old"));
  server_->Deliver("bin", MakeMessage("elsewhere"));
  AddAccount();
  List("in");
  List("bin");
  server_->Deliver("in", MakeMessage("unseen"));
  // Some servers count the mails of each folder, and the user changes one that has the same id there.
  const entity::MailMetaPtr elsewhere = Find("bin", "elsewhere").at(0);
  const auto hold = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Hold({elsewhere->LocalId});
  // The server counts through, so "old" is "m1", "elsewhere" is "m2" and "unseen" is "m3". With
  // this change two folders have a mail "m3", and the one in "bin" must not be taken for the
  // unknown one in "in".
  client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetRemoteId(elsewhere->LocalId, "m3"); });
  SyncMail::MarkFlagged({elsewhere});
  // Tells of a change to a mail that the client does not have. The listing has to go on and fetch
  // it, and it comes unread, as the server itself has it.
  TellRead({"m3"});
  EXPECT_THAT(List("in"), UnorderedElementsAre("old!", "unseen!"));

  TellRead({"m99"});  // it does not stop to speak of one that it does not have
  List("in");
  const size_t asked = server_->Requests("Sync").size();
  // Now "m3" is known and becomes read. "m99" was looked for in vain before, so it must not cause
  // another search: one request is all.
  TellRead({"m3", "m99"});
  EXPECT_THAT(List("in"), UnorderedElementsAre("old!", "unseen"));
  EXPECT_EQ(server_->Requests("Sync").size(), asked + 1);
}

TEST_F(StrictExchangeTest, AMailThatTheUserMovesBesideItsCopyIsThereTwice) {
  const std::string work = server_->AddFolder("Work");
  server_->Deliver("in", MakeMessage("same"));
  AddAccount();
  List("in");
  List(work);
  const entity::MailMetas mails = Find("in", "same");
  auto hold = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Hold({mails.at(0)->LocalId});
  MarkMoved(mails, work);
  server_->Deliver(work, MakeMessage("same"));
  // The server has the mail in both folders and the user's move is held. One mail is shown in
  // "work", as the client cannot tell yet whether the listed one is the result of that move. After
  // the release there are two.
  EXPECT_THAT(List(work), ElementsAre("same!")) << "it may be the moved one";
  hold.reset();
  EXPECT_TRUE(test::Becomes([&] { return List(work); }, ElementsAre("same!", "same!")));
  EXPECT_THAT(List("in"), IsEmpty());
}

// Some servers break down at a mail when they list it.
TEST_F(StrictExchangeTest, AMarkReachesItsMailThoughTheFolderCannotBeListed) {
  server_->Deliver("in", MakeMessage("mail"));
  AddAccount();
  List("in");
  // Meets the listing that the client makes before it sends a mark. The mark has to be sent all
  // the same, or one bad mail would block the changes of the whole folder.
  server_->AnswerNext("Sync", {500});
  SyncMail::MarkFlagged(Find("in", "mail"));
  EXPECT_TRUE(test::Becomes([&] { return server_->Subjects("in"); }, std::vector<std::string>{"mail!*"}));
}

TEST_F(StrictExchangeTest, AMarkFollowsTheMailThatAnotherDeviceMovesJustThen) {
  const std::string work = server_->AddFolder("Work");
  AddAccount();
  List(work);
  const auto move = [&](const std::string& subject) {
    server_->Remove("in", subject);
    server_->Deliver(work, MakeMessage(subject));
  };
  // In the first two cases the mail has already gone when the mark is sent, so the mark has to
  // follow it. In the third the server had the star before the move, and the moved mail comes
  // without it.
  for (const std::string subject : {"old folder first", "new folder first", "known there"}) {
    SCOPED_TRACE(subject);
    Receive("in", subject);
    if (subject != "known there") move(subject);
    Change("Sync", [&] { SyncMail::MarkFlagged(Find("in", subject)); });
    if (subject == "known there") {  // so the other device has taken the star away
      // With these listings the client learns that the server has the star. Its absence after the
      // move is then a change by the other device, and the mark must not be set again.
      for (int i = 0; i < 2; ++i) List("in");
      move(subject);
    }
    if (subject == "new folder first") List(work);
    EXPECT_TRUE(test::RunUntil([&] {
      List("in");
      return Find("in", subject).empty();
    }));
    List(work);
    // Gives a mark that follows by mistake the time to arrive before the check.
    if (subject == "known there") test::RunUntil([] { return false; }, 300);
    const std::string marked = subject + (subject == "known there" ? "!" : "!*");
    EXPECT_TRUE(test::Becomes([&] { return server_->Subjects(work); }, testing::Contains(marked)));
    EXPECT_THAT(Read(work), testing::Contains(marked));
  }
}

// Mails vanish from "in" without a word and appear in "work". On seeing the copy the client asks
// the server for single mails, and it may drop the old one only after a clear answer.
TEST_F(StrictExchangeTest, AMailThatHasLeftItsFolderWithoutAWordIsHereOnce) {
  const std::string work = server_->AddFolder("Work");
  std::vector<std::string> moved;
  for (int i = 0; i < 40; ++i) moved.push_back("moved" + std::to_string(i));
  for (const std::string& subject : moved) server_->Deliver("in", MakeMessage(subject));
  server_->Deliver("in", MakeMessage("twice"));
  AddAccount();
  List("in");
  List(work);
  const auto move = [&](const std::string& subject) {
    server_->Remove("in", subject, false);
    server_->Deliver(work, MakeMessage(subject));
  };
  const auto asked = [&] { return server_->Requests("ItemOperations").size(); };

  // No answer is no proof, so all 41 mails are still in "in", the 40 to be moved and "twice".
  server_->AnswerNext("ItemOperations", {503});
  move(moved[0]);
  EXPECT_THAT(List(work), ElementsAre(moved[0] + "!"));
  EXPECT_TRUE(test::Becomes(asked, 1));
  test::RunUntil([] { return false; }, 300);
  EXPECT_EQ(Read("in").size(), 41u) << "the server has said nothing";

  // The remaining 39 go too, while "twice" is copied and stays in "in". The server finds it there,
  // so it is kept in both places.
  std::for_each(moved.begin() + 1, moved.end(), move);
  server_->Deliver(work, MakeMessage("twice"));
  List(work);
  EXPECT_TRUE(test::Becomes([&] { return Read("in"); }, ElementsAre("twice!")));
  test::RunUntil([] { return false; }, 300);
  EXPECT_EQ(Read(work).size(), 41u);
  EXPECT_THAT(Read("in"), ElementsAre("twice!"));
  // Seven or more requests for these forty-odd mails would mean that they are not asked for in
  // groups.
  EXPECT_LE(asked(), 6u);

  // The server now finds no single mail, not even one that is in its place. That it does not find
  // the old one therefore proves nothing, and both mails stay; a fault for the whole command has
  // the same result.
  server_->SetFindsMails(false);
  for (const std::string subject : {"unfound", "unclear"}) {
    const size_t before = asked();
    as::WbxmlWriter fault;
    fault.Add("ItemOperations:ItemOperations", [&] { fault.Add("ItemOperations:Status", 3); });
    if (subject == "unclear") server_->AnswerNext("ItemOperations", {200, fault.Take()});
    for (const std::string& folder : {std::string("in"), work}) Receive(folder, subject);
    EXPECT_TRUE(test::Becomes(asked, before + 2));
    test::RunUntil([] { return false; }, 300);
    EXPECT_EQ(Find("in", subject).size() + Find(work, subject).size(), 2u) << "it has shown neither";
  }

  // The user has just changed the old one. It goes once the server has learnt that.
  server_->SetFindsMails(true);
  Receive("in", "changed");
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  std::shared_ptr<const void> hold = queue->Hold({Find("in", "changed").at(0)->LocalId});
  SyncMail::MarkFlagged(Find("in", "changed"));
  move("changed");
  const size_t known = asked();
  List(work);
  // The client has asked and may know that the old mail is gone, but the user's mark is still in
  // the queue. To drop the mail now would lose that mark, so it goes after the release.
  EXPECT_TRUE(test::Becomes(asked, known + 2));
  test::RunUntil([] { return false; }, 300);
  EXPECT_EQ(Find("in", "changed").size(), 1u);
  hold.reset();
  EXPECT_TRUE(test::RunUntil([&] {
    List(work);
    return Find("in", "changed").empty();
  }));
}

TEST_F(StrictExchangeTest, PingAsksForLessWhereARelayEndsLongRequests) {
  AddAccount();
  // The first request ends as if a relay had given up, so the second has to come with a shorter
  // interval. It gets no answer at all.
  for (const test::HttpAnswer& answer : {test::HttpAnswer{504}, kNoAnswer}) server_->AnswerNext("Ping", answer);
  ActiveSyncPing ping(account_);
  ping.Start();
  ASSERT_TRUE(test::RunUntil([&] { return server_->Requests("Ping").size() >= 2; }, 20'000));
  std::string first, second;
  server_->Requests("Ping")[0].Take("Ping:HeartbeatInterval", &first);
  server_->Requests("Ping")[1].Take("Ping:HeartbeatInterval", &second);
  EXPECT_LT(std::stoi(second), std::stoi(first));
}

TEST_F(StrictExchangeTest, PingGoesOnWhateverFoldersTheServerMakesUp) {
  AddAccount();
  as::WbxmlWriter news;
  news.Add("Ping:Ping", [&] {
    news.Add("Ping:Status", 2);
    news.Add("Ping:Folders", [&] {
      // None of these ids belongs to a folder of the account. The client has to get through them
      // and send its next request.
      for (int id = 0; id < 200'000; ++id) news.Add("Ping:Folder", id);
    });
  });
  server_->AnswerNext("Ping", {200, news.Take()});
  ActiveSyncPing ping(account_);
  ping.Start();
  EXPECT_TRUE(test::Becomes([&] { return server_->Requests("Ping").size(); }, testing::Ge(2)));
}

TEST_F(StrictExchangeTest, PingDoesWhatItsStatusAsksFor) {
  AddAccount();
  // Lays an answer with this status and one more value. Where a status needs no value, the default
  // stands in.
  const auto answer = [&](int status, as::Tag tag = "Ping:MaxFolders", int value = 1) {
    as::WbxmlWriter body;
    body.Add("Ping:Ping", [&] {
      body.Add("Ping:Status", status);
      body.Add(tag, value);
    });
    server_->AnswerNext("Ping", {200, body.Take()});
  };
  const auto pings = [&] { return server_->Requests("Ping"); };
  const size_t folder_syncs = server_->Requests("FolderSync").size();
  // Request 1 is told another interval, 2 to list the folders anew, 3 to 8 get a status that comes
  // back at once, and 9 is told an error. So nine requests are expected, if the client stops after
  // the last.
  answer(5, "Ping:HeartbeatInterval", 120);
  answer(7);
  for (int i = 0; i < 6; ++i) answer(1);  // at once, again and again: not a reason to ask without end
  answer(8);
  ActiveSyncPing ping(account_);
  ping.Start();
  ASSERT_TRUE(test::Becomes([&] { return pings().size(); }, testing::Ge(3)));
  // One listing of the folders has been made before the third request, and the answers after it
  // have caused no other.
  EXPECT_EQ(server_->Requests("FolderSync").size(), folder_syncs + 1);
  std::string interval;
  pings()[1].Take("Ping:HeartbeatInterval", &interval);
  EXPECT_EQ(interval, "120");
  // The server may not have kept the folders from a request that it turned down, so the next one
  // has to name them again.
  EXPECT_TRUE(pings()[1].Find("Ping:Folders"));
  test::RunUntil([] { return false; }, 1500);
  // The six quick answers must slow the client down: after 1.5 seconds it may not have got to the
  // ninth request yet. It still gets there later, and after that the number stays at nine.
  EXPECT_LE(pings().size(), 8u);
  ASSERT_TRUE(test::Becomes([&] { return pings().size(); }, 9));
  test::RunUntil([] { return false; }, 1500);
  EXPECT_EQ(pings().size(), 9u);
}

}  // namespace
}  // namespace qx
