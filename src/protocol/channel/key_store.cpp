#include "protocol/channel/key_store.h"

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"

namespace xqp {
namespace {

using platform::crypto::RsaPublicKey;

std::string ToPem(std::string_view der) {
  constexpr size_t kLine = 64;
  const std::string text = platform::crypto::Base64Encode(der);
  std::string pem = "-----BEGIN PUBLIC KEY-----\r\n";
  for (size_t at = 0; at < text.size(); at += kLine) pem += text.substr(at, kLine) + "\r\n";
  return pem + "-----END PUBLIC KEY-----";
}

// Of whole bytes.
std::string ToWholeBytes(const std::string& hex) {
  return hex.size() % 2 == 0 ? hex : "0" + hex;
}

}  // namespace

void KeyStore::Load(platform::Task done) {
  const auto read = [] {
    const storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    return settings ? settings->GetRoravPK() : std::string();
  };
  auto take = weak_.Bind([this, done = std::move(done)](const std::string& stored_key) mutable {
    KeyPtr key = stored_key.empty() ? nullptr : RsaPublicKey::FromPem(stored_key);
    if (!key) key = RsaPublicKey::FromPem(shared::GetServiceText("channel.session_key"));
    SetKeys(RsaPublicKey::FromPem(shared::GetServiceText("channel.update_key")), std::move(key));
    done();
  });
  if (shared::PostTaskForResult(shared::QX_DB, read, std::move(take))) return;
}

void KeyStore::SetKeys(KeyPtr update_key, KeyPtr session_key) {
  update_key_ = std::move(update_key);
  session_key_ = std::move(session_key);
}

bool KeyStore::Update(std::string_view sealed) {
  const auto der = update_key_ ? update_key_->Recover(sealed) : std::nullopt;
  const KeyPtr key = der ? RsaPublicKey::FromDer(*der) : nullptr;
  if (!key) {
    LOG(ERROR) << "A server of the channel hands out a key that is not genuine";
    return false;
  }
  session_key_ = key;
  LOG(INFO) << "XQP client update pk.";
  shared::PostTaskToDb([pem = ToPem(*der)] {
    if (storage::AppConfigProvider* const settings = storage::GetAppConfigProvider()) settings->SetRoravPK(pem);
  });
  return true;
}

std::string GetKeyName(const RsaPublicKey& key) {
  return platform::crypto::Hash(platform::crypto::HashKind::kMd5,
                                ToWholeBytes(key.modulus()) + "," + ToWholeBytes(key.exponent()));
}

}  // namespace xqp
