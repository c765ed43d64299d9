#pragma once

#include <memory>
#include <string>
#include <vector>

#include "qx/photo/image_bucket.h"

namespace qx {
struct PhotoUpdate;
}

namespace cache {

// Pictures of people as files. What is not here yet is fetched; the photo observers hear when it is.
class PhotoCache {
 public:
  enum Bucket { kCloud = 0, kSignature = 1, kAvatar = 2 };
  enum FileKind { kCloudFiles = 0, kAvatarFiles = 1, kSignatureFiles = 3 };
  PhotoCache();
  ~PhotoCache();

  // True: the file is here.
  bool EnsureCloudPhoto(const std::string& url) { return EnsurePhoto(url, kCloud); }
  bool EnsureSignaturePhoto(const std::string& url) { return EnsurePhoto(url, kSignature); }
  void RequestContactPhoto(const std::string& address);
  void RequestHeadPortrait(const std::string& merchant_id);
  // The two addresses of the portrait that is known of a mail address; they stay as they are when there is no record.
  void GetPhotoInfo(const std::string& address, std::string* url, std::string* large_url) const;
  void UpdateContactPhotos(const std::vector<qx::PhotoUpdate>& updates);  // such as the user's own, after an upload
  // Size kinds: see qx::GetAvatarSize; 0 as it came. "": no key, no such bucket.
  std::string GetPhotoPath(const std::string& key, int bucket, int size_kind) const;
  void RemovePhotoFiles(int file_kind, const std::string& url);  // with all scaled copies
  void Save();                                                   // what is known of addresses, now

 private:
  bool EnsurePhoto(const std::string& url, Bucket bucket);

  struct Parts;
  const std::unique_ptr<Parts> parts_;
};

}  // namespace cache
