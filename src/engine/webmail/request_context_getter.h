#pragma once

#include "protocol/rorav/request_context.h"

namespace qx {

// Knows which accounts have webmail. UI thread.
class RequestContextGetter final : public rorav::ContextProvider {
 public:
  std::shared_ptr<rorav::RequestContext> GetContext(int64_t account) override;
};

}  // namespace qx
