// 500 small requests at once over TLS, against `curl --parallel`, which opens many more connections. Before it: how
// long tasks wait on the thread of the transfers while 200 MB go into a file there.
// Links: platform_http test_peers
#include <signal.h>
#include <stdlib.h>

#include <semaphore>

#include "bench/support.h"
#include "platform/base/run_loop.h"
#include "platform/base/thread.h"
#include "platform/base/time.h"
#include "platform/http/fetcher.h"
#include "platform/sockets/trust.h"
#include "tests/peers/http_server.h"

namespace {

constexpr int kRequests = 500;
constexpr size_t kFileBytes = 200 << 20;

using platform::http::Fetcher;

// With connections of its own, like a program that was just started.
class Network {
 public:
  Network() {
    std::binary_semaphore started(0);
    thread_.Start([&] {
      platform::http::Start();
      started.release();
    });
    started.acquire();
  }
  std::shared_ptr<platform::TaskRunner> runner() { return thread_.runner(); }

 private:
  platform::Thread thread_{"cloud", platform::Thread::kIo};
};

void FetchAll(const std::string& url) {
  Network network;
  int ended = 0;
  std::vector<std::unique_ptr<Fetcher>> fetchers(kRequests);
  platform::RunLoop loop;
  for (auto& fetcher : fetchers) {
    fetcher = std::make_unique<Fetcher>(url, platform::http::Method::kGet, nullptr);
    fetcher->Start([&] {
      if (fetcher->code() != 200) abort();
      if (++ended == kRequests) loop.Quit();
    });
  }
  loop.Run();
}

void SendFile(test::Peer& peer) {
  peer.Write("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(kFileBytes) + "\r\n\r\n");
  const std::string piece(1 << 20, 'x');
  for (size_t sent = 0; sent < kFileBytes; sent += piece.size()) peer.Write(piece);
}

void MeasureWaiting(const std::string& url, const std::string& path) {
  std::atomic<int64_t> longest = 0;
  std::function<void(int64_t)> next;
  Network network;
  // Each task notes how late it is and posts the next one.
  next = [&](int64_t due) {
    longest = std::max<int64_t>(longest, platform::TicksMs() - due);
    platform::TaskRunner::Current()->PostDelayed(1, [&next, due = platform::TicksMs() + 1] { next(due); });
  };
  platform::RunLoop loop;
  Fetcher fetcher(url, platform::http::Method::kGet, nullptr);
  fetcher.SaveTo(path);
  const int64_t start = platform::TicksMs();
  fetcher.Start([&] { loop.Quit(); });
  network.runner()->Post([&] { next(platform::TicksMs()); });
  loop.Run();
  printf("200 MB into a file: code %d, %d ms; a task on the same thread waited %d ms at most (goal at most 50)\n",
         fetcher.code(), static_cast<int>(platform::TicksMs() - start), static_cast<int>(longest));
}

}  // namespace

int main() {
  signal(SIGPIPE, SIG_IGN);
  platform::PlainLoop loop;
  const auto& authority = test::CertificateAuthority::Get();
  platform::SetExtraCaFile(authority.file());
  const test::TemporaryFolder folder;
  // In pieces: to free 200 MB at once would hold up this whole process.
  test::HttpServer files([](const test::HttpRequest&) { return test::HttpAnswer{.talk = SendFile}; });
  MeasureWaiting(files.Url("/"), folder / "file");

  test::HttpServer server(
      [](const test::HttpRequest&) {
        return test::HttpAnswer{200, std::string(500, 'x')};
      },
      authority.Issue("IP:127.0.0.1"));
  const std::string url = server.Url("/");
  std::string list;
  for (int i = 0; i < kRequests; ++i) list += "url = " + url + "\noutput = /dev/null\n";
  test::WriteText(folder / "list", list);
  const std::string curl =
      "curl --silent --parallel --cacert " + authority.file() + " --config " + folder / "list" + " 2>/dev/null";
  const auto times = bench::Compare(
      11, [&] { FetchAll(url); },
      [&] {
        if (system(curl.c_str()) != 0) abort();
      });
  bench::Report("http", 1.0, times, 1000, "ms");
}
