#pragma once

#include <functional>
#include <string>

#include "shared/json.h"

namespace xqp {

// Tells the maker's promotion service of an account that was added. The callback gets its answer, or null. Any thread
// with a runner, which hears it.
class MailPromotionService {
 public:
  using Callback = std::function<void(const shared::Json& data)>;
  static void Send(const std::string& json, Callback callback);
};

}  // namespace xqp
