#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/base/exit_manager.h"

namespace shared {

// Once at the start, before anybody asks; the functions below end the process without it. The getter answers "a.b.c.d".
void SetAppVersionGetter(const std::function<std::string()>& getter);
std::string CurrentModuleVersionGetter();  // the version of this build

std::string GetAppVersion();       // a.b.c.d
std::string GetAppShortVersion();  // a.b.c
uint64_t GetAppVersionNumber();    // 1.2.3.4: 10020030004; 9999999999999 for what does not fit
std::string GetProductToken();     // of our own requests: "QuorvanePC/a.b.c.d"
std::string GetPlatformCode();     // "10": this kind of client, on the push and cloud channel

std::string MakeClientId();  // 32 upper-case hexadecimal digits

// Names this installation towards servers. Made anew until the stored one is set. Any thread.
class ClientId {
 public:
  static ClientId* GetInstance() { return platform::Lazy<ClientId>::Get(); }
  std::string Get() const;
  void Set(const std::string& id);

 private:
  mutable std::mutex lock_;
  std::string id_ = MakeClientId();
};

}  // namespace shared
