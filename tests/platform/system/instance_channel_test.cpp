/*
 * Checks how a later start of a program hands a text to the copy that is already running, over a
 * Unix socket in the runtime folder. `Send` has three outcomes: no value when nobody listens,
 * otherwise true or false. `Copy` runs a listener on a second thread of this process, while the
 * tests about crashes and races fork real processes. Forked children report through pipes and exit
 * codes, because a gtest failure recorded in a child does not reach the parent.
 */
#include "platform/system/instance_channel.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

class InstanceChannelTest : public testing::Test {
 protected:
  void SetUp() override { setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1); }

  // Its loop runs on a thread of its own, so that this one can send.
  struct Copy {
    // Returns only after `Listen` has run, because `ready` is set last; from then on `listens` can
    // be read. The lambda keeps `this`, so a copy must stay where it was built.
    explicit Copy(std::function<bool(const std::string&)> received) : thread("copy", Thread::kQueue) {
      thread.Start([this, received = std::move(received)] {
        channel = std::make_unique<InstanceChannel>();
        listens = channel->Listen("Test", received);
        ready = true;
      });
      while (!ready) usleep(100);
    }
    ~Copy() {
      // The channel is torn down on the thread that made it. `thread` is the last member and so is
      // destroyed first, while the channel and the flags its tasks use still exist.
      thread.runner()->Post([this] { channel.reset(); });
    }
    std::unique_ptr<InstanceChannel> channel;
    std::atomic<bool> ready = false, listens = false;
    Thread thread;
  };

  test::TemporaryFolder folder_;
};

TEST_F(InstanceChannelTest, TextsReachTheRunningCopyAndItsAnswerComesBack) {
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), std::nullopt);
  // 1 << 20 is 1048576 bytes, the longest text accepted here: one byte more is refused below. The
  // zero byte shows that a length, not a terminator, decides where the text ends.
  std::string large(1 << 20, 'x');
  large[5] = '\0';
  {
    std::vector<std::string> texts;
    Copy copy([&](const std::string& text) {
      texts.push_back(text);
      return !text.empty();
    });
    EXPECT_TRUE(copy.listens);
    EXPECT_FALSE(Copy([](const std::string&) { return true; }).listens);
    EXPECT_EQ(InstanceChannel::Send("Test", large), true);
    // This false is the handler's own answer to an empty text. The next false comes without the
    // handler being called, since `texts` ends up with two entries.
    EXPECT_EQ(InstanceChannel::Send("Test", ""), false);
    EXPECT_EQ(InstanceChannel::Send("Test", large + "x"), false);
    EXPECT_EQ(InstanceChannel::Send("Other", "x"), std::nullopt);
    EXPECT_EQ(texts, (std::vector<std::string>{large, ""}));
  }
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), std::nullopt);
}

// Both start as the launcher does: send, and when nobody is there become the running copy.
TEST_F(InstanceChannelTest, AForgedLengthIsRefusedAndTheNextSenderHeard) {
  std::atomic<int> heard = 0;
  const Copy copy([&](const std::string&) { return ++heard > 0; });
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  (folder_ / "Test.socket").copy(address.sun_path, sizeof address.sun_path - 1);
  // Three lengths are out of range. 100 is plausible, but only 4 of the 8 bytes sent are text, so
  // the listener meets the end of the stream too early.
  for (const int32_t length : {-1, INT32_MIN, INT32_MAX, 100}) {
    const int peer = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(connect(peer, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const int32_t message[] = {length, 0};
    EXPECT_EQ(send(peer, message, sizeof message, MSG_NOSIGNAL), 8);
    shutdown(peer, SHUT_WR);
    char answer = 0;
    EXPECT_LE(recv(peer, &answer, 1, 0), 0) << length;
    close(peer);
  }
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), true);
  EXPECT_EQ(heard, 1);
}

TEST_F(InstanceChannelTest, OneOfManyThatStartAtOnceWins) {
  constexpr int kCopies = 8;
  // Serves as a starting gun: `read` blocks until the last write end is closed. Each child
  // therefore closes its own copy, and the parent closes its own once all are forked.
  int start[2];
  ASSERT_EQ(pipe(start), 0);
  std::vector<pid_t> copies;
  for (int i = 0; i < kCopies; ++i) {
    copies.push_back(fork());
    if (copies.back() != 0) continue;
    char byte;
    close(start[1]);
    while (read(start[0], &byte, 1) > 0) {
    }
    const std::string text = std::to_string(i);
    // Any answer, true or false, means that another copy runs. `_exit` keeps a child from going on
    // into the parent's remaining tests.
    if (InstanceChannel::Send("Test", text)) _exit(1);
    PlainLoop loop;
    InstanceChannel channel;
    std::set<std::string> senders;
    const bool listens =
        channel.Listen("Test", [&](const std::string& sender) { return senders.insert(sender).second; });
    // Another copy may have won between this one's `Send` and its `Listen`, so the loser sends
    // once more.
    if (!listens) _exit(InstanceChannel::Send("Test", text) == true ? 1 : 2);
    _exit(test::RunUntil([&] { return senders.size() == kCopies - 1; }) ? 0 : 3);
  }
  close(start[0]);
  close(start[1]);
  std::multiset<int> results;
  for (pid_t copy : copies) {
    int status = 0;
    waitpid(copy, &status, 0);
    results.insert(WIFEXITED(status) ? WEXITSTATUS(status) : -1);
  }
  EXPECT_EQ(results, (std::multiset<int>{0, 1, 1, 1, 1, 1, 1, 1}));
}

TEST_F(InstanceChannelTest, ACrashedCopyIsReplaced) {
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t crashing = fork();
  if (crashing == 0) {
    PlainLoop loop;
    InstanceChannel channel;
    const char listens = channel.Listen("Test", [](const std::string&) { return true; });
    if (write(ready[1], &listens, 1) != 1) _exit(1);
    for (;;) pause();
  }
  char listens = 0;
  ASSERT_EQ(read(ready[0], &listens, 1), 1);
  EXPECT_TRUE(listens);
  PlainLoop loop;
  EXPECT_FALSE(InstanceChannel().Listen("Test", [](const std::string&) { return true; }));
  kill(crashing, SIGKILL);
  waitpid(crashing, nullptr, 0);
  // SIGKILL gives the child no chance to remove its socket file, so the two calls below have to
  // cope with a stale one.
  EXPECT_TRUE(std::filesystem::exists(folder_ / "Test.socket"));
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), std::nullopt);
  EXPECT_TRUE(InstanceChannel().Listen("Test", [](const std::string&) { return true; }));
}

// A killed process keeps its files while one of its threads waits for a busy disk; here another process does.
TEST_F(InstanceChannelTest, AKilledCopyThatIsNotYetGoneIsWaitedFor) {
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t killed = fork();
  if (killed == 0) {
    PlainLoop loop;
    InstanceChannel channel;
    const bool listens = channel.Listen("Test", [](const std::string&) { return true; });
    // The grandchild inherits the open descriptors and keeps them for six seconds, so after the
    // kill the socket is still open with nobody to answer. `Send` must then report no value, not
    // the false of a busy copy.
    const pid_t rest = fork();
    if (rest == 0) {
      sleep(6);
      _exit(0);
    }
    if (write(ready[1], &listens, 1) != 1) _exit(1);
    for (;;) pause();
  }
  bool listens = false;
  ASSERT_EQ(read(ready[0], &listens, 1), 1);
  EXPECT_TRUE(listens);
  kill(killed, SIGKILL);
  waitpid(killed, nullptr, 0);
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), std::nullopt);
}

TEST_F(InstanceChannelTest, ABusyCopyIsNotWaitedForLong) {
  std::atomic<bool> busy = true;
  Copy copy([&](const std::string&) {
    while (busy) usleep(1000);
    return true;
  });
  const int64_t begin = TicksMs();
  EXPECT_EQ(InstanceChannel::Send("Test", "x"), false);
  EXPECT_LT(TicksMs() - begin, 8000);
  // Without this the handler would never return and the copy's thread could not finish.
  busy = false;
}

TEST_F(InstanceChannelTest, AnotherUserIsRefused) {
  if (geteuid() != 0) GTEST_SKIP() << "needs the right to become another user";
  Copy copy([](const std::string&) {
    ADD_FAILURE();
    return true;
  });
  // Somebody was careless with the rights.
  chmod(folder_.path().c_str(), 0755);
  // With these rights the file system lets the stranger connect, so the refusal has to come from
  // the channel itself.
  ASSERT_EQ(chmod((folder_ / "Test.socket").c_str(), 0666), 0);
  const pid_t stranger = fork();
  if (stranger == 0) {
    if (setuid(65534) != 0) _exit(2);
    const int peer = socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un address = {AF_UNIX, {}};
    (folder_ / "Test.socket").copy(address.sun_path, sizeof address.sun_path);
    if (connect(peer, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) _exit(3);
    const char message[] = {1, 0, 0, 0, 'x'};
    char answer;
    if (send(peer, message, sizeof message, MSG_NOSIGNAL) < 0 && errno != EPIPE) _exit(4);
    _exit(recv(peer, &answer, 1, 0) > 0 ? 5 : 0);
  }
  int status = 0;
  waitpid(stranger, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace platform
