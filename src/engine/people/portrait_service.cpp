/*
 * Connects the portrait questions to the channel services and uploads portraits for the user's own
 * addresses. Queries and uploads both go through Ask, which repeats a question when the service
 * rejects its seed and turns the answer into PhotoUpdates. ConnectPortraitService has to run
 * before the caches can ask anything; without channel services the functions stay empty and an
 * upload fails.
 */
#include "engine/people/portrait_service.h"

#include <charconv>

#include "entity/account_traits.h"
#include "model/cache/account_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_qun_cache.h"
#include "model/settings/sys_setting.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/channel/session_manager.h"
#include "protocol/services/head_portrait.h"
#include "protocol/services/merchant_service.h"
#include "shared/json.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr int kAttempts = 3, kOtherClock = 406;

// The same modes as xqp::HeadPortraitRequest.
struct Question {
  // 0 asks for the portraits of a JSON list of addresses; 2 uploads `picture` for the address that
  // the JSON in `text` describes.
  int mode;
  std::string text, picture;
};

using RequestReference = std::weak_ptr<xqp::Request>;

// `running`: the request of the present attempt; null: nobody wants to know.
void Ask(const Question& question, int64_t seed, int attempts, PortraitService::PortraitsCallback callback,
         const std::shared_ptr<RequestReference>& running = nullptr) {
  const auto request = std::make_shared<xqp::HeadPortraitRequest>(question.mode, question.text, seed, question.picture);
  request->SetResponse(std::make_shared<xqp::HeadPortraitResponse>());
  // Replaced at each attempt, so that cancelling reaches the repeated request and not the first
  // one. The reference is weak and does not keep the request alive.
  if (running) *running = request;
  request->Start([=](xqp::RequestStatus, const std::shared_ptr<xqp::JsonResult>& result) {
    const auto& answer = static_cast<const xqp::HeadPortraitResult&>(*result);
    if (answer.code == kOtherClock) {
      LOG(WARNING) << "Head Portrait Request SeedBase Invalid";
      // The answer carries the service's own time, which becomes the next seed. With 3 attempts
      // there are at most two repeats; a third 406 falls through and is reported as a failure.
      if (attempts > 1) return Ask(question, answer.utc, attempts - 1, callback, running);
    }
    std::vector<PhotoUpdate> portraits;
    for (const xqp::HeadPortraitItem& item : answer.items) {
      portraits.push_back({item.email, item.large_url, item.small_url, item.time});
    }
    callback(answer.code == 200, portraits);
  });
}

std::string GetIncomingHost(const entity::AccountConfig& config) {
  // The first kind of server that is configured counts: IMAP, then POP, then ActiveSync. With none
  // of them the host is "".
  if (const auto* imap = entity::GetImapServer(config)) return imap->host;
  if (const auto* pop = entity::GetPopServer(config)) return pop->host;
  const auto* const exchange = entity::GetActiveSyncServer(config);
  return exchange ? exchange->server_domain : "";
}

// Whose login stands for the address: that of this name, else its own or that of a member of the group.
cache::AccountInfoPtr FindAccountBehind(const std::string& address, const std::string& login) {
  if (!login.empty()) {
    // A login that is given but not found yields null; there is no falling back to the address,
    // which could pick a different account.
    const cache::AccountCache* const named = cache::GetCacheManager()->FindAccountCacheByUserName(login);
    return named ? named->GetAccountInfo() : nullptr;
  }
  if (cache::AccountInfoPtr own = cache::FindAccountByEmail(address)) return own;
  // Reached when the address is no account of its own: the group cache then names the account that
  // belongs to it.
  return cache::GetAccount(cache::GetMailQunCache()->FindOwnAccount(address).account_id);
}

}  // namespace

void ConnectPortraitService() {
  if (!xqp::HasChannelServices()) return;
  *PortraitService::GetInstance() = {
      [](const std::vector<std::string>& addresses, PortraitService::PortraitsCallback callback) {
        const shared::Json::Array list(addresses.begin(), addresses.end());
        // The local clock is the first seed; if the service refuses it, Ask goes on with the
        // service's time.
        Ask({0, shared::JsonWrite(list), ""}, platform::NowSeconds(), kAttempts, std::move(callback));
      },
      [](const std::string& merchant_id, PortraitService::MerchantCallback callback) {
        xqp::GetMerchServiceInfo(merchant_id, [callback = std::move(callback)](bool ok, const xqp::MerchInfo& info) {
          callback(ok, info.logo);
        });
      }};
}

std::function<void()> UploadPortrait(const std::string& address, const std::string& login, std::string picture,
                                     PortraitService::PortraitsCallback callback) {
  const cache::AccountInfoPtr behind = FindAccountBehind(address, login);
  if (!behind || picture.empty() || !xqp::HasChannelServices()) {
    LOG(ERROR) << "UploadPortrait: there is nothing to upload, or nobody to upload it for";
    // Posted, so that the caller has the returned function before the answer arrives, as with a
    // real upload. That function does nothing here.
    shared::PostTaskToMain([callback = std::move(callback)] { callback(false, {}); });
    return [] {};
  }
  const shared::Json::Array list = {shared::Json::Object{{"email", address},
                                                         {"sender_email", behind->meta.email},
                                                         {"protocol_type", std::to_string(behind->meta.type)},
                                                         {"host_address", GetIncomingHost(behind->config)},
                                                         {"host_email", behind->config.GetUserName()}}};
  // Shared by Ask, which writes the present request into it, and the returned function, which
  // reads it.
  const auto running = std::make_shared<RequestReference>();
  Ask({2, shared::JsonWrite(list), std::move(picture)}, platform::NowSeconds(), kAttempts, std::move(callback),
      running);
  return [running] {
    // Once the request is gone, lock() gives null and cancelling has no effect.
    if (const auto request = running->lock()) request->Cancel();
  };
}

bool IsPortraitQueryDue(int64_t request_time) {
  constexpr int kDefaultSeconds = 900;
  if (!config::GetSysSetting().ShowMailPhoto) return false;
  const std::string text = platform::CommandLine::ForProcess().Value("query_email_duration");
  int seconds = 0;
  // Without a leading number `seconds` stays 0, and the default of 900 applies, as it does for a
  // negative value. "600" makes an answer from second 1000 due at second 1600. A request_time of 0
  // is due at once.
  std::from_chars(text.data(), text.data() + text.size(), seconds);
  return platform::NowSeconds() - request_time >= (seconds > 0 ? seconds : kDefaultSeconds);
}

}  // namespace qx
