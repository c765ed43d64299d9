/*
 * Keeps one record per merchant, with the picture's URL and the time of the last question. Request
 * first tells the observers what is known, or fetches the file if only the URL is, and then asks
 * the service again if that is due. A new URL in the answer goes through ProvideFile, which tells
 * the observers once the file is there.
 */
#include "engine/people/merchant_photo_cache.h"

#include "engine/people/portrait_service.h"
#include "model/notify/notification_center.h"
#include "platform/base/time.h"
#include "platform/files/files.h"

namespace qx {

using Observer = notify::PhotoNotification::Observer;

void MerchantPhotoCache::Request(const std::string& merchant_id) {
  if (merchant_id.empty()) return;
  const auto [found, is_new] = merchants_.try_emplace(merchant_id, entity::MerchHeadPortrait{.merch_id = merchant_id});
  entity::MerchHeadPortrait& merchant = found->second;
  const std::string path = merchant.url.empty() ? "" : bucket_->GetPath(merchant.url, 0);
  if (path.empty() || platform::PathExists(path)) {
    notify::PhotoNotification::GetList()->Notify(&Observer::OnMerchPhotoQueried, is_new, merchant_id, path);
  } else {
    ProvideFile(merchant);
  }
  const auto& query = PortraitService::GetInstance()->query_merchant;
  if (!query || !IsPortraitQueryDue(merchant.request_time)) return;
  // Set before the answer comes, so further requests do not ask again meanwhile; a failed question
  // also waits out the whole interval.
  merchant.request_time = platform::NowSeconds();
  query(merchant_id, weak_.Bind([=, this](bool ok, const std::string& url) { DidQueryService(merchant_id, ok, url); }));
}

void MerchantPhotoCache::DidQueryService(const std::string& merchant_id, bool ok, const std::string& url) {
  // Records are never erased, so the one that Request made is still there.
  entity::MerchHeadPortrait& merchant = merchants_.at(merchant_id);
  if (!ok || url == merchant.url) return;
  merchant.url = url;
  ProvideFile(merchant);
}

void MerchantPhotoCache::ProvideFile(const entity::MerchHeadPortrait& merchant) {
  const auto tell = [id = merchant.merch_id](const std::string& path) {
    notify::PhotoNotification::GetList()->Notify(&Observer::OnMerchPhotoReady, id, path);
  };
  const std::string path = merchant.url.empty() ? "" : bucket_->GetPath(merchant.url, 0);
  // The path is empty here when the service has taken a known URL back: observers then hear "".
  if (path.empty() || platform::PathExists(path)) return tell(path);
  downloads_->Fetch(merchant.url, path, "merchant " + merchant.merch_id, tell, kMostPortraitSide);
}

}  // namespace qx
