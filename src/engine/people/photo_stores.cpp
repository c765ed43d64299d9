/*
 * Sets up the three picture folders and answers questions about single files in them. A picture is
 * found by its key, bucket and size kind; EnsurePhoto tells the observers of a file at once or
 * after its download, while portraits of addresses and merchants are left to their own caches.
 */
#include "engine/people/photo_stores.h"

#include "model/notify/notification_center.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"

namespace qx {
namespace {

// Its folder is made with the first file.
win::ImageBucket MakeBucket(const char* name, bool two_level) {
  return {platform::JoinPath(shared::GetPath(shared::paths::DIR_IMAGES), name), two_level};
}

}  // namespace

PhotoStores::PhotoStores()
    : buckets_{MakeBucket("cloud", false), MakeBucket("signature", true), MakeBucket("avatar", true)} {}

bool PhotoStores::EnsurePhoto(const std::string& url, Bucket bucket) {
  const std::string path = GetPhotoPath(url, bucket, 0);
  if (path.empty()) return false;
  const auto tell = [url](const std::string& file) {
    notify::PhotoNotification::GetList()->Notify(&notify::PhotoNotification::Observer::OnImageReady, url, file);
  };
  if (!platform::PathExists(path)) {
    // The URL is also the asker, so repeated calls during a download lead to one notification.
    downloads_.Fetch(url, path, url, tell);
    return false;
  }
  tell(path);
  return true;
}

void PhotoStores::GetPhotoInfo(const std::string& address, std::string* url, std::string* large_url) const {
  // For an address that was not asked for, both outputs stay as the caller set them.
  if (const entity::HeadPortraitData* portrait = email_photos_.Find(address)) {
    *url = portrait->Url;
    *large_url = portrait->LUrl;
  }
}

std::string PhotoStores::GetPhotoPath(const std::string& key, int bucket, int size_kind) const {
  // The bucket comes as a plain int and is checked before it indexes the array.
  if (key.empty() || bucket < kCloud || bucket > kAvatar) return "";
  return buckets_[bucket].GetPath(key, size_kind);
}

void PhotoStores::RemovePhotoFiles(int file_kind, const std::string& url) {
  if (url.empty()) return;
  if (file_kind == kCloudFiles) buckets_[kCloud].Remove(url);
  if (file_kind == kAvatarFiles) buckets_[kAvatar].Remove(url);
  if (file_kind == kSignatureFiles) buckets_[kSignature].Remove(url);
}

}  // namespace qx
