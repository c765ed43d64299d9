#pragma once

// This folder asks the maker's services for switches. shared/service_settings.h tells where they are, and is read at
// the start: a service that is not named is not asked, and its query fails, as does one whose answer is not whole after
// a minute. engine/accounts/oauth_switch_status.h holds the answers. One of them can move an account of the corporate
// mail to another IMAP server (engine/accounts/force_change_server_config_flow.h): only when it came over HTTPS, and
// never from an encrypted server to one in the clear.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/base/weak.h"
#include "protocol/config/service_request.h"

namespace protocol {

// Asks a service for a switch and stores the answer in app.db. When none comes in time that is of use, the one that was
// stored last stands in. Lives on the thread that starts it; who drops it hears nothing more.
class SwitchQuery {
 public:
  struct Kind {
    Service service;
    const char* name;                                            // in the log
    const char* key;                                             // in app.db
    const char* message_key;                                     // where an answer says why it is a refusal
    shared::Json (*to_stored_form)(const shared::Json& answer);  // null: the answer lacks the switch
  };
  // The switch in its stored form; none: nothing came, and nothing is stored. It may destroy the query.
  using Callback = std::function<void(const std::optional<shared::Json>& value, bool from_network)>;

  SwitchQuery(const Kind& kind, int64_t timeout_ms) : kind_(kind), timeout_ms_(timeout_ms) {}

  // In place of what runs, which never answers.
  void Start(const std::string& path, Callback callback);

 private:
  void Cancel();
  void Finish(const ServiceAnswer& answer);
  shared::Json Parse(const shared::Json& root) const;
  void FallBack();
  void Deliver(const std::optional<shared::Json>& value, bool from_network);

  const Kind kind_;
  const int64_t timeout_ms_;
  ServiceRequest request_;
  Callback callback_;
  platform::WeakBinder weak_;
};

}  // namespace protocol
