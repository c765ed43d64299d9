#include "platform/sockets/blocking_stream.h"

#include <gtest/gtest.h>

#include <semaphore>
#include <set>

#include "platform/base/time.h"
#include "platform/sockets/trust.h"
#include "tests/peers/server.h"

namespace platform {
namespace {

using Result = BlockingStream::Result;
using test::Peer;
using test::Server;

class BlockingStreamTest : public testing::Test {
 protected:
  std::unique_ptr<BlockingStream> Connect(const std::string& host, uint16_t port, int seconds = 10) {
    return BlockingStream::Connect(host, port, seconds, canceller_, &result_);
  }
  std::string ReadAll(BlockingStream& stream) {
    std::string all;
    char buffer[1000];
    for (ptrdiff_t count; (count = stream.Read(buffer, sizeof(buffer))) > 0;) all.append(buffer, count);
    return all;
  }
  const std::shared_ptr<Canceller> canceller_ = std::make_shared<Canceller>();
  Result result_ = Result::Ok;
};

TEST_F(BlockingStreamTest, ConnectsOrSaysWhyNot) {
  uint16_t free_port;
  {
    Server server([](Peer& peer) { peer.Write("hello " + peer.ReadLine()); });
    free_port = server.port();
    auto stream = Connect("localhost", server.port());
    ASSERT_TRUE(stream);
    EXPECT_TRUE(stream->Write("you\r\n"));
    EXPECT_EQ(ReadAll(*stream), "hello you");
    EXPECT_EQ(stream->error(), Result::Closed);
  }
  EXPECT_FALSE(Connect("127.0.0.1", free_port));
  EXPECT_EQ(result_, Result::Refused);
  EXPECT_FALSE(Connect(std::string(70, 'a') + ".test", 25));  // longer than a label may be: nobody is asked
  EXPECT_EQ(result_, Result::NoAddress);
}

TEST_F(BlockingStreamTest, TrustsOnlyTheRightCertificate) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const struct {
    test::Certificate certificate;
    std::string host;
    Result result;
  } cases[] = {
      {authority.Issue("DNS:mail.test"), "mail.test", Result::Ok},
      {authority.Issue("DNS:*.mail.test"), "imap.mail.test", Result::Ok},
      {authority.Issue("IP:127.0.0.1"), "127.0.0.1", Result::Ok},
      {authority.Issue("DNS:mail.test"), "mail.test.evil", Result::BadCertificate},
      {authority.Issue("DNS:127.0.0.1"), "127.0.0.1", Result::BadCertificate},
      {authority.Issue("DNS:mail.test", -1), "mail.test", Result::BadCertificate},
      {test::MakeUnknownCertificate("DNS:mail.test"), "mail.test", Result::BadCertificate},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.host + " " + test.certificate.file);
    Server server([&](Peer& peer) {
      if (peer.StartTls(test.certificate)) peer.Write(peer.ReadLine());
    });
    auto stream = Connect("127.0.0.1", server.port());
    ASSERT_TRUE(stream);
    EXPECT_EQ(stream->StartTls(test.host), test.result);
    const bool trusted = test.result == Result::Ok;
    EXPECT_EQ(stream->Write("secret\n"), trusted);
    EXPECT_EQ(ReadAll(*stream), trusted ? "secret" : "");
  }
}

TEST_F(BlockingStreamTest, GivesUpOnASilentPeer) {
  std::binary_semaphore end(0);
  Server server([&](Peer& peer) { end.acquire(); });
  auto stream = Connect("127.0.0.1", server.port());
  ASSERT_TRUE(stream);
  stream->SetTimeout(1);
  char byte;
  const std::string much(50 << 20, 'x');  // more than the system takes
  const int64_t start = TicksMs();
  EXPECT_FALSE(stream->WaitReadable(0));
  EXPECT_EQ(stream->Read(&byte, 1), -1);
  EXPECT_EQ(stream->error(), Result::TimedOut);
  EXPECT_FALSE(stream->Write(much));
  EXPECT_EQ(stream->error(), Result::TimedOut);
  EXPECT_FALSE(stream->Write("x"));  // would be taken for the rest
  EXPECT_EQ(stream->StartTls("mail.test"), Result::TimedOut);
  EXPECT_GE(TicksMs() - start, 3000);
  EXPECT_LT(TicksMs() - start, 8000);
  end.release();
}

TEST_F(BlockingStreamTest, SlowPeersHaveTimeAsLongAsBytesGo) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const auto certificate = authority.Issue("DNS:mail.test");
  const std::string mail(24 << 20, 'm');
  std::atomic<size_t> received = 0;
  Server server([&](Peer& peer) {
    if (!peer.StartTls(certificate)) return;
    for (int step = 0; received < mail.size(); ++step) {
      if (step < 4) std::this_thread::sleep_for(std::chrono::milliseconds(500));
      const std::string piece = peer.ReadExactly(std::min(mail.size() - received, size_t{5} << 20));
      if (piece.empty()) return;
      received += piece.size();
    }
    peer.Write("done");
  });
  auto stream = Connect("127.0.0.1", server.port());
  ASSERT_TRUE(stream);
  ASSERT_EQ(stream->StartTls("mail.test"), Result::Ok);
  stream->SetTimeout(1);
  EXPECT_TRUE(stream->Write(mail));
  EXPECT_TRUE(stream->WaitReadable(10));
  EXPECT_EQ(ReadAll(*stream), "done");
  EXPECT_EQ(received, mail.size());
}

TEST_F(BlockingStreamTest, WaitsForTextAndNotForRecords) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const auto certificate = authority.Issue("DNS:mail.test");
  Server server([&](Peer& peer) {
    if (peer.StartTls(certificate) && !peer.ReadLine().empty()) peer.Write("* 3 EXISTS\r\n");
  });
  auto stream = Connect("127.0.0.1", server.port());
  ASSERT_TRUE(stream);
  ASSERT_EQ(stream->StartTls("mail.test"), Result::Ok);
  EXPECT_FALSE(stream->WaitReadable(1));  // though the server has sent its session tickets
  EXPECT_EQ(stream->error(), Result::TimedOut);
  EXPECT_TRUE(stream->Write("go\n"));
  EXPECT_TRUE(stream->WaitReadable(10));
  char first;
  EXPECT_EQ(stream->Read(&first, 1), 1);
  EXPECT_TRUE(stream->WaitReadable(0));  // what is buffered counts
  EXPECT_EQ(first + ReadAll(*stream), "* 3 EXISTS\r\n");
  EXPECT_TRUE(stream->WaitReadable(0));  // the end, too
}

TEST_F(BlockingStreamTest, PeersThatBreakOff) {
  const struct {
    const char* name;
    std::function<void(Peer&)> talk;
    std::set<Result> of_tls;  // one of these; none: without TLS
  } cases[] = {
      {"close during the handshake", [](Peer& peer) { peer.Read(10); }, {Result::Closed, Result::TlsFailed}},
      {"no TLS at all", [](Peer& peer) { peer.Write("220 ready for anything but this\r\n"); }, {Result::NoTls}},
      {"TLS 1.0 alone",
       [](Peer& peer) {
         using namespace std::string_literals;
         peer.Write("\x16\3\1\0\x2a\2\0\0\x26\3\1"s + std::string(32, 'r') + "\0\0\x2f\0"s);
         peer.Read(1000);
       },
       {Result::OldTls}},
      {"a version refused",
       [](Peer& peer) {
         peer.Write({"\x15\3\1\0\2\2\x46", 7});
       },
       {Result::OldTls}},
      {"reset",
       [](Peer& peer) {
         peer.Read(3);
         peer.Reset();
       },
       {}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    Server server(test.talk);
    auto stream = Connect("127.0.0.1", server.port());
    ASSERT_TRUE(stream);
    if (!test.of_tls.empty()) {
      EXPECT_TRUE(test.of_tls.contains(stream->StartTls("mail.test")));
    } else {
      EXPECT_TRUE(stream->Write("hello"));
      char byte;
      EXPECT_EQ(stream->Read(&byte, 1), -1);
      EXPECT_EQ(stream->error(), Result::Closed);
    }
  }
}

// A conversation that is cut at many different moments: every call comes back at once, and no later one begins.
TEST_F(BlockingStreamTest, CancelEndsEveryCall) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const auto certificate = authority.Issue("DNS:mail.test");
  Server server([&](Peer& peer) {
    if (!peer.StartTls(certificate)) return;
    while (!peer.ReadLine().empty()) peer.Write("answer\r\n");
  });
  for (int moment = 0; moment < 60; ++moment) {
    auto canceller = std::make_shared<Canceller>();
    std::thread other([&] {
      std::this_thread::sleep_for(std::chrono::microseconds(moment * 250));
      canceller->Cancel();
    });
    const int64_t start = TicksMs();
    Result result;
    auto stream = BlockingStream::Connect("localhost", server.port(), 30, canceller, &result);
    if (stream) result = stream->StartTls("mail.test");
    char buffer[100];
    while (result == Result::Ok) {
      if (!stream->Write("command\r\n") || stream->Read(buffer, sizeof(buffer)) < 0) result = stream->error();
      if (result == Result::Ok && moment % 2) stream->WaitReadable(30);
    }
    EXPECT_EQ(result, Result::Cancelled) << moment;
    other.join();
    EXPECT_LT(TicksMs() - start, 5000) << moment;
    if (stream) {
      EXPECT_FALSE(stream->Write("more"));
      EXPECT_EQ(stream->error(), Result::Cancelled);
    }
  }
}

}  // namespace
}  // namespace platform
