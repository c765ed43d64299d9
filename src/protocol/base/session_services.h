#pragma once

#include <functional>
#include <memory>
#include <string>

#include "protocol/base/session_info.h"
#include "protocol/proxy/custom_proxy.h"
#include "shared/error.h"

namespace platform {
class Canceller;
}

namespace mail {

// What a session asks of the rest of the program, on its own thread. Each waits, and returns early when the canceller
// fires.
struct SessionServices {
  enum class Token { Ok, Refused, Unreachable };

  // Null: connect directly. Without this function every session takes the user's proxy.
  std::function<std::shared_ptr<const proxy::CustomProxy>(const SessionInfo&, platform::Canceller*)> find_proxy;
  // refused: the token that the server has just turned down, or empty. Without this function no token can be had.
  std::function<Token(const SessionInfo&, const std::string& refused, platform::Canceller*, std::string* token)>
      get_access_token;
  // Told of each login that the server refuses until the user does something, and of the next one that it accepts. It
  // may not wait.
  std::function<void(const SessionInfoPtr& info, bool accepted)> did_log_in;
  // Told what keeps a server from being asked, whatever it is, and null when it can be asked; each time that this has
  // changed. It may not wait.
  std::function<void(const SessionInfoPtr& info, const shared::ErrorPtr& error)> did_reach;

  // Seconds. answer: without a byte; long_answer: after the last dot, APPEND, SEARCH, COPY, MOVE, EXPUNGE.
  int connect = 15, answer = 60, long_answer = 300, idle = 1200;
  // For so long a selected folder is supposed to be the one that it was.
  int trusted_selection = 10;
};
SessionServices& GetSessionServices();  // change it only while no operation runs

}  // namespace mail
