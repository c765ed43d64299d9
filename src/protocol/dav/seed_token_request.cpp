/*
 * Asks a service for the servers of a mail domain and decrypts its answer with a key made from the
 * time of the question. Start notes that time and sends it along; OnComplete derives the key from
 * the same time_, so one object serves one question at a time.
 */
#include "protocol/dav/seed_token_request.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "protocol/config/server_config_reader.h"
#include "protocol/signing/seed_token.h"
#include "shared/url_text.h"
#include "shared/version.h"

namespace webdav {

void SeedTokenRequest::Start(const std::string& domain, Callback callback) {
  answered_ = false;
  time_ = platform::NowSeconds();
  const std::string path = "/dfq.do?p=client&t=" + std::to_string(static_cast<int32_t>(time_)) +
                           "&d=" + shared::PercentEncode(domain) + "&v=1&caldav=1&appid=" + shared::GetPlatformCode() +
                           "&appverInner=" + std::to_string(shared::GetAppVersionNumber());
  request_.Start(
      protocol::Service::kMailServerSettings, path,
      [this, callback = std::move(callback)](const protocol::ServiceAnswer& answer) { OnComplete(answer, callback); });
}

void SeedTokenRequest::OnComplete(const protocol::ServiceAnswer& answer, const Callback& callback) {
  constexpr size_t kKeySize = 16;
  constexpr int kServerError = 500;
  // Set before the callback runs, which may ask was_answered. A 404 counts as answered but
  // unknown, a 503 as not answered.
  answered_ = answer.came() && answer.authentic && answer.code < kServerError;
  if (!answered_) return callback(nullptr);
  // Failures fall through: without a 200 there is nothing to decrypt, root stays empty, its "code"
  // reads as 0, and the check below reports them all.
  const auto sealed = answer.code == 200 ? platform::crypto::Base64Decode(answer.body) : std::nullopt;
  const std::string key = protocol::MakeSeedToken1(time_).substr(0, kKeySize);
  const auto text =
      sealed ? platform::crypto::Decrypt({.mode = platform::crypto::AesMode::kEcb, .key = key}, *sealed) : std::nullopt;
  const shared::Json root = text ? shared::JsonRead(*text) : shared::Json();
  const shared::Json* const servers = root.Find("msg");
  if (root.Get("code", 0) != 200 || !servers || !servers->IsObject()) {
    LOG(WARNING) << "The settings of a mail domain cannot be read, response code " << answer.code;
    return callback(nullptr);
  }
  ServerConfig config;
  ParseServerConfig(ServerConfigFormat::kDomainQuery, *servers, &config);
  // The config lives on this stack, so the callback must copy what it wants to keep.
  callback(&config);
}

}  // namespace webdav
