#pragma once

#include <string>
#include <vector>

namespace qx {
struct PhotoUpdate;
}

namespace cache {

// Pictures of people as files. What is not here yet is fetched; the photo observers hear when it is. The engine has the
// stores behind it (engine/people/photo_stores.h).
class PhotoCache {
 public:
  enum Bucket { kCloud = 0, kSignature = 1, kAvatar = 2 };
  enum FileKind { kCloudFiles = 0, kAvatarFiles = 1, kSignatureFiles = 3 };
  virtual ~PhotoCache() = default;

  // True: the file is here.
  bool EnsureCloudPhoto(const std::string& url) { return EnsurePhoto(url, kCloud); }
  bool EnsureSignaturePhoto(const std::string& url) { return EnsurePhoto(url, kSignature); }
  virtual void RequestContactPhoto(const std::string& address) = 0;
  virtual void RequestHeadPortrait(const std::string& merchant_id) = 0;
  // The two addresses of the portrait that is known of a mail address; they stay as they are when there is no record.
  virtual void GetPhotoInfo(const std::string& address, std::string* url, std::string* large_url) const = 0;
  virtual void UpdateContactPhotos(const std::vector<qx::PhotoUpdate>& updates) = 0;  // the user's own, after an upload
  // Size kinds: see qx::GetAvatarSize; 0 as it came. "": no key, no such bucket.
  virtual std::string GetPhotoPath(const std::string& key, int bucket, int size_kind) const = 0;
  virtual void RemovePhotoFiles(int file_kind, const std::string& url) = 0;  // with all scaled copies
  virtual void Save() = 0;                                                   // what is known of addresses, now

 protected:
  virtual bool EnsurePhoto(const std::string& url, Bucket bucket) = 0;
};

}  // namespace cache
