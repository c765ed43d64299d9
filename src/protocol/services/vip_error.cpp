#include "protocol/services/vip_error.h"

#include <iterator>

namespace xqp {

shared::ErrorPtr HandleVipError(int32_t kind, const std::string& text) {
  constexpr const char* kTexts[] = {"Error execute.", "Time out.", "Error net link.", "Content is too long.",
                                    "Error other."};
  const bool is_known = kind >= 0 && kind < static_cast<int32_t>(std::size(kTexts));
  return shared::MakeNetError(kind, "VipErrorDomail", !text.empty() ? text : is_known ? kTexts[kind] : "Error http.");
}

}  // namespace xqp
