/*
 * Maps the archive of pages into memory and reads single files out of it.
 */
#include "engine/pages/web_ui_data_loader.h"

#include "platform/base/log.h"

namespace qx {

bool WebUIDataLoader::Load(const std::string& archive) {
  const auto file = platform::MappedFile::Open(archive);
  if (!file) {
    LOG(ERROR) << "Webui data load fail.";
    return false;
  }
  if (!archive_.Open(file->data())) return false;
  // Set only once the archive has opened, so null means not loaded; it also keeps the mapping
  // alive.
  file_ = file;
  return true;
}

std::optional<std::string> WebUIDataLoader::LoadFile(std::string_view path) const {
  constexpr int64_t kLongestFile = 64 << 20;
  if (path.starts_with('/') || path.starts_with('\\')) path.remove_prefix(1);
  if (!file_ || path.empty()) return std::nullopt;
  return archive_.Read(path, kLongestFile);
}

}  // namespace qx
