#pragma once

#include <string>

struct ssl_ctx_st;
struct x509_store_st;

namespace platform {

void SetExtraCaFile(const std::string& path);  // authorities beside the system's, for all TLS; before the first use

// The authorities of this process, read by the first caller. Inside `platform` only.
x509_store_st* TrustedAuthorities();
// For all TLS of ours: those authorities, the certificate always checked, TLS 1.2 or newer.
ssl_ctx_st* ClientTlsContext();

}  // namespace platform
