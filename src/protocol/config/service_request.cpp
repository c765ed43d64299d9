#include "protocol/config/service_request.h"

#include <map>
#include <mutex>

#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"

namespace protocol {
namespace {

using platform::http::Url;

constexpr int kIdleSeconds = 60;  // the set-up of an account may wait for the answer
constexpr int64_t kLargestAnswer = 1 << 20;

struct Endpoints {
  static Endpoints* GetInstance() { return platform::Lazy<Endpoints>::Get(); }
  std::mutex lock;
  std::map<Service, std::string> urls;
};

std::string GetServiceEndpoint(Service service) {
  Endpoints* const endpoints = Endpoints::GetInstance();
  std::lock_guard guard(endpoints->lock);
  return endpoints->urls[service];
}

// A redirect in the clear could lead to anybody's HTTPS server, so the scheme of the last address is not enough.
bool IsAuthentic(const std::string& asked, const std::string& answered) {
  const auto first = Url::Parse(asked), last = Url::Parse(answered);
  return first && last && first->scheme() == "https" && last->scheme() == "https" && first->host() == last->host() &&
         first->port() == last->port();
}

}  // namespace

void SetServiceEndpoint(Service service, std::string endpoint) {
  if (endpoint.ends_with('/')) endpoint.pop_back();
  if (!endpoint.empty() && !endpoint.contains("://")) endpoint.insert(0, "https://");
  Endpoints* const endpoints = Endpoints::GetInstance();
  std::lock_guard guard(endpoints->lock);
  endpoints->urls[service] = std::move(endpoint);
}

bool HasServiceEndpoint(Service service) {
  return !GetServiceEndpoint(service).empty();
}

void ServiceRequest::Start(Service service, const std::string& path, Callback callback) {
  Cancel();
  const std::string endpoint = GetServiceEndpoint(service);
  if (endpoint.empty()) {
    platform::TaskRunner::Current()->Post(weak_.Bind([callback = std::move(callback)] { callback({}); }));
    return;
  }
  request_ = std::make_unique<http::URLRequest>(endpoint + path, http::Method::kGet);
  request_->SetFetcherSetupCallback([](http::Fetcher* fetcher) {
    fetcher->SetIdleLimit(kIdleSeconds);
    fetcher->SetBodyLimit(kLargestAnswer);
  });
  request_->SetCompletionCallback([endpoint, callback = std::move(callback)](http::Fetcher* fetcher) {
    if (fetcher->status() != http::Fetcher::kSuccess) return callback({.status = ServiceAnswer::kFailed});
    callback({ServiceAnswer::kCame, IsAuthentic(endpoint, fetcher->url()), fetcher->code(),
              shared::JsonRead(fetcher->body())});
  });
  request_->Start();
}

void ServiceRequest::Cancel() {
  weak_.Invalidate();
  request_.reset();
}

}  // namespace protocol
