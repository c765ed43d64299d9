#pragma once

#include <functional>

#include "protocol/proxy/custom_proxy.h"

// Whether a proxy of the user's own lets a connection through. UI thread.
namespace ui {

enum class ProxyValidity { kNoProxy = 0, kWorks = 1, kBroken = 2 };

// Connects through the proxy to host[:port] of the setting "ProxyTestHost", else to the server of the first account.
// With neither it is enough that the proxy takes the login. `reply` gets a mail::ProxyResult as a number; 0: it works.
void TestProxyValidity(const proxy::CustomProxy& proxy, std::function<void(int result)> reply);

// Tests the proxy that is in use, and tells `done`, which may be empty, then the observers of
// notify::ProxyNotification. Without a proxy, or anything to test it against, `done` gets kNoProxy at once, and nobody
// else hears anything.
void CheckProxyValidity(std::function<void(ProxyValidity validity)> done = {});

bool ProxySettingsEqual(const proxy::CustomProxy& a, const proxy::CustomProxy& b);

}  // namespace ui
