/*
 * Tests how the operation managers share out few sessions among many operations: by priority, with
 * cancelling, on a server that refuses logins, and at shutdown. SlowServer holds back the answers
 * to searches until LetThrough, so a test decides which sessions are busy while others wait. The
 * fixture keeps an answer for each search it starts, and ExpectAllAnsweredOnce opens the gate and
 * checks that none is lost or doubled.
 */
#include "protocol/base/operation_manager.h"

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/smtp/smtp_operations.h"
#include "tests/protocol/imap/scripted_imap.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using test::Peer;
using test::ScriptedIMAP;
using testing::ElementsAre;

// Answers searches only when it is told to, in the order in which they came.
class SlowServer {
 public:
  // Frees searches that still wait in Answer, since otherwise the server's end could wait for them
  // forever.
  ~SlowServer() { LetThrough(1000); }
  SessionInfoPtr Info() const {
    return std::make_shared<IMAPSessionInfo>("127.0.0.1", "anna", "secret", entity::ConnectionSecurity::Clear,
                                             server_.port());
  }
  void LetThrough(int searches) {
    std::lock_guard guard(lock_);
    let_through_ += searches;
    gate_.notify_all();
  }
  std::vector<std::string> searches() const {  // what for, in the order in which they came
    std::vector<std::string> words;
    for (const std::string& line : server_.heard()) {
      if (line.starts_with("UID SEARCH")) words.push_back(line.substr(line.rfind(' ') + 1));
    }
    return words;
  }
  std::atomic<int> free_sessions = 100;

 private:
  std::string Answer(const std::string& command) {
    // Each login uses up one place and none is given back: with free_sessions at 1, the first
    // login succeeds and all later ones are refused.
    if (command.starts_with("LOGIN") && --free_sessions < 0) return "$ NO [UNAVAILABLE] too many\r\n";
    if (command == "NOOP") return "$ OK\r\n";
    if (!command.starts_with("UID SEARCH")) return "";
    std::unique_lock guard(lock_);
    // The number is drawn once, when the lambda is made, and still under the lock. With
    // let_through_ at 1, search 0 passes and search 1 waits on. Drawing it inside the condition
    // would give a new number at each waking.
    gate_.wait(guard, [this, number = came_++] { return number < let_through_; });
    return "* SEARCH 1\r\n$ OK\r\n";
  }
  std::mutex lock_;
  std::condition_variable gate_;
  int came_ = 0, let_through_ = 0;
  // Declared last, so it is destroyed first, while the lock, the gate and the counters its
  // callback uses still exist.
  ScriptedIMAP server_{[this](const std::string& command, Peer&) { return Answer(command); }};
};

class OperationManagerTest : public test::SessionTest {
 protected:
  auto StartSearch(const std::string& word, int priority) {
    last_ = std::make_shared<IMAPSearchOperation>(server_.Info(), priority);
    last_->SetExpression({.kind = IMAPSearchExpression::From, .word = word});
    answers_.push_back(Start<UidResult>(last_));
    return answers_.back();
  }
  // And no more come for a while.
  bool WaitForSearches(size_t count) {
    // Waits for the count to be reached and then 50 ms longer, so that a search too many is
    // noticed as well.
    return test::RunUntil([&] { return server_.searches().size() >= count; }) &&
           !test::RunUntil([&] { return server_.searches().size() > count; }, 50);
  }
  void ExpectAllAnsweredOnce() {
    server_.LetThrough(100);
    EXPECT_TRUE(test::RunUntil([&] { return std::ranges::all_of(answers_, [](auto& a) { return a->count > 0; }); }));
    for (const auto& answer : answers_) EXPECT_EQ(answer->count, 1);
  }
  SlowServer server_;
  std::shared_ptr<IMAPSearchOperation> last_;
  std::vector<std::shared_ptr<test::Answer<UidResult>>> answers_;
};

TEST_F(OperationManagerTest, TheUserGoesBeforeTheBackground) {
  for (const char* word : {"a", "b", "c"}) StartSearch(word, 1);
  EXPECT_TRUE(WaitForSearches(2));  // one session is left for the user
  StartSearch("user", 2);
  EXPECT_TRUE(WaitForSearches(3));
  StartSearch("later", 2);
  StartSearch("hurried", 0);
  RunOperationProxy proxy(0);
  EXPECT_FALSE(proxy.RaisePriority(3));
  // Moves "hurried" from 0 to 3 and so ahead of "later". The same call again returns false, as it
  // raises nothing.
  EXPECT_TRUE(GetIMAPOperationManager()->RaisePriority(last_id_, 3));
  EXPECT_FALSE(GetIMAPOperationManager()->RaisePriority(last_id_, 3));
  for (const char* next : {"\"hurried\"", "\"later\"", "\"c\""}) {
    const size_t count = server_.searches().size();
    // Lets the oldest held search finish, which frees one session for the next in the queue. The
    // order is then by priority: 3, 2 and last 1, although "c" came first.
    server_.LetThrough(1);
    EXPECT_TRUE(WaitForSearches(count + 1));
    EXPECT_EQ(server_.searches().back(), next);
  }
  ExpectAllAnsweredOnce();
  EXPECT_FALSE(GetIMAPOperationManager()->RaisePriority(last_id_, 4));
}

TEST_F(OperationManagerTest, CancelledWhereverItIs) {
  const auto running = StartSearch("running", 2);
  const auto operation = last_;
  EXPECT_TRUE(WaitForSearches(1));
  StartSearch("a", 2);
  StartSearch("b", 2);
  EXPECT_TRUE(WaitForSearches(3));
  const auto waiting = StartSearch("waiting", 2);
  // The waiting one goes first, while all three sessions are taken. Cancelling the running one
  // before could free a session and start it.
  last_->Cancel();
  operation->Cancel();
  EXPECT_TRUE(test::RunUntil([&] { return waiting->count > 0 && running->count > 0; }));
  EXPECT_EQ(waiting->code, ErrorCode::Cancelled);
  EXPECT_EQ(running->code, ErrorCode::Cancelled);

  auto early = std::make_shared<IMAPSearchOperation>(server_.Info(), 2);
  early->Cancel();
  EXPECT_EQ(Run(early).code, ErrorCode::Cancelled);
  ExpectAllAnsweredOnce();
  EXPECT_EQ(answers_[1]->code, ErrorCode::None);
  // Checked by the second ExpectAllAnsweredOnce, which would find a count of 2 if this gave
  // another answer.
  operation->Cancel();  // too late, harmless
  EXPECT_EQ(StartSearch("again", 2)->count, 0);
  ExpectAllAnsweredOnce();
  EXPECT_EQ(answers_.back()->code, ErrorCode::None);
}

TEST_F(OperationManagerTest, AServerThatTakesFewerSessionsGetsFewer) {
  server_.free_sessions = 1;
  EXPECT_EQ(GetIMAPOperationManager()->CountBackgroundSessions(*server_.Info()), 2);
  for (const char* word : {"a", "b", "c", "d"}) StartSearch(word, 2);
  EXPECT_TRUE(WaitForSearches(1));
  ExpectAllAnsweredOnce();
  // The operations whose logins were refused must not fail with them, but wait for the one session
  // that works.
  for (const auto& answer : answers_) EXPECT_EQ(answer->code, ErrorCode::None) << answer->text;
  EXPECT_EQ(GetIMAPOperationManager()->CountBackgroundSessions(*server_.Info()), 1);
}

TEST_F(OperationManagerTest, TheEndAnswersEverything) {
  for (const char* word : {"a", "b", "c", "d"}) StartSearch(word, 2);
  EXPECT_TRUE(WaitForSearches(3));
  const int64_t begin = platform::TicksMs();
  // The server answers none of the three running searches here, so the end must not wait for it.
  AsyncMailOperationManager::Shutdown();
  EXPECT_LT(platform::TicksMs() - begin, 2000);
  StartSearch("too late", 3);
  EXPECT_TRUE(test::RunUntil([&] { return std::ranges::all_of(answers_, [](auto& a) { return a->count > 0; }); }));
  for (const auto& answer : answers_) EXPECT_EQ(answer->code, ErrorCode::Cancelled);
}

TEST_F(OperationManagerTest, TheEndWaitsForMailsThatAreBeingSent) {
  std::atomic<bool> sent = false;
  test::Server server([&](Peer& peer) {
    peer.Write("220 hi\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      // Makes sure that the mail is still on its way when Shutdown is called.
      if (line == "DATA") std::this_thread::sleep_for(std::chrono::milliseconds(300));
      if (line == ".") sent = true;
      if (line == "DATA" || line == "." || line.find(' ') != line.npos || line == "QUIT") {
        peer.Write(line == "DATA" ? "354 go\r\n" : "250 ok\r\n");
      }
    }
  });
  auto operation = std::make_shared<SMTPSendOperation>(
      std::make_shared<SMTPSessionInfo>("127.0.0.1", "", "", entity::ConnectionSecurity::Clear, server.port()), 2);
  // Has neither a space nor an empty line, because the server above would answer the one like a
  // command and stop reading at the other.
  operation->SetMessage(std::make_shared<std::string>("Subject:x\r\n"));
  operation->SetSender({"", "a@mail.test"});
  operation->SetRecipients({{"", "b@mail.test"}});
  manager_ = GetSMTPOperationManager();
  const auto answer = Start<SendResult>(operation);
  AsyncMailOperationManager::Shutdown();
  // Checked without waiting: the mail must be through when Shutdown returns. Only the answer may
  // arrive later.
  EXPECT_TRUE(sent);
  EXPECT_TRUE(test::RunUntil([&] { return answer->count > 0; }));
  EXPECT_EQ(answer->code, ErrorCode::None) << answer->text;
}

}  // namespace
}  // namespace mail
