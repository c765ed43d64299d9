/*
 * Follows forwarding rules from the arrival of a mail to the copy that an SMTP server receives,
 * over IMAP and POP3. The tests set rules, choose the outgoing server with SendThrough, let mails
 * in, wait until no job is left, and compare the subjects that reached the sink with what the
 * folders hold. In between they swap the server, restart or kill the client, or move mails, to
 * show that jobs outlive this, that a mail is deleted only after its copy was accepted, and that
 * copies do not go round in circles.
 */
#include <atomic>
#include <list>
#include <random>

#include "engine/accounts/account_life_span.h"
#include "engine/rules/automator_cache.h"
#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "protocol/mime/message_header.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/rules/rules_fixture.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using test::MakeRule;

constexpr const char* kCarl = "carl@example.com";

std::string GetField(const std::string& message, const char* name) {
  mime::MessageHeader header;
  header.Parse(message);
  const std::string value(header.Get(name));
  // For a value without any text the search gives npos, and substr would throw out_of_range; the
  // min turns it into the length, so the result is "".
  return value.substr(std::min(value.find_first_not_of(' '), value.size()));
}

// An SMTP server that has one answer of its own; "": it hangs up.
class FussyServer {
 public:
  FussyServer(std::string command, std::string answer) : command_(std::move(command)), answer_(std::move(answer)) {}
  uint16_t port() const { return server_.port(); }
  int asked() const { return asked_; }

 private:
  void Talk(test::Peer& peer) {
    peer.Write("220 fussy\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      if (line == "DATA") {
        peer.Write("354 go\r\n");
        // One read may end anywhere in the mail, so the parts are joined until the closing dot
        // line stands at the end; an empty read ends the talk.
        for (std::string data, part; !data.ends_with("\r\n.\r\n"); data += part) {
          if ((part = peer.Read()).empty()) return;
        }
        // The end of the data counts as a command named ".", so a server made with "." has its say
        // where the mail would be confirmed. With the answer "" it hangs up there, after taking
        // the whole mail.
        line = ".";
      }
      const bool is_it = line.starts_with(command_);
      asked_ += is_it;
      if (is_it && answer_.empty()) return;
      peer.Write((is_it ? answer_ : "250 ok") + "\r\n");
    }
  }

  const std::string command_, answer_;
  std::atomic<int> asked_ = 0;
  // Has to stay the last member: its handler uses the strings and the counter, which are thus
  // built before it and destroyed after it.
  const test::Server server_{[this](test::Peer& peer) { Talk(peer); }};
};

class ForwardingFixture : public RulesFixture {
 protected:
  // Zero jobs is also the state before a mail has made its job, so the mail must have been
  // received by the time of this call.
  void AwaitJobs() {
    EXPECT_TRUE(test::Becomes([this] { return CountJobs(); }, 0, kPatience));
  }
  // A multiset keeps equal subjects apart, so a mail that was sent twice shows up twice.
  std::multiset<std::string> GetForwarded() const {
    std::multiset<std::string> subjects;
    for (const test::ReceivedMail& mail : sink_.mails()) subjects.insert(GetField(mail.data, "Subject"));
    return subjects;
  }

  const test::SmtpServer sink_;
};

// True: POP3.
class ForwardingTest : public ForwardingFixture, public testing::WithParamInterface<bool> {
 protected:
  ForwardingTest() {
    GetParam() ? StartPOP() : Start("");
    SendThrough(sink_.smtp_port());
  }
};
INSTANTIATE_TEST_SUITE_P(, ForwardingTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "POP3" : "IMAP"; });

TEST_P(ForwardingTest, GoesToTheFirstReceiverAndNeverRound) {
  // Of two receivers only the first gets a copy. The second rule names Anna's own address, in
  // other letter case: its mail is neither sent nor deleted, which is why "own" is still in the
  // inbox below.
  SetRules({MakeRule("f", {{kRuleForward, "Carl <carl@example.com>, dora@example.com"}}),
            MakeRule("own", {{kRuleForwardAndDelete, "Anna@example.org"}})});
  server_.Deliver(kUser, "INBOX",
                  "Disposition-Notification-To: bert@example.org,\r\n boss@example.org\r\nFrom: bert@example.org\r\n"
                  "Cc: boss@example.org\r\nSubject: f\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n"
                  "--b\r\n\r\nHello\r\n--b\r\nContent-Type: application/pdf; name=a.pdf\r\n"
                  "Content-Disposition: attachment\r\nContent-Transfer-Encoding: base64\r\n\r\nJVBERi0x\r\n--b--\r\n");
  Receive({"a", "own"});
  AwaitJobs();
  ASSERT_EQ(sink_.mails().size(), 1u);
  const test::ReceivedMail sent = sink_.mails().front();
  EXPECT_EQ(sent.sender, kUser);
  EXPECT_EQ(sent.recipients, std::vector<std::string>{kCarl});
  // Over POP3 the copy names the account itself in From, over IMAP it keeps the original author.
  EXPECT_TRUE(GetField(sent.data, "From").contains(GetParam() ? kUser : "bert@example.org")) << sent.data;
  EXPECT_TRUE(sent.data.contains("JVBERi0x") && !sent.data.contains("Disposition-Notification-To")) << sent.data;
  EXPECT_EQ(Stored(inbox_), "a f own");

  // Three mails whose subjects fit the rule "f" but must not be forwarded: the copy coming back, a
  // bounce that quotes it, and an automatic reply. The ordinary "f2" after them shows that the
  // rule still works.
  server_.Deliver(kUser, "INBOX", sent.data);  // Carl forwards to Anna
  server_.Deliver(kUser, "INBOX", "From: daemon@example.com\r\nSubject: failure\r\n\r\nUndeliverable:\r\n" + sent.data);
  server_.Deliver(kUser, "INBOX",
                  "From: carl@example.com\r\nSubject: Re: f\r\nAuto-Submitted: auto-replied\r\n\r\nOK\r\n");
  Receive({"f2"});
  AwaitJobs();
  EXPECT_EQ(GetForwarded(), (std::multiset<std::string>{"f", "f2"}));
}

TEST_P(ForwardingTest, WaitsForItsServerAndDeletesOnlyThen) {
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}})});
  // Takes the connection and drops it without a greeting, so the job fails after connecting and
  // the mail has to stay.
  const test::Server away([](test::Peer&) {});
  SendThrough(away.port());
  Receive({"f1"});
  EXPECT_TRUE(test::RunUntil([&] { return away.connections() > 0; }, kPatience));
  EXPECT_EQ(Stored(inbox_), "f1");
  SendThrough(sink_.smtp_port());
  AwaitJobs();  // tried again by itself

  SendThrough(kNobodyListens);
  Receive({"f2", "f3"});
  // The jobs of f2 and f3 must come back from storage, as no mail arrives after this that could
  // make them anew.
  Restart();
  EXPECT_EQ(Stored(inbox_), "f2 f3");
  SendThrough(sink_.smtp_port());
  client_->StartBackgroundWorks();
  AwaitJobs();
  Settle();
  EXPECT_EQ(GetForwarded(), (std::multiset<std::string>{"f1", "f2", "f3"}));
  EXPECT_EQ(Stored(inbox_) + "|" + Stored(trash_), "|f1 f2 f3");
  // Over POP3 the deletion is local and the server keeps its three mails; over IMAP they are moved
  // to the server's Trash as well.
  EXPECT_EQ(server_.ReadMails(kUser, GetParam() ? "INBOX" : "Trash").size(), 3u);
}

class IMAPForwardingTest : public ForwardingFixture {
 protected:
  IMAPForwardingTest() { Start(""); }
};

TEST_F(IMAPForwardingTest, ARefusedOrNeverConfirmedMailStays) {
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}})});
  // A 550 is final, so one attempt ends the job. The mute server takes the mail but never confirms
  // it; that is tried twice, then given up. In both cases the mail is kept, although the rule says
  // to delete it.
  const FussyServer strict("RCPT", "550 5.1.1 Unknown user"), mute(".", "");
  SendThrough(strict.port());
  Receive({"f1"});
  AwaitJobs();
  EXPECT_EQ(strict.asked(), 1);
  SendThrough(mute.port());
  Receive({"f2"});
  AwaitJobs();
  EXPECT_EQ(mute.asked(), 2);
  EXPECT_EQ(Stored("INBOX"), "f1 f2");
}

TEST_F(IMAPForwardingTest, APassingRefusalIsTriedAgainForSomeDays) {
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}})});
  const FussyServer busy("RCPT", "451 4.7.1 Too many mails, try again later");
  SendThrough(busy.port());
  const auto old = std::make_shared<entity::MailMeta>(*client_->ReadStoredMails(account_, "Work").at(0));
  // Six days are 518,400,000 ms, which still fits an int. At that age a passing refusal is no
  // longer waited out: the job ends after one attempt.
  old->LocalReceivedDate = platform::NowMs() - 6 * 24 * 3600 * 1000;
  ASSERT_TRUE(client_->OnDb([&] {  // only a new row takes that date
    storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
    // The exchange hands the old id to DeleteMail and leaves 0 behind, so the insert that follows
    // gets a mail without an id.
    if (!storage->DeleteMail(std::exchange(old->LocalId, 0)) || !storage->mailmeta_provider()->InsertMailMetas({old})) {
      return false;
    }
    std::vector jobs{MakeForwardJob(*old, {.receiver = kCarl, .deleted = true})};
    return storage->automator_provider()->Save(&jobs);
  }));
  // The job was written straight to storage, past the rules, so the account has to be told to look
  // for it.
  AutomatorCache::Kick(account_);
  AwaitJobs();
  EXPECT_EQ(busy.asked(), 1);

  Receive({"f-new"});
  // The old mail accounts for the first attempt, so a count above 1 means that f-new was refused
  // too. It stays queued and goes out once the server is changed.
  EXPECT_TRUE(test::Becomes([&] { return busy.asked(); }, testing::Gt(1), kPatience));
  SendThrough(sink_.smtp_port());
  AwaitJobs();
  EXPECT_EQ(GetForwarded(), std::multiset<std::string>{"f-new"});
  EXPECT_EQ(Stored("Work") + "|" + Stored("Trash"), "w.|f-new");
}

TEST_F(IMAPForwardingTest, FindsTheMailWhereItIsByThenAndSendsItOnce) {
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}})});
  SendThrough(kNobodyListens);
  Receive({"f-moved", "f-deleted", "f-rebuilt"});
  Change("INBOX", "f-moved", "Work");
  Change("INBOX", "f-deleted", "delete");
  Settle();
  // The client must be gone before the folder is rebuilt, so that it meets the change only at its
  // next start, with the jobs still waiting.
  client_.reset();
  server_.RebuildFolder(kUser, "INBOX");
  Restart();
  SendThrough(sink_.smtp_port());
  client_->StartBackgroundWorks();
  AwaitJobs();
  const std::multiset<std::string> once{"f-moved", "f-rebuilt"};
  EXPECT_EQ(GetForwarded(), once);
  EXPECT_EQ(Stored("Work") + "|" + Stored("Trash"), "f-moved w.|f-rebuilt");  // what the user has filed stays

  // Back in the inbox, f-moved fits the rule again, yet no second copy may go out.
  MoveAllOnServer("Work", "INBOX");
  EXPECT_TRUE(test::RunUntil([this] { return List("INBOX"), Stored("INBOX").contains("f-moved"); }, kPatience));
  AwaitJobs();
  EXPECT_EQ(GetForwarded(), once);
}

TEST_F(IMAPForwardingTest, AJobGoesAndComesBackWithItsAccount) {
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}})});
  const auto removed = client_->Expect<std::function<void(bool)>>(),
             back = client_->Expect<std::function<void(bool)>>();
  // Copied before the removal, because DoActive needs the login afterwards.
  const auto login = std::make_shared<entity::AccountConfig>(*cache::GetAccountConfig(account_));
  {
    // Sends no greeting and waits for a line, so the sending is still under way when the account
    // is removed.
    const test::Server silent([](test::Peer& peer) { peer.ReadLine(); });
    SendThrough(silent.port());
    Receive({"f"});
    EXPECT_TRUE(test::RunUntil([&] { return silent.connections() > 0; }, kPatience));
    AccountLifeSpan::DoRemove(account_, false, removed);
    removed.Wait();
  }
  AccountLifeSpan::DoActive(account_, back, login);  // the removal has forgotten its password
  back.Wait();
  SendThrough(sink_.smtp_port());
  AwaitJobs();
  EXPECT_EQ(GetForwarded(), std::multiset<std::string>{"f"});
  EXPECT_EQ(Stored("Trash"), "f");
}

TEST_F(IMAPForwardingTest, KillsLoseNothing) {
  // Makes 18 mails of each kind, and allows 18 + 6 = 24 copies at most in the check below.
  constexpr size_t kKills = 6, kMailsEach = 3;
  SendThrough(sink_.smtp_port());
  SetRules({MakeRule("f", {{kRuleForwardAndDelete, kCarl}}), MakeRule("m", {{kRuleRead}, {kRuleMove, "Work"}})});
  client_.reset();
  const auto work = [](test::Client& client) {
    // Has no end of its own: the process works in short turns and reports each as a step until it
    // is killed.
    for (client.StartBackgroundWorks();; client.TellStep()) test::RunUntil([] { return false; }, 10);
  };
  std::list<test::ClientProcess> processes;
  while (processes.size() < kKills) processes.emplace_back(profile_.path(), work, true);
  // The trace prints the seed when a check fails, so the same kill points can be drawn again.
  const unsigned seed = platform::Random64();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  std::set<std::string> to_forward, to_move{"w"};
  for (test::ClientProcess& process : processes) {
    for (size_t i = 0; i < kMailsEach; ++i) {
      // The size before the insert is the next free number: f0 to f2 for the first process, f15 to
      // f17 for the last.
      const std::string number = std::to_string(to_forward.size());
      Deliver(*to_forward.insert("f" + number).first);
      Deliver(*to_move.insert("m" + number).first);
    }
    process.LetGo();
    EXPECT_TRUE(process.WaitForSteps(1 + random() % 40));
    process.Kill();
  }

  Restart();
  client_->StartBackgroundWorks();
  // Comes before AwaitJobs, which would be content with zero jobs while the last mails are not yet
  // listed.
  List("INBOX");
  AwaitJobs();
  Settle();
  const std::multiset<std::string> forwarded = GetForwarded();
  // As a set, repeated copies fall together, so this asks only that none is missing; the next
  // check limits the repeats.
  EXPECT_EQ(std::set(forwarded.begin(), forwarded.end()), to_forward);
  EXPECT_LE(forwarded.size(), to_forward.size() + kKills);  // one whose confirmation died with the client
  for (const auto& [mailbox, wanted] :
       {std::pair("INBOX", std::set<std::string>()), {"Trash", to_forward}, {"Work", to_move}}) {
    // The client's storage and the server must agree, so a move that was only done on one side
    // fails here.
    std::set<std::string> here, there;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, mailbox)) here.insert(mail->Subject);
    for (const std::string& message : server_.ReadMails(kUser, mailbox)) there.insert(GetField(message, "Subject"));
    EXPECT_EQ(here, wanted);
    EXPECT_EQ(there, wanted);
  }
}

}  // namespace
}  // namespace qx
