/*
 * Offers an update over HTTPS, signed with a random key that is made for each server object. Offer
 * builds the document and signs it, then sets it and the package as the answers that Serve gives.
 * Setters, getters and Serve take the same lock, since requests may come while a test changes or
 * reads the answers.
 */
#include "tests/peers/update_server.h"

#include "platform/crypto/crypto.h"
#include "platform/crypto/signing_key.h"
#include "tests/peers/certificates.h"

namespace test {

using platform::crypto::HashHex;
using platform::crypto::HashKind;

UpdateServer::UpdateServer()
    : private_key_(platform::crypto::RandomBytes(32)),
      server_(std::bind_front(&UpdateServer::Serve, this), CertificateAuthority::Get().Issue("DNS:localhost")) {}

std::string UpdateServer::url() const {
  return "https://localhost:" + std::to_string(server_.port());
}

std::string UpdateServer::public_key() const {
  return platform::crypto::Base64Encode(platform::crypto::GetEd25519PublicKey(private_key_));
}

// Signs the text while its "sign" is still empty and then puts the signature between those quotes,
// so a check has to empty the field again first. The document must hold the field in exactly this
// spelling.
std::string UpdateServer::Sign(std::string document) const {
  const std::string empty = R"("sign": "")";
  const std::string signature = platform::crypto::Base64Encode(platform::crypto::SignEd25519(private_key_, document));
  return document.insert(document.find(empty) + empty.size() - 1, signature);
}

// `members` goes in unchanged before the closing brace, so it brings its own leading comma.
// Document and package are set under separate locks: call this before the client asks.
void UpdateServer::Offer(const std::string& version, const std::string& package, const std::string& members) {
  const std::string object = R"({"ver": ")" + version + R"(", "url": ")" + url() + R"(/package", "md5": ")" +
                             HashHex(HashKind::kMd5, package) + R"(", "sha256": ")" +
                             HashHex(HashKind::kSha256, package) + "\"" + members + "}";
  SetDocument({.body = Sign(R"({"sign": "", "full": [)" + object + "]}")});
  SetPackageAnswer({.body = package});
}

void UpdateServer::SetDocument(HttpAnswer answer) {
  std::lock_guard guard(lock_);
  document_ = std::move(answer);
}

void UpdateServer::SetPackageAnswer(HttpAnswer answer) {
  std::lock_guard guard(lock_);
  package_ = std::move(answer);
}

std::string UpdateServer::document() const {
  std::lock_guard guard(lock_);
  return document_.body;
}

std::vector<std::string> UpdateServer::targets() const {
  std::lock_guard guard(lock_);
  return targets_;
}

HttpAnswer UpdateServer::Serve(const HttpRequest& request) {
  std::lock_guard guard(lock_);
  // Noted before the target is judged, so that those answered with 404 are listed too.
  targets_.push_back(request.target);
  if (request.target == "/quorvane/update2/update_config.json") return document_;
  if (request.target != "/package") return {.code = 404};
  ++downloads_;
  return package_;
}

}  // namespace test
