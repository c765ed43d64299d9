#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/base/weak.h"
#include "protocol/channel/channel_key.h"
#include "protocol/channel/request.h"

namespace xqp {

// Finds out which server serves a user, by the locate service. That has several addresses, which are tried in turn.
// Answers are kept until the network changes. QX_MAIL.
class LocateManager {
 public:
  using Callback = std::function<void(const std::string& host)>;  // "name:port"; "": nobody knows

  void Locate(const ChannelKey& key, Callback callback);       // may answer at once
  void Forget(const ChannelKey& key) { located_.erase(key); }  // nobody answers there
  void ForgetAll() { located_.clear(); }
  void Stop();  // answers all that wait

 private:
  void TrySource(const ChannelKey& key, size_t source);
  void DidTry(const ChannelKey& key, size_t source, RequestStatus status, const JsonResult& result);
  void Finish(const ChannelKey& key, std::vector<std::string> hosts);

  std::map<ChannelKey, std::vector<std::string>> located_;
  std::map<ChannelKey, std::vector<Callback>> pending_;
  platform::WeakBinder weak_;
};

// "host:1,2" is "host:1" and "host:2"; without a port it is 80.
std::vector<std::string> SplitAddress(const std::string& address);

}  // namespace xqp
