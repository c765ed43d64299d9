#pragma once

#include <cstdint>
#include <string>

#include "platform/base/exit_manager.h"
#include "protocol/channel/request.h"

namespace xqp {

// Sends single records to the maker's log service. This is not the client's own log.
class Logger {
 public:
  static Logger* GetInstance() { return platform::Lazy<Logger>::Get(); }

  void Init(const std::string& client_id);  // UI thread, at the start
  // Any thread after that; it hears the answer. Before it nothing is sent, and none comes.
  void Write(int32_t kind, const std::string& category, const std::string& detail, const std::string& text,
             Request::Callback callback);

 private:
  std::string client_id_, system_version_;
};

}  // namespace xqp
