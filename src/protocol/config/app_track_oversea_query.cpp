#include "protocol/config/app_track_oversea_query.h"

#include <mutex>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/version.h"

namespace {

using shared::Json;

// What was delivered last. Any thread.
class OverSeaCache {
 public:
  static OverSeaCache* GetInstance() { return platform::Lazy<OverSeaCache>::Get(); }

  void Set(const OverSeaConfig& config) {
    std::lock_guard guard(lock_);
    config_ = config;
    time_ = platform::NowSeconds();
  }
  // Null: it is old, or was only the stored one.
  std::unique_ptr<OverSeaConfig> GetFresh() const {
    constexpr int64_t kSeconds = 3600;
    std::lock_guard guard(lock_);
    const bool fresh = config_.from_network && time_ + kSeconds > platform::NowSeconds();
    return fresh ? std::make_unique<OverSeaConfig>(config_) : nullptr;
  }

 private:
  mutable std::mutex lock_;
  OverSeaConfig config_;
  int64_t time_ = 0;
};

Json ToStoredForm(const Json& answer) {
  const Json data = answer.Find("data") ? *answer.Find("data") : Json();
  return Json::Object{{"overTheWall", data.Get("overTheWall", false)}, {"overseasIp", data.Get("overseasIp", false)}};
}

void Deliver(const AppTrackOverSeaQuery::Callback& callback, const std::optional<Json>& value, bool from_network) {
  const OverSeaConfig config = {value && value->Get("overTheWall", false), value && value->Get("overseasIp", false),
                                from_network};
  OverSeaCache::GetInstance()->Set(config);
  if (callback) callback(std::make_unique<OverSeaConfig>(config));
}

}  // namespace

AppTrackOverSeaQuery::AppTrackOverSeaQuery(int64_t timeout_ms)
    : query_({protocol::Service::kAppTrack, "Apptrack oversea", "OverSea", "message", ToStoredForm}, timeout_ms) {}

void AppTrackOverSeaQuery::Start(Callback callback) {
  LOG(INFO) << "Apptrack oversea query start.";
  if (auto cached = OverSeaCache::GetInstance()->GetFresh()) {
    LOG(INFO) << "Apptrack oversea query from cache finish.";
    if (callback) callback(std::move(cached));
    return;
  }
  query_.Start(
      "/apptrack/overseas/getConf.do?appid=" + shared::GetPlatformCode() + "&appver=" + shared::GetAppShortVersion(),
      std::bind_front(Deliver, std::move(callback)));
}
