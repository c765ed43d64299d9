#include "platform/sockets/trust.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"

namespace platform {
namespace {

constexpr char kSystemCaFile[] = "/etc/ssl/certs/ca-certificates.crt";

std::string& ExtraCaFile() {
  static std::string* const path = new std::string;
  return *path;
}

void Load(X509_STORE* store, const std::string& path) {
  if (X509_STORE_load_file(store, path.c_str()) == 1) return;
  LOG(ERROR) << "Read authorities of " << path << " failed: " << ERR_reason_error_string(ERR_peek_last_error());
  ERR_clear_error();
}

// What an installation brings along serves a computer that has none of its own.
std::string GetCaFile() {
  const std::string own = JoinPath(GetKnownFolder(KnownFolder::kLibrary), "data/ca-certificates.crt");
  return !PathExists(kSystemCaFile) && PathExists(own) ? own : kSystemCaFile;
}

X509_STORE* LoadAuthorities() {
  X509_STORE* store = X509_STORE_new();
  Load(store, GetCaFile());
  if (!ExtraCaFile().empty()) Load(store, ExtraCaFile());
  // A certificate that the user put among the authorities is trusted, also when it is no root.
  X509_STORE_set_flags(store, X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_TRUSTED_FIRST);
  return store;
}

SSL_CTX* MakeContext() {
  SSL_CTX* context = SSL_CTX_new(TLS_client_method());
  SSL_CTX_set1_cert_store(context, TrustedAuthorities());
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
  // Many servers just close. What they send has an end of its own, so nothing is cut unseen.
  SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);
  SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  return context;
}

}  // namespace

void SetExtraCaFile(const std::string& path) {
  ExtraCaFile() = path;
}

x509_store_st* TrustedAuthorities() {
  static X509_STORE* const store = LoadAuthorities();
  return store;
}

ssl_ctx_st* ClientTlsContext() {
  static SSL_CTX* const context = MakeContext();
  return context;
}

}  // namespace platform
