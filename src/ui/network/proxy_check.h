#pragma once

// This folder knows whether there is a network (--loopback-online for a machine that has only its loopback address) and
// whether the user's proxy works (tested against "proxy_test" of services.json, else the server of the first account).
// What the main window does about events of the hub is in MainWindowNotifications; what lasts is shown by
// MainBottomTips. Settings that windows keep in memory are stored together at the end (global_settings.h).

#include <functional>

#include "protocol/proxy/custom_proxy.h"

// Whether a proxy of the user's own lets a connection through. UI thread.
namespace ui {

enum class ProxyValidity { kNoProxy = 0, kWorks = 1, kBroken = 2 };

// Connects through the proxy to host[:port] that services.json names in "proxy_test", else to the server of the first
// account. With neither it is enough that the proxy takes the login. `reply` gets a mail::ProxyResult as a number; 0:
// it works.
void TestProxyValidity(const proxy::CustomProxy& proxy, std::function<void(int result)> reply);

// Tests the proxy that is in use, and tells `done`, which may be empty, then the observers of
// notify::ProxyNotification. Without a proxy, or anything to test it against, `done` gets kNoProxy at once, and nobody
// else hears anything.
void CheckProxyValidity(std::function<void(ProxyValidity validity)> done = {});

bool ProxySettingsEqual(const proxy::CustomProxy& a, const proxy::CustomProxy& b);

}  // namespace ui
