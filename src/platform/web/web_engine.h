#pragma once

#include <string>

#include "platform/http/fetcher.h"

// The embedded browser. All of it lives on the UI thread. Its code is a library of its own (browser_module.h), which
// is loaded when a profile, a view or the user agent is asked for.
namespace platform::web {

void RegisterScheme(const std::string& scheme);  // once, before the application object exists

struct EngineOptions {
  bool gpu = false;
  std::string cache_folder, data_folder;  // of the own profile
  std::string dictionary_folder;          // spelling: *.bdic
  std::string accept_language;
  std::string product_token;  // stands in the own profile's user agent before "Safari"
};
// After the settings are read. The engine, which takes more memory than all the rest, begins to run with the first
// profile or view. False: there is no browser.
bool StartEngine(const EngineOptions& options);
bool IsRefusedToRoot();  // the engine's sandbox does not work for the administrator
void StopEngine();       // after the last view; ends the engine's processes

using WebProxy = http::Proxy;
// Of the whole process; kNone is that of the desktop. False for kSocks4, which the engine lacks: views then load
// nothing from outside.
bool SetProxy(const WebProxy& proxy);
std::string PlainUserAgent();  // of an ordinary browser: neither the product's nor the engine's token

}  // namespace platform::web
