#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <semaphore>

#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "platform/sockets/adapters.h"
#include "platform/sockets/network_monitor.h"
#include "platform/sockets/tcp_stream.h"
#include "tests/peers/server.h"
#include "tests/support/becomes.h"

namespace platform {
namespace {

using test::Peer;
using test::Server;

class TcpStreamTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(thread_.Start()); }
  void OnThread(Task task) {
    std::binary_semaphore done(0);
    ASSERT_TRUE(thread_.runner()->Post([&] {
      task();
      done.release();
    }));
    done.acquire();
  }
  // Until nothing has moved for ten seconds.
  testing::AssertionResult WaitFor(std::atomic<int>& value, int wanted) {
    size_t seen = 0;
    for (int64_t end = TicksMs() + 10000; TicksMs() < end; usleep(1000)) {
      if (value == wanted) return testing::AssertionSuccess();
      if (const size_t now = moved_; std::exchange(seen, now) != now) end = TicksMs() + 10000;
    }
    return testing::AssertionFailure() << "it is " << value << ", not " << wanted;
  }
  std::atomic<size_t> moved_ = 0;  // bytes, in both directions
  Thread thread_{"mail", Thread::kIo};
};

TEST_F(TcpStreamTest, CarriesBothWays) {
  const std::string much(20 << 20, 'm');
  Server server([&](Peer& peer) {
    std::string all;
    for (std::string piece = "-"; !piece.empty(); moved_ += piece.size()) {
      piece = peer.ReadExactly(std::min(much.size() - all.size(), size_t{1} << 20));
      all += piece;
    }
    peer.Write(all);
  });
  auto stream = std::make_unique<TcpStream>();
  std::atomic<int> steps = 0;
  size_t received = 0;
  bool returned = false;
  OnThread([&] {
    stream->Connect("127.0.0.1", server.port(), [&](const std::string& error) {
      EXPECT_TRUE(returned);
      EXPECT_EQ(error, "");
      stream->StartReading([&](std::string_view data, const std::string& error) {
        EXPECT_EQ(error, "");
        received += data.size();
        moved_ += data.size();
        if (!data.empty()) return;
        ++steps;
        stream.reset();  // in its own callback
      });
      stream->Write(much.substr(0, 5), [&](const std::string& error) { steps += error.empty(); });
      stream->Write(much.substr(5), [&](const std::string& error) { steps += error.empty(); });
    });
    returned = true;
  });
  EXPECT_TRUE(WaitFor(steps, 3));
  EXPECT_EQ(received, much.size());
}

TEST_F(TcpStreamTest, SaysWhatWentWrongAndNothingAfterClose) {
  uint16_t free_port;
  {
    Server server([](Peer& peer) {
      peer.Read();
      peer.Reset();
    });
    TcpStream reset, closed;
    std::atomic<int> errors = 0;
    OnThread([&] {
      reset.Connect("127.0.0.1", server.port(), [&](const std::string&) {
        reset.StartReading([&](std::string_view data, const std::string& error) { errors += !error.empty(); });
        reset.Write("hello", {});
      });
      closed.Connect("127.0.0.1", server.port(), [](const std::string&) { ADD_FAILURE(); });
      closed.Write("hello", [](const std::string&) { ADD_FAILURE(); });
      closed.Close();
    });
    EXPECT_TRUE(WaitFor(errors, 1));
    OnThread([&] { reset.Close(); });
    free_port = server.port();
  }
  TcpStream refused, misnamed;
  std::atomic<int> errors = 0;
  OnThread([&] {
    refused.Connect("127.0.0.1", free_port, [&](const std::string& error) { errors += !error.empty(); });
    misnamed.Connect("localhost", free_port, [&](const std::string& error) { errors += !error.empty(); });
  });
  EXPECT_TRUE(WaitFor(errors, 2));
  // The thread ends first, the streams after it.
  thread_.StopSoon();
  thread_.Join();
}

TEST_F(TcpStreamTest, LeavesNothingWhenItsThreadEndsInATimer) {
  Server server([](Peer& peer) { peer.Read(); });
  TcpStream stream;
  auto held = std::make_shared<int>();
  const std::weak_ptr<int> left = held;
  std::binary_semaphore done(0);
  OnThread([&] {
    stream.Connect("127.0.0.1", server.port(), [&](const std::string&) {
      stream.StartReading([held = std::move(held)](std::string_view, const std::string&) {});
      TaskRunner::Current()->PostDelayed(20, [&] {
        thread_.StopSoon();  // the loop has been asleep
        done.release();
      });
    });
  });
  done.acquire();
  thread_.Join();
  stream.Close();
  EXPECT_TRUE(left.expired());
}

TEST(DnsTest, KnowsAddresses) {
  for (const char* text : {"127.0.0.1", "::1", "2001:db8::1"}) EXPECT_TRUE(IsIpAddress(text)) << text;
  for (const char* text : {"", "localhost", "127.0.0.1 ", "127.1", "[::1]"}) EXPECT_FALSE(IsIpAddress(text)) << text;
  PlainLoop loop;
  std::vector<HostAddress> found;
  ResolveHost("localhost", [&](std::vector<HostAddress> addresses) { found = std::move(addresses); });
  EXPECT_TRUE(test::RunUntil([&] { return !found.empty(); }));
  for (const HostAddress& address : found) EXPECT_EQ(address.text, address.is_ipv6 ? "::1" : "127.0.0.1");
}

// Answers each question with the same records.
class NameServer {
 public:
  NameServer(std::string records, char count, char code = '\0') : records_(std::move(records)), count_(count) {
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof(address);
    const auto any = reinterpret_cast<sockaddr*>(&address);
    if (bind(socket_, any, size) != 0 || getsockname(socket_, any, &size) != 0) abort();
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this, code] {
      char question[512];
      sockaddr_in from;
      socklen_t size = sizeof(from);
      const auto any = reinterpret_cast<sockaddr*>(&from);
      for (ssize_t count; (count = recvfrom(socket_, question, sizeof(question), 0, any, &size)) > 12;) {
        // The question ends with its name, type and class; what follows belongs to an extension.
        std::string answer(question, strlen(question + 12) + 12 + 5);
        answer.replace(2, 10, std::string{'\x81', static_cast<char>('\x80' + code), 0, 1, 0, count_, 0, 0, 0, 0});
        answer += records_;
        sendto(socket_, answer.data(), answer.size(), 0, any, size);
      }
    });
  }
  ~NameServer() {
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
  }
  uint16_t port() const { return port_; }

 private:
  const std::string records_;
  const char count_;
  const int socket_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  uint16_t port_ = 0;
  std::thread thread_;
};

TEST(DnsTest, SortsMailExchangers) {
  const auto record = [](char type, const std::string& data) {
    return std::string("\xC0\x0C\0", 3) + type + std::string("\0\1\0\0\0\x3C\0", 7) + static_cast<char>(data.size()) +
           data;
  };
  const std::string records = record(15, std::string("\0\x14\2B2\xC0\x0C", 7)) + record(5, std::string("\1x\0", 3)) +
                              record(15, std::string("\0\x0A\3Mx1\xC0\x0C", 8)) + record(15, std::string("\0\0\0", 3));
  PlainLoop loop;
  const auto query = [](const NameServer& server) {
    SetNameServer("127.0.0.1", server.port());
    std::optional<std::vector<MailExchanger>> answer;
    QueryMailExchangers("Mail.test", [&](std::vector<MailExchanger> hosts) { answer = std::move(hosts); });
    EXPECT_TRUE(test::RunUntil([&] { return answer.has_value(); }));
    return answer.value_or(std::vector<MailExchanger>());
  };
  const auto hosts = query(NameServer(records, 4));
  ASSERT_EQ(hosts.size(), 2U);
  EXPECT_EQ(hosts[0].host, "mx1.mail.test");
  EXPECT_EQ(hosts[0].preference, 10);
  EXPECT_EQ(hosts[1].host, "b2.mail.test");
  EXPECT_TRUE(query(NameServer(records.substr(0, 5), 4)).empty());  // cut short
}

TEST(DnsTest, TellsADomainThatDoesNotExistFromOneWithoutMail) {
  PlainLoop loop;
  for (const bool exists : {true, false}) {
    const NameServer server("", 0, exists ? '\0' : '\3');
    SetNameServer("127.0.0.1", server.port());
    std::optional<bool> absent;
    QueryDomainAbsent("mail.test", [&](bool answer) { absent = answer; });
    EXPECT_TRUE(test::RunUntil([&] { return absent.has_value(); }));
    EXPECT_EQ(absent, !exists);
  }
}

class NetworkLog : public NetworkObserver {
 public:
  void OnNetworkChanged(ConnectionType type) override { types.push_back(type); }
  std::vector<ConnectionType> types;
};

// In a network of this test's own, where that is allowed.
TEST(NetworkMonitorTest, TellsChanges) {
  if (unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "needs the right to make networks";
  const auto ip = [](const std::string& command) { ASSERT_EQ(system(("ip " + command).c_str()), 0) << command; };
  PlainLoop loop;
  EXPECT_EQ(GetConnectionType(), ConnectionType::kNone);
  ip("link set lo up");
  EXPECT_EQ(GetConnectionType(), ConnectionType::kNone);
  SetLoopbackCounts(true);
  EXPECT_NE(GetConnectionType(), ConnectionType::kNone);
  SetLoopbackCounts(false);

  NetworkLog log;
  NetworkObservers().Add(&log);
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const auto changes = [&](size_t count) {
    EXPECT_TRUE(test::Becomes([&] { return log.types.size(); }, testing::Ge(count)));
    EXPECT_EQ(log.types.size(), count);
  };
  ip("link add cable type veth peer name socket");
  ip("link set socket up");
  ip("link set cable up");
  ip("address add 192.0.2.2/24 dev cable");
  changes(1);
  EXPECT_EQ(GetConnectionType(), ConnectionType::kEthernet);
  ip("route add default via 192.0.2.1");
  changes(2);
  ip("address change 192.0.2.2/24 dev cable valid_lft 3000 preferred_lft 3000");  // renewed
  EXPECT_FALSE(test::RunUntil([&] { return log.types.size() > 2; }, 800));
  const auto adapters = ListNetworkAdapters();
  const auto cable =
      std::find_if(adapters.begin(), adapters.end(), [](const auto& one) { return one.name == "cable"; });
  ASSERT_NE(cable, adapters.end());
  EXPECT_TRUE(cable->up && cable->is_virtual && !cable->loopback);
  EXPECT_EQ(cable->hardware_address.size(), 6U);
  EXPECT_EQ(cable->addresses.at(0).text, "192.0.2.2");
  ip("link delete cable");  // on a busy machine its addresses may go before it
  EXPECT_TRUE(test::Becomes([&] { return log.types.back(); }, testing::Eq(ConnectionType::kNone)));
  NetworkObservers().Remove(&log);
}

}  // namespace
}  // namespace platform
