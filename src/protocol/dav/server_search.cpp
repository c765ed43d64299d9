#include "protocol/dav/server_search.h"

#include <algorithm>

#include "platform/http/url.h"
#include "platform/sockets/dns.h"

namespace webdav {
namespace {

// Whoever answers like this to a stranger knows the service; the answer is where he was led.
struct ProbeResponseSerializer : ResultSerializer<std::string> {
  bool IsSuccess(const http::Fetcher& fetcher) const override { return fetcher.code() == 401 || fetcher.code() == 207; }
  std::optional<std::string> Parse(const http::Fetcher& fetcher) const override { return fetcher.url(); }
};

}  // namespace

// The port belongs to the host.
ServerPlace ParseServerPlace(const std::string& server) {
  const auto url = platform::http::Url::Parse(server);
  if (!url) return {.host = server};
  ServerPlace place = {url->host().contains(':') ? "[" + url->host() + "]" : url->host(), url->path()};
  if (url->has_port()) place.host += ":" + std::to_string(url->port());
  return place;
}

ServerSearch::ServerSearch(std::string service, const std::string& domain, const std::string& servers)
    : service_(std::move(service)), servers_(servers.empty() ? domain : servers) {
  for (const std::string& host : {domain, service_ + "." + domain, "dav." + domain, servers}) {
    const bool is_name = !host.empty() && !host.ends_with('.') && !platform::IsIpAddress(host);
    if (is_name && std::ranges::find(hosts_, host) == hosts_.end()) hosts_.push_back(host);
  }
}

void ServerSearch::Start(Callback callback) {
  callback_ = std::move(callback);
  settings_.Start(servers_, [this](const ServerConfig* known) {
    if (!known) return TryHost();
    const std::string& server = service_ == "caldav" ? known->caldav_server : known->carddav_server;
    const Callback callback = callback_;  // it may drop this object
    callback(server.empty() ? std::nullopt : std::optional(ParseServerPlace(server)));
  });
}

void ServerSearch::TryHost() {
  const Callback callback = callback_;  // it may drop this object
  if (hosts_.empty()) return callback(std::nullopt);
  auto request = std::make_shared<RequestSerializer>();
  request->method = Method::kPropfind;
  request->host = hosts_.front();
  request->path = "/.well-known/" + service_;
  request->headers = {"Depth: 0"};
  hosts_.pop_front();
  request_ =
      std::make_unique<WebDavRequest>(request, std::make_shared<ProbeResponseSerializer>(),
                                      [this, callback](const std::optional<std::string>& url, const shared::ErrorPtr&) {
                                        url ? callback(ParseServerPlace(*url)) : TryHost();
                                      });
  request_->Start();
}

}  // namespace webdav
