#include "protocol/services/vip_request.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/crypto/crypto.h"
#include "protocol/services/vip_error.h"
#include "protocol/signing/seed_token.h"
#include "shared/service_settings.h"
#include "shared/version.h"

namespace vip {
namespace {

using platform::crypto::Aes;
using shared::Json;

enum Error { kTimedOut = 1, kNoLink = 2, kOther = 4 };
constexpr int32_t kDone = 200;
constexpr char kTimeHeader[] = "X-QX-TIMESTAMP";

Aes MakeCipher(int64_t time) {
  constexpr size_t kKeySize = 16;
  return {.mode = platform::crypto::AesMode::kEcb, .key = protocol::MakeSeedToken1(time).substr(0, kKeySize)};
}

std::string GetUrl(VipRequest::Kind kind) {
  std::string base = shared::GetServiceText("web_services.membership");
  if (!base.ends_with('/')) base += '/';
  return base + (kind == VipRequest::kCards ? "client/getCardInfo.do" : "client/checkOrQueryClub.do");
}

// The server's answer is a text in quotation marks.
std::optional<std::string> Open(const std::string& body, int64_t time) {
  if (body.size() < 2) return std::nullopt;
  const auto sealed = platform::crypto::Base64Decode(std::string_view(body).substr(1, body.size() - 2));
  return sealed && !sealed->empty() ? platform::crypto::Decrypt(MakeCipher(time), *sealed) : std::nullopt;
}

}  // namespace

std::vector<VipCard> ReadCards(const Json& data) {
  std::vector<VipCard> cards;
  for (const Json& item : data.items()) {
    if (!item.IsObject()) continue;
    VipCard& card = cards.emplace_back();
    item.Get("cardId", &card.id);
    item.Get("hasQuali", &card.has_qualification);
    if (double ms = 0; item.Get("expireTime", &ms)) card.expiry = static_cast<int64_t>(std::clamp(ms, 0., 1e17) / 1000);
    item.Get("type", &card.type);
    item.Get("valid", &card.valid);
  }
  return cards;
}

VipPrivileges ReadPrivileges(const Json& data) {
  VipPrivileges privileges;
  data.Get("templates", &privileges.templates);
  data.Get("classifyRules", &privileges.classify_rules);
  data.Get("aggregations", &privileges.aggregations);
  return privileges;
}

bool HasService() {
  return !shared::GetServiceText("web_services.membership").empty();
}

void VipRequest::Start() {
  constexpr int64_t kTimeoutMs = 20'000, kLargestAnswer = 1 << 20;
  if (time_ == 0) time_ = platform::NowSeconds();
  request_ = std::make_unique<http::URLRequest>(GetUrl(kind_), http::Method::kPost);
  request_->SetFetcherSetupCallback([this](http::Fetcher* fetcher) {
    fetcher->AddHeader(std::string(kTimeHeader) + ":" + std::to_string(time_));
    fetcher->SetStayEncrypted(true);
    fetcher->SetBodyLimit(kLargestAnswer);
    fetcher->SetBody("text/xml", GetBodyContent());
  });
  request_->SetCompletionCallback([this](http::Fetcher* fetcher) { DidRequestURL(*fetcher); });
  request_->Start();
  timer_.Start(kTimeoutMs, [this] {
    LOG(ERROR) << "OnTimeOut : Vip request failed, time is out.";
    Finish(xqp::HandleVipError(kTimedOut, ""), {});
  });
}

std::string VipRequest::GetBodyContent() const {
  const std::string content =
      shared::JsonWrite(Json::Object{{"appid", 10},
                                     {"deviceId", shared::ClientId::GetInstance()->Get()},
                                     {"appverInner", static_cast<double>(shared::GetAppVersionNumber())},
                                     {"token", cloud_token_}});
  const auto sealed = platform::crypto::Encrypt(MakeCipher(time_), content);
  if (!sealed) LOG(ERROR) << "GetBodyContent : Encrypt failed.";
  return sealed ? platform::crypto::Base64Encode(*sealed) : "";
}

void VipRequest::DidRequestURL(const http::Fetcher& fetcher) {
  const auto fail = [this](int32_t code, const std::string& reason) {
    LOG(ERROR) << "DidRequestURL : " << reason;
    Finish(xqp::HandleVipError(code, ""), {});
  };
  if (fetcher.code() != kDone) return fail(kNoLink, "HTTP error code=" + std::to_string(fetcher.code()));
  const std::string stamp = fetcher.GetHeader(kTimeHeader);
  if (fetcher.body().empty() || stamp.empty()) return fail(kOther, "no answer, or no time");
  int64_t time = 0;
  const bool is_number = std::from_chars(stamp.data(), stamp.data() + stamp.size(), time).ec == std::errc();
  const auto text = is_number && time >= 0 ? Open(fetcher.body(), time) : std::nullopt;
  if (!text && !std::exchange(repeated_, true)) {
    time_ = std::max<int64_t>(time, 0);
    return Start();
  }
  const Json answer = shared::JsonRead(text.value_or(""));
  if (!answer.IsObject()) return fail(kOther, "the answer cannot be read");
  if (const int32_t code = answer.Get("code", 0); code != kDone)
    return fail(code, "error code=" + std::to_string(code));
  const Json* const data = answer.Find("data");
  Finish(nullptr, data ? *data : Json());
}

// The callback may destroy the object.
void VipRequest::Finish(const shared::ErrorPtr& error, const Json& data) {
  timer_.Stop();
  request_.reset();
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(error, data);
}

}  // namespace vip
