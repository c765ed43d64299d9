#pragma once

#include <memory>

#include "platform/web/web_view.h"

class QWebEnginePage;

namespace platform::web::internal {

// Whom the engine's objects tell. Once the view closes that is nobody: they end with events of their own.
class Listener {
 public:
  explicit Listener(WebViewClient* client) : client_(std::make_shared<WebViewClient*>(client)) {}
  WebViewClient* operator->() const { return *client_; }
  void Close() {
    static WebViewClient nobody;
    *client_ = &nobody;
  }

 private:
  const std::shared_ptr<WebViewClient*> client_;
};

// Holds the page's profile, too, which has to outlive it.
using PagePtr = std::shared_ptr<QWebEnginePage>;

// A page of the engine: goes only where its listener lets it, and opens neither windows nor boxes for passwords.
// Null: no engine runs.
PagePtr MakePage(const std::shared_ptr<WebProfile>& profile, const Listener& listener, const WebViewOptions& options);

}  // namespace platform::web::internal
