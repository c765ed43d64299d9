/*
 * Finds pictures as files in three buckets and has the lacking ones fetched. Cloud and signature
 * pictures go by their URL through EnsurePhoto, which tells the photo observers when the file is
 * there. Portraits of mail addresses and merchants go through two caches that share the avatar
 * bucket and the downloads.
 */
#include "quorvane/cache/photo_cache.h"

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "quorvane/notify/notification_center.h"
#include "qx/photo/email_photo_cache.h"
#include "qx/photo/merchant_photo_cache.h"
#include "shared/paths.h"

namespace cache {
namespace {

// Its folder is made with the first file.
qx::win::ImageBucket MakeBucket(const char* name, bool two_level) {
  return {platform::JoinPath(shared::GetPath(shared::paths::DIR_IMAGES), name), two_level};
}

}  // namespace

// The order of the members matters: both photo caches keep pointers to the buckets and the
// downloads, which must be built before them and destroyed after them. The buckets stand in the
// order of the Bucket enum, which indexes them.
struct PhotoCache::Parts {
  const qx::win::ImageBucket buckets[3] = {MakeBucket("cloud", false), MakeBucket("signature", true),
                                           MakeBucket("avatar", true)};
  qx::PhotoDownloads downloads;
  qx::EmailPhotoCache email_photos{&buckets[kAvatar], &downloads};
  qx::MerchantPhotoCache merchant_photos{&buckets[kAvatar], &downloads};
};

PhotoCache::PhotoCache() : parts_(std::make_unique<Parts>()) {}

// Defined here because unique_ptr needs the complete Parts to delete it.
PhotoCache::~PhotoCache() = default;

bool PhotoCache::EnsurePhoto(const std::string& url, Bucket bucket) {
  const std::string path = GetPhotoPath(url, bucket, 0);
  if (path.empty()) return false;
  // Holds its own copy of the URL, as a download can outlast this call.
  const auto tell = [url](const std::string& file) {
    notify::PhotoNotification::GetList()->Notify(&notify::PhotoNotification::Observer::OnImageReady, url, file);
  };
  if (!platform::PathExists(path)) {
    parts_->downloads.Fetch(url, path, url, tell);
    return false;
  }
  // A file that is already here is announced too, so observers need not depend on the return
  // value.
  tell(path);
  return true;
}

void PhotoCache::RequestContactPhoto(const std::string& address) {
  parts_->email_photos.Request(address);
}

void PhotoCache::RequestHeadPortrait(const std::string& merchant_id) {
  parts_->merchant_photos.Request(merchant_id);
}

void PhotoCache::GetPhotoInfo(const std::string& address, std::string* url, std::string* large_url) const {
  if (const entity::HeadPortraitData* portrait = parts_->email_photos.Find(address)) {
    *url = portrait->Url;
    *large_url = portrait->LUrl;
  }
}

void PhotoCache::UpdateContactPhotos(const std::vector<qx::PhotoUpdate>& updates) {
  parts_->email_photos.ApplyUpdates(updates);
}

std::string PhotoCache::GetPhotoPath(const std::string& key, int bucket, int size_kind) const {
  // The bucket comes as a plain number and is checked before it indexes the array.
  if (key.empty() || bucket < kCloud || bucket > kAvatar) return "";
  return parts_->buckets[bucket].GetPath(key, size_kind);
}

void PhotoCache::RemovePhotoFiles(int file_kind, const std::string& url) {
  if (url.empty()) return;
  // File kinds are not bucket numbers: kind 1 is bucket 2, and kind 3 is bucket 1. Other kinds,
  // such as 2, remove nothing.
  if (file_kind == kCloudFiles) parts_->buckets[kCloud].Remove(url);
  if (file_kind == kAvatarFiles) parts_->buckets[kAvatar].Remove(url);
  if (file_kind == kSignatureFiles) parts_->buckets[kSignature].Remove(url);
}

void PhotoCache::Save() {
  parts_->email_photos.Save();
}

}  // namespace cache
