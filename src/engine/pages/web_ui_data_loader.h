#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/base/exit_manager.h"
#include "platform/files/file.h"
#include "shared/zip_reader.h"

namespace qx {

// The client's own web pages, from the archive beside the library. Any thread, once they are loaded.
class WebUIDataLoader {
 public:
  static WebUIDataLoader* GetInstance() { return platform::Lazy<WebUIDataLoader>::Get(); }

  bool Load(const std::string& archive);                             // at the start. False: the web views stay empty
  std::optional<std::string> LoadFile(std::string_view path) const;  // letter case does not count; none: no such file

 private:
  std::shared_ptr<const platform::MappedFile> file_;  // null: not loaded
  shared::ZipReader archive_;
};

}  // namespace qx
