#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/http/fetcher.h"
#include "platform/http/url.h"

namespace http {

using platform::http::Fetcher;
using platform::http::Method;

// The one way in which the client's own code asks something by HTTP: it names the product, and takes the proxy that the
// user has when it starts. Without one it connects directly, unless the client was started with
// --enable-resolve-proxies. Lives on the thread that starts it, and calls back there. Who destroys it hears nothing
// more; any callback but that of the set-up may do so.
class URLRequest {
 public:
  using Callback = std::function<void(Fetcher* fetcher)>;
  using ProgressCallback = std::function<void(Fetcher* fetcher, int64_t current, int64_t total)>;

  URLRequest(std::string url, Method method) : url_(std::move(url)), method_(method) {}
  URLRequest(const platform::http::Url& url, Method method) : URLRequest(url.text(), method) {}
  URLRequest(const URLRequest&) = delete;

  void SetFetcherSetupCallback(Callback callback) { setup_ = std::move(callback); }     // adds headers, body and limits
  void SetCompletionCallback(Callback callback) { completion_ = std::move(callback); }  // whatever the outcome
  void SetDownloadProgressCallback(ProgressCallback callback) { download_progress_ = std::move(callback); }
  void SetUploadProgressCallback(ProgressCallback callback) { upload_progress_ = std::move(callback); }
  // Either takes the place of the user's proxy.
  void SetProxyContext(platform::http::ContextPtr context) { context_ = std::move(context); }
  void SetUseSystemProxy(bool use) { use_system_proxy_ = use; }

  void Start();  // once
  void Cancel() { fetcher_.reset(); }

 private:
  platform::http::ContextPtr MakeContext() const;

  const std::string url_;
  const Method method_;
  Callback setup_, completion_;
  ProgressCallback download_progress_, upload_progress_;
  platform::http::ContextPtr context_;
  bool use_system_proxy_ = false, started_ = false;
  std::unique_ptr<Fetcher> fetcher_;
};

}  // namespace http
