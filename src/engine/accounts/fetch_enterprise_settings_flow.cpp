/*
 * Fetches the company's settings for an account with a single GET request and turns the JSON
 * answer into EnterpriseSettings. Start sends the user's name and password along, DidFetch checks
 * the HTTP code, and ParseSettings checks the answer itself. The callback gets either an error or
 * the settings.
 */
#include "engine/accounts/fetch_enterprise_settings_flow.h"

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using shared::Json;

constexpr int kNoAnswer = -1;
// 16 << 20 is 16,777,216.
constexpr int64_t kLargestAnswer = 16 << 20;  // signatures may hold pictures

// Null: the answer is none.
std::unique_ptr<EnterpriseSettings> ParseSettings(const Json& root) {
  const Json* const data = root.Find("data");
  // This code is in the body and separate from the HTTP one: both must be 200. A missing one reads
  // as 0 and fails.
  if (root.Get("code", 0) != 200 || !data || !data->IsObject()) return nullptr;
  auto settings = std::make_unique<EnterpriseSettings>();
  // Senders are optional: without the list the result has none. Entries that are no objects are
  // skipped, and a missing name or address becomes an empty string.
  if (const Json* const senders = data->FindPath("senders.audited")) {
    for (const Json& sender : senders->items()) {
      if (!sender.IsObject()) continue;
      settings->senders.emplace_back(sender.Get("name", std::string()), sender.Get("address", std::string()));
    }
  }
  data->Get("signatures", &settings->signatures);
  data->Get("defaultSender", &settings->defaultSender);
  data->Get("nameOption", &settings->nameOption);
  settings->bigattach = data->Get("bigattach", 0) == 1;
  return settings;
}

}  // namespace

void FetchEnterpriseSettingsFlow::Start(Callback callback) {
  callback_ = std::move(callback);
  // Without a host the path would be taken for one, and would get the password.
  if (host_.empty()) {
    // Posted, so that the callback does not run within Start; kNoAnswer is not 200 and takes the
    // error path.
    shared::PostTaskToMain(weak_.Bind([this] { DidFetch(kNoAnswer, ""); }));
    return;
  }
  request_ = std::make_unique<http::URLRequest>("https://" + host_ + "/userinfo", http::Method::kGet);
  request_->SetFetcherSetupCallback([this](http::Fetcher* fetcher) {
    fetcher->AddHeader("Authorization: Basic " + platform::crypto::Base64Encode(user_ + ":" + password_));
    // Base64 is readable by anybody, so only the encrypted connection protects the password in
    // this header.
    fetcher->SetStayEncrypted(true);
    fetcher->SetBodyLimit(kLargestAnswer);
  });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidFetch(fetcher->code(), fetcher->TakeBody()); });
  request_->Start();
}

void FetchEnterpriseSettingsFlow::DidFetch(int code, const std::string& body) {
  const Callback callback = std::exchange(callback_, nullptr);
  if (code != 200) {
    LOG(ERROR) << "Fetch enterprise settings failure, code " << code;
    return callback(shared::MakeNetError(code, "HTTP", ""), nullptr);
  }
  auto settings = ParseSettings(shared::JsonRead(body));
  // Code 0 in the logic category marks an answer that arrived but held no settings; a failed
  // request carries its HTTP code instead.
  const shared::ErrorPtr error = settings ? nullptr : shared::MakeLogicError(0, "Enterprise Settings", "");
  callback(error, std::move(settings));
}

}  // namespace qx
