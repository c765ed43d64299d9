/*
 * Joins the picture folders, the downloads and the two portrait caches behind the one PhotoCache
 * interface. Calls about addresses and merchants are passed straight on to their caches, which
 * report back through notifications.
 */
#pragma once

#include <string>
#include <vector>

#include "engine/people/email_photo_cache.h"
#include "engine/people/image_bucket.h"
#include "engine/people/merchant_photo_cache.h"
#include "engine/people/photo_downloads.h"
#include "model/cache/photo_cache.h"

namespace qx {

// The pictures of the cloud account, of signatures and of mail addresses and merchants, with what is known of them.
class PhotoStores final : public cache::PhotoCache {
 public:
  PhotoStores();

  void RequestContactPhoto(const std::string& address) override { email_photos_.Request(address); }
  void RequestHeadPortrait(const std::string& merchant_id) override { merchant_photos_.Request(merchant_id); }
  void GetPhotoInfo(const std::string& address, std::string* url, std::string* large_url) const override;
  void UpdateContactPhotos(const std::vector<PhotoUpdate>& updates) override { email_photos_.ApplyUpdates(updates); }
  std::string GetPhotoPath(const std::string& key, int bucket, int size_kind) const override;
  void RemovePhotoFiles(int file_kind, const std::string& url) override;
  void Save() override { email_photos_.Save(); }

 private:
  bool EnsurePhoto(const std::string& url, Bucket bucket) override;

  // The caches below keep pointers to the buckets and downloads. These must therefore be declared
  // first, so that they are built before the caches and destroyed after them.
  const win::ImageBucket buckets_[3];
  PhotoDownloads downloads_;
  EmailPhotoCache email_photos_{&buckets_[kAvatar], &downloads_};
  // Both caches share the avatar bucket and the downloads, so a URL common to both has one file.
  MerchantPhotoCache merchant_photos_{&buckets_[kAvatar], &downloads_};
};

}  // namespace qx
