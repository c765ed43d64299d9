/*
 * Gives the network tests a client with its own profile and a web server whose answer can be
 * changed at will. The settings that name the services are set first and the client is started
 * after them, so changing them goes together with a restart. The profile stays the same over
 * restarts, which lets a test see what was stored.
 */
#pragma once

#include <gmock/gmock.h>

#include <mutex>

#include "platform/sockets/trust.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/service_settings.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/http_server.h"
#include "tests/peers/proxy_server.h"

namespace test {

// A server that gives every request the answer of the moment, and remembers the requests.
class ServiceServer {
 public:
  explicit ServiceServer(bool secure = false)
      : secure_(secure),
        server_(std::bind_front(&ServiceServer::Serve, this),
                secure ? std::optional(CertificateAuthority::Get().Issue("DNS:localhost")) : std::nullopt) {
    // The test authority has to be trusted, or the client would refuse the certificate for
    // localhost.
    if (secure) platform::SetExtraCaFile(CertificateAuthority::Get().file());
  }
  std::string host() const { return "localhost:" + std::to_string(server_.port()); }
  std::string url() const { return (secure_ ? "https://" : "http://") + host(); }

  void SetBody(std::string body) { SetAnswer({.body = std::move(body)}); }
  void SetAnswer(HttpAnswer answer) {
    std::lock_guard guard(lock_);
    answer_ = std::move(answer);
  }
  // A copy made under the lock, since the server may be adding requests at the same time.
  std::vector<HttpRequest> requests() const {
    std::lock_guard guard(lock_);
    return requests_;
  }

 private:
  HttpAnswer Serve(const HttpRequest& request) {
    std::lock_guard guard(lock_);
    // Noted before the answer is given, so a request that is never answered counts as well.
    requests_.push_back(request);
    return answer_;
  }

  const bool secure_;
  mutable std::mutex lock_;
  HttpAnswer answer_;
  std::vector<HttpRequest> requests_;
  // Declared last: it starts when the lock and the answer exist, and it ends before they are
  // destroyed.
  HttpServer server_;
};

class NetworkFixture : public testing::Test {
 protected:
  NetworkFixture() {
    // Takes away the services that an earlier test has named.
    shared::SetServiceSettings({});
    Restart();
  }
  void Restart() {
    // The old client must be gone before the new one opens the same profile; assigning alone would
    // have both at once.
    client_.reset();
    client_ = std::make_unique<Client>(profile_.path());
  }
  void NameServices(const std::string& url) {  // with a restart
    using Object = shared::Json::Object;
    shared::SetServiceSettings(
        Object{{"web_services", Object{{"app_config", url}, {"app_track", url}, {"client_api", url}}},
               {"corporate_mail", Object{{"host", "mail.corp.example"}}}});
    Restart();
  }
  static proxy::CustomProxyManager* Proxies() { return proxy::CustomProxyManager::GetInstance(); }
  static void UseProxy(int type, const ProxyServer& server, const std::string& user = "",
                       const std::string& password = "") {
    Proxies()->SetProxyConfig(
        std::make_shared<proxy::CustomProxy>(proxy::CustomProxy{type, "127.0.0.1", server.port(), user, password}),
        true);
  }
  // Gives up after 60000 ms and returns false, so callers have to check the result.
  static bool Await(const std::function<bool()>& done) { return RunUntil(done, 60000); }

  // What a query answers; null when that is its answer.
  template <class Result, class Query>
  static Result Ask(Query* query) {
    // A list rather than a single Result, because the answer itself can be null: an empty list
    // means that none has come.
    std::vector<Result> answers;
    query->Start([&](Result result) { answers.push_back(std::move(result)); });
    EXPECT_TRUE(Await([&] { return !answers.empty(); }));
    return answers.empty() ? Result() : std::move(answers.front());
  }

  // Declared before the client, so the folder is removed only after the client has ended.
  const TemporaryFolder profile_;
  std::unique_ptr<Client> client_;
};

}  // namespace test
