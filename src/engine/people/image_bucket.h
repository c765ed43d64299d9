#pragma once

#include <string>

namespace qx {

int GetAvatarSize(int size_kind);  // the side of the square, for kinds 1 to 8; else 0

namespace win {

// A folder of pictures, in which any text names a file: by its digest, so nothing leads out of the folder.
class ImageBucket {
 public:
  // two_level: spread over subfolders, for buckets that grow large.
  ImageBucket(std::string folder, bool two_level) : folder_(std::move(folder)), two_level_(two_level) {}

  // Size kind 0: as it was downloaded, with the extension of the key's URL; else a PNG of that size.
  std::string GetPath(const std::string& key, int size_kind) const;
  void Remove(const std::string& key) const;  // in all sizes

 private:
  std::string GetStem(const std::string& key) const;

  const std::string folder_;
  const bool two_level_;
};

}  // namespace win
}  // namespace qx
