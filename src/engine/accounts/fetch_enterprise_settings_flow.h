#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/settings.h"
#include "platform/base/weak.h"
#include "protocol/http/url_request.h"
#include "shared/error.h"

namespace qx {

// What a domain of the enterprise mail publishes for one of its users.
struct EnterpriseSettings {
  std::vector<entity::MailAddress> senders;  // those that were audited
  std::vector<entity::WebSignature> signatures;
  std::string defaultSender;
  int32_t nameOption = 0;
  bool bigattach = false;  // huge attachments are offered
};

// Fetches them over HTTPS with the user's login. Lives on the UI thread with its owner; who drops it hears nothing
// more.
class FetchEnterpriseSettingsFlow {
 public:
  // Null settings with an error. It may destroy the flow.
  using Callback = std::function<void(const shared::ErrorPtr& error, std::unique_ptr<EnterpriseSettings> settings)>;

  FetchEnterpriseSettingsFlow(std::string user, std::string password, std::string host)
      : user_(std::move(user)), password_(std::move(password)), host_(std::move(host)) {}
  void Start(Callback callback);  // once; answers later, never at once

 private:
  void DidFetch(int code, const std::string& body);

  const std::string user_, password_, host_;
  std::unique_ptr<http::URLRequest> request_;
  Callback callback_;
  platform::WeakBinder weak_;
};

}  // namespace qx
