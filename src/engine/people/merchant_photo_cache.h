#pragma once

#include <map>
#include <string>

#include "engine/people/image_bucket.h"
#include "engine/people/photo_downloads.h"
#include "entity/portrait.h"
#include "platform/base/weak.h"

namespace qx {

// The pictures of merchants that send advertising; which has which is known for this run only. Answers go to the photo
// observers. UI thread.
class MerchantPhotoCache {
 public:
  MerchantPhotoCache(const win::ImageBucket* bucket, PhotoDownloads* downloads)
      : bucket_(bucket), downloads_(downloads) {}
  void Request(const std::string& merchant_id);

 private:
  void DidQueryService(const std::string& merchant_id, bool ok, const std::string& url);
  void ProvideFile(const entity::MerchHeadPortrait& merchant);

  const win::ImageBucket* const bucket_;
  PhotoDownloads* const downloads_;
  std::map<std::string, entity::MerchHeadPortrait> merchants_;
  platform::WeakBinder weak_;
};

}  // namespace qx
