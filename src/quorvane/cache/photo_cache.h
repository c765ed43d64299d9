#pragma once

#include <string>

namespace cache {

// Pictures of people as files. What is not here yet is fetched; the photo observers hear when it is.
class PhotoCache {
 public:
  enum Bucket { kCloud = 0, kSignature = 1, kAvatar = 2 };

  // True: the file is here.
  bool EnsureCloudPhoto(const std::string& url);
  bool EnsureSignaturePhoto(const std::string& url);
  void RequestContactPhoto(const std::string& address);
  void RequestHeadPortrait(const std::string& merchant_id);
  // What is known of an address; both empty: nothing.
  void GetPhotoInfo(const std::string& address, std::string* url, std::string* file) const;
  // Size kinds: see qx::GetAvatarSize; 0 as it came. "": no key, no such bucket.
  std::string GetPhotoPath(const std::string& key, int bucket, int size_kind) const;
  void RemovePhotoFiles(int kind, const std::string& url);  // 0 cloud, 1 avatar, 3 signature; with all scaled copies
};

}  // namespace cache
