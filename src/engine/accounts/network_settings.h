#pragma once

namespace qx {

// The two halves of the start that decide where requests go.
void LoadProxySettings();  // QX_DB
// UI thread, once the settings are loaded: names the maker's services, and from now on tells notify::ProxyNotification
// of every change of the proxy.
void ApplyNetworkSettings();

}  // namespace qx
