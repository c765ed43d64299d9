#include "protocol/http/url_request.h"

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/version.h"

namespace http {

void URLRequest::Start() {
  if (std::exchange(started_, true)) LOG(ERROR) << "Start: Called twice!!!";
  fetcher_ = std::make_unique<Fetcher>(url_, method_, context_ ? context_ : MakeContext());
  if (download_progress_) fetcher_->SetProgress(std::bind_front(download_progress_, fetcher_.get()));
  if (upload_progress_) fetcher_->SetUploadProgress(std::bind_front(upload_progress_, fetcher_.get()));
  if (setup_) setup_(fetcher_.get());
  fetcher_->Start([this] {
    if (const Callback completion = completion_) completion(fetcher_.get());
  });
}

platform::http::ContextPtr URLRequest::MakeContext() const {
  auto context = std::make_shared<platform::http::Context>();
  context->user_agent = shared::GetProductToken();
  if (use_system_proxy_) {
    context->system_proxy = true;
  } else if (const proxy::CustomProxyPtr custom = proxy::CustomProxyManager::GetInstance()->GetProxyConfig()) {
    proxy::ApplyCustomProxyToBuilder(context.get(), *custom);
  } else {
    context->system_proxy = platform::CommandLine::ForProcess().Has("enable-resolve-proxies");
  }
  return context;
}

}  // namespace http
