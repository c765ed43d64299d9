#pragma once

#include "platform/web/web_engine.h"

// The browser has one proxy for all its pages. UI thread.
namespace ui {

void FollowUserProxy();  // from now on, wherever nobody has set another one. Before a page loads anything from outside

// Another one while this lives; the newest counts.
class WebProxyOverride {
 public:
  explicit WebProxyOverride(const platform::web::WebProxy& proxy);
  ~WebProxyOverride();
  WebProxyOverride(const WebProxyOverride&) = delete;
};

}  // namespace ui
