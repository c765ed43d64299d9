/*
 * Turns the server settings of an account into JSON and back. The three mail protocols share a
 * common part, to which each adds its own fields; ActiveSync and the webmail share only the
 * handling of user and password. Secrets go through SealText on the way out and OpenSealedText on
 * the way in, and one that does not open becomes empty instead of failing the read. FromJson
 * refuses only what is no object.
 */
#include "entity/server_config.h"

#include "entity/sealed_text.h"

namespace entity {
namespace {

void SetCredentials(shared::Json* object, const std::string& user, const std::string& pass) {
  if (!user.empty()) object->Set("user", user);
  if (std::string sealed = SealText(pass); !sealed.empty()) object->Set("pass", std::move(sealed));
}

// The password is overwritten even when "pass" is missing or does not open: it is empty then, and
// no former one survives.
void GetCredentials(const shared::Json& object, std::string* user, std::string* pass) {
  object.Get("user", user);
  *pass = OpenSealedText(object.Get("pass", std::string())).value_or("");
}

void SetRefreshToken(shared::Json* object, const std::string& token) {
  if (!token.empty()) object->Set("sealedRefreshToken", SealText(token));
}

// The sealed token wins: if it is there but does not open, the token becomes empty and
// "refreshToken" is not tried.
void GetRefreshToken(const shared::Json& object, std::string* token) {
  if (std::string sealed; object.Get("sealedRefreshToken", &sealed)) {
    *token = OpenSealedText(sealed).value_or("");
  } else {
    object.Get("refreshToken", token);
  }
}

// Numbers of other widths are stored as well; their low bits count.
template <class T>
void GetLowBits(const shared::Json& object, std::string_view key, T* out) {
  // For the 16-bit port, 66529 gives 993 (66529 - 65536); for an 8-bit field, 257 gives 1. Without
  // the key *out stays, so the defaults stand.
  if (int32_t value = 0; object.Get(key, &value)) *out = static_cast<T>(value);
}

}  // namespace

// Leaves out the host, for there the protocols differ: IMAP and POP write it in any case, SMTP
// only when it is set. FromCommonJson reads it for all three.
shared::Json MailServerConfig::ToCommonJson() const {
  shared::Json result;
  SetCredentials(&result, user, pass);
  result.Set("port", port);
  result.Set("sslType", static_cast<int32_t>(sslType));
  result.Set("verifyMethod", verifyMethod);
  return result;
}

void MailServerConfig::FromCommonJson(const shared::Json& value) {
  GetCredentials(value, &user, &pass);
  value.Get("host", &host);
  GetLowBits(value, "port", &port);
  GetLowBits(value, "sslType", &sslType);
  GetLowBits(value, "verifyMethod", &verifyMethod);
}

shared::Json IMAPServerConfig::ToJson() const {
  shared::Json result = ToCommonJson();
  result.Set("host", host);
  SetRefreshToken(&result, refreshToken);
  return result;
}

bool IMAPServerConfig::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  FromCommonJson(value);
  GetRefreshToken(value, &refreshToken);
  return true;
}

shared::Json SMTPServerConfig::ToJson() const {
  shared::Json result = ToCommonJson();
  if (!host.empty()) result.Set("host", host);
  SetRefreshToken(&result, refreshToken);
  return result;
}

bool SMTPServerConfig::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  FromCommonJson(value);
  GetRefreshToken(value, &refreshToken);
  return true;
}

shared::Json POPServerConfig::ToJson() const {
  shared::Json result = ToCommonJson();
  result.Set("host", host);
  result.Set("retentionTime", retentionTime);
  return result;
}

bool POPServerConfig::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  FromCommonJson(value);
  value.Get("retentionTime", &retentionTime);
  return true;
}

shared::Json ActiveSyncServerConfig::ToJson() const {
  shared::Json result;
  SetCredentials(&result, user, pass);
  result.Set("url", url);
  result.Set("server_domain", server_domain);
  result.Set("verify_domain", verify_domain);
  result.Set("supported_command", supported_command);
  result.Set("supported_version", supported_version);
  result.Set("filter_type", filter_type);
  result.Set("device_id", device_id);
  result.Set("policy_key", policy_key);
  result.Set("sync_key", sync_key);
  return result;
}

bool ActiveSyncServerConfig::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  GetCredentials(value, &user, &pass);
  value.Get("url", &url);
  value.Get("server_domain", &server_domain);
  value.Get("verify_domain", &verify_domain);
  value.Get("supported_command", &supported_command);
  value.Get("supported_version", &supported_version);
  value.Get("filter_type", &filter_type);
  value.Get("device_id", &device_id);
  value.Get("policy_key", &policy_key);
  value.Get("sync_key", &sync_key);
  return true;
}

shared::Json RoravServerConfig::ToJson() const {
  // It may be that neither credential is written, and FromJson takes nothing but an object, so the
  // result is made one from the start.
  shared::Json result = shared::Json::MakeObject();
  SetCredentials(&result, user, pass);
  return result;
}

bool RoravServerConfig::FromJson(const shared::Json& value) {
  if (!value.IsObject()) return false;
  GetCredentials(value, &user, &pass);
  return true;
}

}  // namespace entity
