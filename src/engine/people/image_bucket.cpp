/*
 * Turns any text into file names below one folder, and deletes by the same names. Each path is
 * built on the MD5 stem, so GetPath and Remove agree without an index of what was stored.
 */
#include "engine/people/image_bucket.h"

#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/http/url.h"

namespace qx {
namespace {

std::string GetUrlExtension(const std::string& key) {
  constexpr size_t kLongest = 16;
  const auto url = platform::http::Url::Parse(key);
  const std::string extension = url ? platform::ExtensionOf(url->path()) : "";
  return extension.size() <= kLongest ? extension : "";
}

}  // namespace

int GetAvatarSize(int size_kind) {
  // Kind 3 reads kSizes[2], 42, and its file ends in "_42x42.png". Kinds 6 and 7 are both 60 and
  // so share one file.
  constexpr int kSizes[] = {64, 22, 42, 84, 32, 60, 60, 80};
  return size_kind >= 1 && size_kind <= std::ssize(kSizes) ? kSizes[size_kind - 1] : 0;
}

namespace win {

std::string ImageBucket::GetPath(const std::string& key, int size_kind) const {
  if (size_kind == 0) return GetStem(key) + GetUrlExtension(key);
  const int size = GetAvatarSize(size_kind);
  // A kind outside 1 to 8 has size 0 and gets the bare stem with ".png".
  return GetStem(key) + (size ? "_" + std::to_string(size) + "x" + std::to_string(size) : "") + ".png";
}

void ImageBucket::Remove(const std::string& key) const {
  const std::string stem = GetStem(key), folder = platform::FolderOf(stem), name = platform::NameOf(stem);
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    // The sizes and extensions follow the stem, so its name as a prefix finds them all.
    if (file.name.starts_with(name)) platform::DeletePath(platform::JoinPath(folder, file.name), false);
  }
}

std::string ImageBucket::GetStem(const std::string& key) const {
  const std::string name = platform::crypto::HashHex(platform::crypto::HashKind::kMd5, key);
  return platform::JoinPath(folder_, two_level_ ? name.substr(0, 2) + "/" + name : name);
}

}  // namespace win
}  // namespace qx
