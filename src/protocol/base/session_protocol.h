#pragma once

#include <memory>

#include "protocol/base/session_info.h"

namespace mail {

class Session;

// What the sessions of one protocol have of their own. Each protocol has one, and gives it to its operation manager.
struct SessionProtocol {
  ServerKind kind;
  std::unique_ptr<Session> (*make_session)();
  int most_sessions;   // for one login
  int rest_seconds;    // how long one waits for further work
  bool ends_its_work;  // also while the client quits
};

}  // namespace mail
