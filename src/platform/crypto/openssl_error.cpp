#include "platform/crypto/openssl_error.h"

#include <openssl/err.h>

#include "platform/base/log.h"

namespace platform::crypto {

void LogOpensslError(std::string_view what) {
  char text[256] = "no reason given";
  if (const unsigned long code = ERR_peek_last_error(); code != 0) ERR_error_string_n(code, text, sizeof text);
  ERR_clear_error();
  LOG(ERROR) << what << ": " << text;
}

}  // namespace platform::crypto
