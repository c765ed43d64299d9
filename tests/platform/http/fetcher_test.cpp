/*
 * Runs Fetcher against small servers and proxies in the test's reach, and checks both what the
 * servers see and what the caller gets. StartNetwork brings up the network thread, which does the
 * transfers; Run or Get starts a fetcher and turns the test's own loop until the end is reported
 * there. StartNetwork must come before the first fetcher, and the extra authority is set before it
 * where certificates matter. Server handlers run apart from the test, so values they share with
 * each other are atomic or guarded by semaphores.
 */
#include "platform/http/fetcher.h"

#include <gmock/gmock.h>

#include <semaphore>

#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/http/url.h"
#include "platform/sockets/trust.h"
#include "tests/peers/http_server.h"
#include "tests/peers/proxy_server.h"
#include "tests/peers/server_process.h"
#include "tests/support/becomes.h"

namespace platform::http {
namespace {

using test::HttpAnswer;
using test::HttpRequest;
using test::HttpServer;
using test::Peer;

class FetcherTest : public testing::Test {
 protected:
  void StartNetwork(const std::map<std::string, std::string>& host_map = {}) {
    bool started = false;
    ASSERT_TRUE(network_.Start([&] { started = Start(host_map); }));
    // The posted task comes after the starting function, so when the semaphore is released,
    // started has its value and the network thread is done with these local variables.
    std::binary_semaphore ready(0);
    network_.runner()->Post([&] { ready.release(); });
    ready.acquire();
    ASSERT_TRUE(started);
  }
  // Runs it to its end.
  Fetcher& Run(Fetcher& fetcher) {
    int ended = 0;
    fetcher.Start([&] { ++ended; });
    // The end may not be reported from within Start: callers can rely on Start returning first.
    EXPECT_EQ(fetcher.status(), Fetcher::kPending);
    EXPECT_TRUE(test::RunUntil([&] { return ended > 0; }, 20000));
    // Exactly one report, whether the request succeeds or fails.
    EXPECT_EQ(ended, 1);
    return fetcher;
  }
  std::unique_ptr<Fetcher> Get(const std::string& url, ContextPtr context = nullptr) {
    auto fetcher = std::make_unique<Fetcher>(url, Method::kGet, context);
    Run(*fetcher);
    return fetcher;
  }

  PlainLoop loop_;
  // Declared after the loop and therefore destroyed before it.
  Thread network_{"cloud", Thread::kIo};
};

TEST_F(FetcherTest, SendsWhatItWasTold) {
  // Declared before the server, whose handler writes to it, so that it outlives the server.
  HttpRequest seen;
  HttpServer server([&](const HttpRequest& request) {
    seen = request;
    return HttpAnswer{207, "answer", {"DAV: 1", "Set-Cookie: a=1", "set-cookie: b=2"}};
  });
  StartNetwork();
  // Each method is given a body; has_body says whether it may reach the server.
  const struct {
    Method method;
    const char* name;
    bool has_body;
  } cases[] = {{Method::kGet, "GET", false},
               {Method::kPost, "POST", true},
               {Method::kHead, "HEAD", false},
               {Method::kDelete, "DELETE", false},
               {Method::kPut, "PUT", true},
               {Method::kPatch, "PATCH", true},
               {Method::kOptions, "OPTIONS", false},
               {Method::kPropfind, "PROPFIND", true},
               {Method::kReport, "REPORT", true},
               {Method::kMkcalendar, "MKCALENDAR", true},
               {Method::kProppatch, "PROPPATCH", true}};
  // The zero byte shows that the length is kept apart from the text. In all the body has 3,006
  // bytes.
  const std::string body = std::string("<x/>\0\xFF", 6) + std::string(3000, 'x');
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    // The é is sent as %C3%A9, and the part after # stays with the client.
    Fetcher fetcher(server.Url("/caf\xC3\xA9?q=1#part"), test.method,
                    std::make_shared<Context>(Context{.user_agent = "QuorvanePC/1.0"}));
    fetcher.AddHeader("Depth: 1");
    // A header without a value is still sent, with its name.
    fetcher.AddHeader("Cookie: ");
    fetcher.AddHeader("Content-Type: text/xml");
    // A line break would start a header of its own, so the whole entry is dropped; neither name
    // may arrive.
    fetcher.AddHeader("X-Bad: 1\r\nX-Injected: 1");
    // The Content-Type added above takes precedence over the type given here, and only one is
    // sent.
    fetcher.SetBody("text/plain", body);
    Run(fetcher);
    EXPECT_EQ(fetcher.status(), Fetcher::kSuccess);
    EXPECT_EQ(fetcher.code(), 207);
    EXPECT_EQ(fetcher.body(), test.method == Method::kHead ? "" : "answer");
    EXPECT_EQ(fetcher.GetHeader("dav"), "1");
    EXPECT_THAT(fetcher.GetHeaders("Set-Cookie"), testing::ElementsAre("a=1", "b=2"));
    EXPECT_EQ(seen.method, test.name);
    EXPECT_EQ(seen.target, "/caf%C3%A9?q=1");
    EXPECT_EQ(seen.body, test.has_body ? body : "");
    EXPECT_EQ(seen.Header("content-type"), "text/xml");
    EXPECT_EQ(seen.headers.count("content-type"), 1U);
    EXPECT_EQ(seen.Header("user-agent"), "QuorvanePC/1.0");
    EXPECT_EQ(seen.Header("depth"), "1");
    EXPECT_EQ(seen.headers.count("cookie"), 1U);
    // An expect header would make the client wait for the server's leave before sending the body.
    EXPECT_EQ(seen.headers.count("expect") + seen.headers.count("x-injected") + seen.headers.count("x-bad"), 0U);
  }
  // All eleven requests went over one connection, so each answer was read to its end and the
  // connection used again.
  EXPECT_EQ(server.connections(), 1);
}

TEST_F(FetcherTest, FollowsRedirects) {
  // Another port makes this another origin. Its answer repeats the headers that must not get
  // there, so anything between the two colons but the word depth is a leak.
  HttpServer other([](const HttpRequest& request) {
    return HttpAnswer{200, "login:" + request.Header("authorization") + request.Header("x-token") +
                               request.Header("referer") + " depth:" + request.Header("depth")};
  });
  HttpServer server([&](const HttpRequest& request) -> HttpAnswer {
    if (request.target == "/other") return {302, "", {"Location: " + other.Url("/")}};
    if (request.target == "/loop") return {302, "", {"Location: /loop"}};
    if (request.target == "/file") return {302, "", {"Location: file:///etc/passwd"}};
    // A redirect whose body has no end: the fetcher has to go on without reading it all. The
    // server's loop stops when writing fails.
    if (request.target == "/endless") {
      return {.talk = [](Peer& peer) {
        peer.Write("HTTP/1.1 301 Moved\r\nLocation: /end\r\n\r\n");
        while (peer.Write(std::string(100000, 'x'))) {
        }
      }};
    }
    if (request.target == "/end") return {200, request.method + " " + request.body + request.Header("authorization")};
    // The path names the status, so /307 answers 307, and the relative address leads to /end on
    // the same server.
    return {std::stoi(request.target.substr(1)), "moved", {"Location: end#there"}};
  });
  StartNetwork();
  // After 301 and 302 a POST becomes a GET without body, after 303 a PUT does too; 307 and 308
  // repeat method and body. PROPFIND survives a 301, and HEAD stays HEAD after 303, which the
  // empty answer shows.
  const struct {
    const char* target;
    Method method;
    const char* body;
  } cases[] = {
      {"/301", Method::kPost, "GET login"},
      {"/302", Method::kPost, "GET login"},
      {"/303", Method::kPut, "GET login"},
      {"/307", Method::kPost, "POST bodylogin"},
      {"/308", Method::kPut, "PUT bodylogin"},
      {"/301", Method::kPropfind, "PROPFIND bodylogin"},
      {"/endless", Method::kGet, "GET login"},
      {"/other", Method::kGet, "login: depth:1"},
      {"/303", Method::kHead, ""},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.target) + " " + test.body);
    Fetcher fetcher(server.Url(test.target), test.method, nullptr);
    fetcher.AddHeader("Authorization: login");
    fetcher.AddHeader("X-Token: login");
    fetcher.AddHeader("Depth: 1");
    fetcher.SetReferrer("http://secret.test/");
    fetcher.SetBody("text/plain", "body");
    Run(fetcher);
    EXPECT_EQ(fetcher.code(), 200);
    EXPECT_EQ(fetcher.body(), test.body);
  }
  // After a redirect url() gives the last address, including its fragment.
  EXPECT_EQ(Get(server.Url("/301"))->url(), server.Url("/end#there"));
  // One redirect goes on for ever, the other leaves HTTP for a local file. Both fail without a
  // status code.
  for (const char* target : {"/loop", "/file"}) {
    const auto fetcher = Get(server.Url(target));
    EXPECT_EQ(fetcher->status(), Fetcher::kFailed);
    EXPECT_EQ(fetcher->code(), -1);
  }
  // Here the redirect itself is the result: its code is kept, and url() tells where it would have
  // led.
  Fetcher stopping(server.Url("/other"), Method::kPost, nullptr);
  stopping.SetStopAtRedirect(true);
  Run(stopping);
  EXPECT_EQ(stopping.status(), Fetcher::kSuccess);
  EXPECT_EQ(stopping.code(), 302);
  EXPECT_EQ(stopping.url(), other.Url("/"));
}

// It may be a login, or a mail.
TEST_F(FetcherTest, ABodyStaysWithItsHost) {
  std::string heard;
  HttpServer other([&](const HttpRequest& request) {
    heard += request.method + " " + request.body + ";";
    return HttpAnswer{200};
  });
  HttpServer server([&](const HttpRequest& request) {
    // The name localhost differs from the address used in the first request, so this is another
    // host even though it is the same machine.
    const std::string there = "Location: http://localhost:" + std::to_string(other.port()) + "/";
    return HttpAnswer{std::stoi(request.target.substr(1)), "", {there}};
  });
  StartNetwork();
  for (const auto& [target, method] : {std::pair("/307", Method::kPost), std::pair("/308", Method::kPut),
                                       std::pair("/302", Method::kPost), std::pair("/301", Method::kPropfind)}) {
    Fetcher fetcher(server.Url(target), method, nullptr);
    fetcher.SetBody("text/plain", "body");
    Run(fetcher);
    // A POST after 302 goes on as a GET without its body, and PROPFIND may take its body along.
    // For 307 and 308 the login or mail would be sent elsewhere, so the request fails.
    const bool follows = method == Method::kPropfind || target == std::string("/302");
    EXPECT_EQ(fetcher.status(), follows ? Fetcher::kSuccess : Fetcher::kFailed) << target;
  }
  EXPECT_EQ(heard, "GET ;PROPFIND body;");
}

TEST_F(FetcherTest, BoundsWhatServersDo) {
  const test::TemporaryFolder folder;
  // 50,000,000 zero bytes pack into a small answer, far below the limit of 1,048,576; only
  // counting the unpacked bytes stops it.
  ASSERT_EQ(system(("head -c 50000000 /dev/zero | gzip > " + folder / "bomb").c_str()), 0);
  const std::string bomb = test::ReadText(folder / "bomb");
  HttpServer server([&](const HttpRequest& request) -> HttpAnswer {
    if (request.target == "/bomb") return {200, bomb, {"Content-Encoding: gzip"}};
    // The target is copied, because the talk takes place after this handler has returned.
    return {.talk = [&, target = request.target](Peer& peer) {
      if (target == "/silent") return (void)peer.Read();
      if (target == "/headers") peer.Write("HTTP/1.1 200 OK\r\n");
      if (target == "/endless") peer.Write("HTTP/1.1 200 OK\r\n\r\n");
      // Ten bytes are promised and four sent. An early end is a failure, not a short body.
      if (target == "/cut") return (void)peer.Write("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
      // Endless lines: for /headers they are headers, for /endless body, and for /garbage they
      // come without any status line.
      while (peer.Write("X: " + std::string(1000, 'x') + "\r\n")) {
      }
    }};
  });
  StartNetwork();
  for (const char* target : {"/bomb", "/silent", "/headers", "/endless", "/cut", "/garbage"}) {
    SCOPED_TRACE(target);
    Fetcher fetcher(server.Url(target), Method::kGet, nullptr);
    fetcher.SetBodyLimit(1 << 20);
    fetcher.SetIdleLimit(1);
    const int64_t start = TicksMs();
    Run(fetcher);
    EXPECT_EQ(fetcher.status(), Fetcher::kFailed);
    EXPECT_EQ(fetcher.code(), -1);
    EXPECT_NE(fetcher.error_text(), "");
    EXPECT_EQ(fetcher.body(), "");
    // Time is bounded too: an idle server such as /silent must be given up well before this.
    EXPECT_LT(TicksMs() - start, 5000);
  }
  Fetcher unpacked(server.Url("/bomb"), Method::kGet, nullptr);
  // Without a limit the same answer arrives unpacked and whole.
  EXPECT_EQ(Run(unpacked).body().size(), 50000000U);
  for (const char* url : {"nonsense", "file:///etc/passwd", "quorvane://webui/"}) {
    EXPECT_EQ(Get(url)->status(), Fetcher::kFailed) << url;
  }
}

// A server that ends an open connection just when the next request comes.
TEST_F(FetcherTest, RepeatsOnlyWhatMayBeRepeated) {
  std::atomic<int> posts = 0;
  HttpServer server([&](const HttpRequest& request) -> HttpAnswer {
    posts += request.method == "POST";
    static std::atomic<int> last_connection = 0;
    // The second request in a row on a connection gets no answer, and the connection ends. The
    // first GET uses connection 1; the second finds it ending and is repeated on 2; the third goes
    // from 2 to 3.
    if (last_connection.exchange(request.connection) == request.connection) return {.talk = [](Peer&) {}};
    return {200, "answer"};
  });
  StartNetwork();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Get(server.Url("/"))->body(), "answer");
  EXPECT_EQ(server.connections(), 3);
  // The POST meets the same ending on connection 3. The server may have acted on it already, so it
  // fails and is counted once.
  Fetcher post(server.Url("/"), Method::kPost, nullptr);
  EXPECT_EQ(Run(post).status(), Fetcher::kFailed);
  EXPECT_EQ(posts, 1);
  for (int i = 0; i < 2; ++i) {
    Fetcher last(server.Url("/"), Method::kPost, nullptr);
    // Such a connection is not kept for the next request, so neither of the two can meet an ending
    // one.
    last.AddHeader("Connection: close");
    EXPECT_EQ(Run(last).status(), Fetcher::kSuccess) << "on a connection of its own";
  }
}

// Data that comes faster than it is taken.
TEST_F(FetcherTest, OtherTasksHaveTheirTurns) {
  const std::string much(100 << 20, 'm');
  HttpServer server([&](const HttpRequest&) { return HttpAnswer{200, much}; });
  StartNetwork();
  std::atomic<int> tasks = 0;
  // Posts itself again every millisecond on the network thread and counts its turns while the body
  // pours in.
  std::function<void()> next = [&] {
    ++tasks;
    TaskRunner::Current()->PostDelayed(1, [&] { next(); });
  };
  Fetcher fetcher(server.Url("/"), Method::kGet, nullptr);
  network_.runner()->Post([&] { next(); });
  EXPECT_EQ(Run(fetcher).body(), much);
  EXPECT_GE(tasks, 5);
  Fetcher limited(server.Url("/"), Method::kGet, nullptr);
  // 94,371,840 bytes are allowed and 104,857,600 come, so the limit has to work at full speed as
  // well.
  limited.SetBodyLimit(90 << 20);
  EXPECT_EQ(Run(limited).status(), Fetcher::kFailed);
  // The task keeps posting itself and uses next and tasks, so the thread must end before these
  // local variables do.
  network_.StopSoon();
  network_.Join();
}

TEST_F(FetcherTest, SavesWholeFilesOnly) {
  const std::string content(5 << 20, 'c');
  HttpServer server([&](const HttpRequest& request) -> HttpAnswer {
    if (request.target == "/whole") return {200, content};
    if (request.target == "/empty") return {200, ""};
    if (request.target == "/missing") return {404, "sorry"};
    // 9,999,999 bytes are promised, but only the 5,242,880 of the content come before the
    // connection ends.
    return {.talk = [&](Peer& peer) { peer.Write("HTTP/1.1 200 OK\r\nContent-Length: 9999999\r\n\r\n" + content); }};
  });
  StartNetwork();
  const test::TemporaryFolder folder;
  // An error page is kept as the body and does not replace the file; a transfer cut short leaves
  // the old file too. An empty answer is a whole file and does replace it.
  const struct {
    const char* target;
    Fetcher::Status status;
    std::string file, body;
  } cases[] = {{"/whole", Fetcher::kSuccess, content, ""},
               {"/empty", Fetcher::kSuccess, "", ""},
               {"/missing", Fetcher::kSuccess, "old", "sorry"},
               {"/cut", Fetcher::kFailed, "old", ""}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.target);
    test::WriteText(folder / "file", "old");
    Fetcher fetcher(server.Url(test.target), Method::kGet, nullptr);
    fetcher.SaveTo(folder / "file");
    // The limit is for bodies held in memory: a saved file of 5 MiB passes in spite of it.
    fetcher.SetBodyLimit(1000);
    int64_t last_received = 0;
    fetcher.SetProgress([&](int64_t received, int64_t total) {
      // Progress is reported only when something new has come, so a report of 0 bytes would fail
      // here.
      EXPECT_GT(received, last_received);
      EXPECT_LE(received, total);
      last_received = received;
    });
    Run(fetcher);
    EXPECT_EQ(fetcher.status(), test.status);
    EXPECT_EQ(test::ReadText(folder / "file"), test.file);
    EXPECT_EQ(fetcher.body(), test.body);
    if (test.file == content) {
      EXPECT_EQ(last_received, static_cast<int64_t>(content.size()));
    }
    // Only the file itself remains; pieces of a failed transfer are gone when its end is reported.
    EXPECT_EQ(ListFolder(folder.path()).size(), 1U);
  }
  Fetcher nowhere(server.Url("/whole"), Method::kGet, nullptr);
  nowhere.SaveTo(folder / "no/such/folder");
  EXPECT_EQ(Run(nowhere).status(), Fetcher::kFailed);
}

TEST_F(FetcherTest, ChecksCertificates) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const auto answer = [](const HttpRequest&) { return HttpAnswer{200, "secret"}; };
  HttpServer good(answer, authority.Issue("DNS:mail.test")),
      unknown(answer, test::MakeUnknownCertificate("DNS:mail.test"));
  // Names and ports are led to the local servers, so certificates can be checked for names that no
  // DNS knows.
  StartNetwork({{"mail.test:443", "127.0.0.1:" + std::to_string(good.port())},
                {"other.test:443", "127.0.0.1:" + std::to_string(good.port())},
                {"mail.test:444", "127.0.0.1:" + std::to_string(unknown.port())}});
  EXPECT_EQ(Get("https://mail.test/")->body(), "secret");
  // The first has a known issuer but the wrong name, the second the right name but an unknown
  // issuer. Either is enough to refuse, and nothing of the answer may be handed out.
  for (const char* url : {"https://other.test/", "https://mail.test:444/"}) {
    const auto fetcher = Get(url);
    EXPECT_EQ(fetcher->status(), Fetcher::kFailed) << url;
    EXPECT_EQ(fetcher->body(), "");
  }
}

// A server that speaks nothing else.
TEST_F(FetcherTest, SpeaksHttp2) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const auto certificate = authority.Issue("DNS:localhost");
  const test::TemporaryFolder folder;
  test::WriteText(folder / "page", "second version");
  const uint16_t port = test::FindFreePort();
  test::ServerProcess server({"nghttpd", "--address=127.0.0.1", "--htdocs=" + folder.path(), std::to_string(port),
                              certificate.key_file, certificate.file});
  ASSERT_TRUE(server.WaitForPort(port, 60'000));
  StartNetwork();
  const std::string url = "https://localhost:" + std::to_string(port);
  int ended = 0;
  std::vector<std::unique_ptr<Fetcher>> fetchers(300);  // more than it takes at once
  // All are started before the loop turns, so they compete for the same server at once.
  for (auto& fetcher : fetchers) {
    fetcher = std::make_unique<Fetcher>(url + "/page", Method::kGet, nullptr);
    fetcher->Start([&] { ++ended; });
  }
  EXPECT_TRUE(test::Becomes([&] { return ended; }, 300));
  for (const auto& fetcher : fetchers) ASSERT_EQ(fetcher->body(), "second version") << fetcher->error_text();
  EXPECT_EQ(Get(url + "/missing")->code(), 404);
}

TEST_F(FetcherTest, GoesThroughProxies) {
  SetExtraCaFile(test::CertificateAuthority::Get().file());
  const auto answer = [](const HttpRequest& request) {
    return HttpAnswer{200, request.method + request.body + request.Header("proxy-authorization")};
  };
  HttpServer plain(answer), secure(answer, test::CertificateAuthority::Get().Issue("DNS:localhost"));
  StartNetwork();
  const std::string plain_url = "http://localhost:" + std::to_string(plain.port()) + "/";
  const std::string secure_url = "https://localhost:" + std::to_string(secure.port()) + "/";
  const std::pair<test::ProxyServer::Kind, Proxy::Kind> kinds[] = {{test::ProxyServer::kHttp, Proxy::kHttp},
                                                                   {test::ProxyServer::kSocks4, Proxy::kSocks4},
                                                                   {test::ProxyServer::kSocks5, Proxy::kSocks5}};
  for (const auto& [server_kind, kind] : kinds) {
    SCOPED_TRACE(kind);
    test::ProxyServer proxy(server_kind, "me", "pass word");
    Context context{.proxy = {kind, "127.0.0.1", "me", "pass word", proxy.port()}};
    // A copy is taken here, since the next line changes the user for the second context.
    const auto known = std::make_shared<Context>(context);
    context.proxy.user = "stranger";
    const auto stranger = std::make_shared<Context>(context);
    for (const std::string& url : {plain_url, secure_url}) {
      Fetcher post(url, Method::kPost, known);
      post.SetBody("text/plain", "body");
      // The answer ends with the proxy-authorization header the server saw; nothing after POSTbody
      // means that the proxy's password went no further than the proxy.
      EXPECT_EQ(Run(post).body(), "POSTbody") << post.error_text();
      // The open connection was made with another user's login and must not be lent to this one.
      EXPECT_NE(Get(url, stranger)->code(), 200);  // though a connection is open
    }
    // One target for the plain and one for the secure address: the stranger got through to
    // neither.
    EXPECT_EQ(proxy.targets().size(), 2U);
    EXPECT_GE(proxy.refused(), 2);
  }
}

TEST_F(FetcherTest, SixConnectionsForAHostAndOneForWhoWaitsLong) {
  std::atomic<int> busy = 0, most = 0;
  std::counting_semaphore<100> go(0);
  HttpServer server([&](const HttpRequest& request) {
    if (request.target == "/push") return HttpAnswer{200, "news"};
    const int now = ++busy;
    // Raises most to now unless another thread has put in a higher value meanwhile; a failed
    // exchange reloads seen and tries again.
    for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {
    }
    go.acquire();
    --busy;
    return HttpAnswer{};
  });
  StartNetwork();
  int ended = 0;
  std::vector<std::unique_ptr<Fetcher>> fetchers;
  for (int i = 0; i < 30; ++i) {
    fetchers.push_back(std::make_unique<Fetcher>(server.Url("/"), Method::kGet, nullptr));
    fetchers.back()->Start([&] { ++ended; });
  }
  // Six handlers wait at the semaphore while the other 24 requests have no connection yet.
  EXPECT_TRUE(test::Becomes([&] { return busy.load(); }, 6));
  Fetcher push(server.Url("/push"), Method::kGet, nullptr);
  // The long idle limit marks a request that waits for news. It gets a connection beyond the six,
  // or it would be stuck behind them here.
  push.SetIdleLimit(3600);
  EXPECT_EQ(Run(push).body(), "news");
  go.release(30);
  EXPECT_TRUE(test::Becomes([&] { return ended; }, 30));
  EXPECT_EQ(most, 6);
}

TEST_F(FetcherTest, DeletedAtEveryMoment) {
  const auto& authority = test::CertificateAuthority::Get();
  SetExtraCaFile(authority.file());
  const std::string content(300000, 'c');
  HttpServer server(
      [&](const HttpRequest& request) -> HttpAnswer {
        if (request.target == "/1") return {302, "", {"Location: /0"}};
        return {200, content};
      },
      authority.Issue("IP:127.0.0.1"));
  StartNetwork();
  const test::TemporaryFolder folder;
  // The size is fixed beforehand, since the callbacks find their fetcher by its index and reset
  // that slot.
  std::vector<std::unique_ptr<Fetcher>> fetchers(60);
  int ended = 0;
  for (size_t i = 0; i < fetchers.size(); ++i) {
    fetchers[i] = std::make_unique<Fetcher>(server.Url("/" + std::to_string(i % 2)), Method::kGet, nullptr);
    if (i % 3 == 0) fetchers[i]->SaveTo(folder / std::to_string(i));
    // Deletes the fetcher from within its own progress callback, so these twelve do not reach
    // their end; the end callback below deletes its fetcher in the same way.
    if (i % 5 == 0) fetchers[i]->SetProgress([&, i](int64_t, int64_t) { fetchers[i] = nullptr; });
    fetchers[i]->Start([&, i] {
      ++ended;
      fetchers[i] = nullptr;
    });
    // The rest are deleted after 10 to 590 ms, somewhere between connecting, redirect and
    // transfer. Multiples of 7 that are not multiples of 5 are left to finish, so that some do
    // end.
    if (i % 5 != 0 && i % 7 != 0) {
      TaskRunner::Current()->PostDelayed(static_cast<int64_t>(i) * 10, [&, i] { fetchers[i] = nullptr; });
    }
  }
  const auto all_gone = [&] { return std::count(fetchers.begin(), fetchers.end(), nullptr) == 60; };
  EXPECT_TRUE(test::RunUntil(all_gone));
  EXPECT_GT(ended, 0);
  EXPECT_LT(ended, 60);
  const auto no_pieces = [&] {
    const auto files = ListFolder(folder.path());
    return std::all_of(files.begin(), files.end(), [&](const auto& file) { return file.size == 300000; });
  };
  // Files are either whole or absent. Pieces of deleted fetchers may be removed a little later by
  // the network thread, so this is awaited.
  EXPECT_TRUE(test::RunUntil(no_pieces));
}

TEST_F(FetcherTest, EveryRequestEndsWithItsThread) {
  std::counting_semaphore<100> go(0);
  // No request is answered before the last line of the test, so every end seen until then comes
  // from the cancelling.
  HttpServer server([&](const HttpRequest&) {
    go.acquire();
    return HttpAnswer{};
  });
  for (const bool by_cancel : {true, false}) {
    StartNetwork();
    int ended = 0;
    std::vector<std::unique_ptr<Fetcher>> fetchers;
    const auto start = [&] {
      fetchers.push_back(std::make_unique<Fetcher>(server.Url("/"), Method::kGet, nullptr));
      fetchers.back()->Start([&] { ++ended; });
    };
    for (int i = 0; i < 10; ++i) start();
    // Two ways to end the ten waiting requests: cancelling them while the thread runs, or stopping
    // the thread itself.
    if (by_cancel) {
      CancelAll();
    } else {
      network_.StopSoon();
      network_.Join();
    }
    // A request that comes too late must be reported as cancelled as well, instead of waiting for
    // ever; it is the eleventh.
    start();
    EXPECT_TRUE(test::Becomes([&] { return ended; }, 11));
    for (const auto& fetcher : fetchers) EXPECT_EQ(fetcher->status(), Fetcher::kCancelled);
    network_.StopSoon();
    network_.Join();
  }
  // Frees the handlers that still wait, so that the server can come to its end.
  go.release(100);
}

}  // namespace
}  // namespace platform::http
