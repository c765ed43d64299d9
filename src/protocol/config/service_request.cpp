#include "protocol/config/service_request.h"

#include <map>
#include <mutex>

#include "platform/base/exit_manager.h"

namespace protocol {
namespace {

using platform::http::Url;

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

// No step between the two was in the clear: see SetStayEncrypted.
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

void ServiceRequest::Start(Service service, const std::string& path, Callback callback, int64_t timeout_ms) {
  Ask(service, path, nullptr, std::move(callback), timeout_ms);
}

void ServiceRequest::StartPost(Service service, const std::string& path, const std::string& form, Callback callback) {
  Ask(service, path, &form, std::move(callback), kTimeoutMs);
}

void ServiceRequest::Ask(Service service, const std::string& path, const std::string* form, Callback callback,
                         int64_t timeout_ms) {
  Cancel();
  callback_ = std::move(callback);
  const std::string endpoint = GetServiceEndpoint(service);
  if (endpoint.empty()) return timer_.Start(0, [this] { Finish({}); });
  timer_.Start(timeout_ms, [this] { Finish({.status = ServiceAnswer::kTimedOut}); });
  request_ = std::make_unique<http::URLRequest>(endpoint + path, form ? http::Method::kPost : http::Method::kGet);
  request_->SetFetcherSetupCallback([form](http::Fetcher* fetcher) {  // during Start
    if (form) fetcher->SetBody("application/x-www-form-urlencoded", *form);
    fetcher->SetStayEncrypted(true);
    fetcher->SetBodyLimit(kLargestAnswer);
  });
  request_->SetCompletionCallback([this, endpoint](http::Fetcher* fetcher) {
    if (fetcher->status() != http::Fetcher::kSuccess) return Finish({.status = ServiceAnswer::kFailed});
    Finish({ServiceAnswer::kCame, IsAuthentic(endpoint, fetcher->url()), fetcher->code(), fetcher->body()});
  });
  request_->Start();
}

void ServiceRequest::Cancel() {
  timer_.Stop();
  request_.reset();
}

void ServiceRequest::Finish(const ServiceAnswer& answer) {
  Cancel();
  std::exchange(callback_, nullptr)(answer);
}

}  // namespace protocol
