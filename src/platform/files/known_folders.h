#pragma once

#include <string>

namespace platform {

enum class KnownFolder {
  kHome,
  kDesktop,
  kDownloads,
  kData,     // XDG_DATA_HOME, else ~/.local/share
  kConfig,   // XDG_CONFIG_HOME, else ~/.config
  kRuntime,  // XDG_RUNTIME_DIR, else a folder of our own in kTemp, mode 0700
  kTemp,
  kProgram,  // the running program's
  kLibrary   // that of this library
};

std::string GetKnownFolder(KnownFolder folder);  // "" unknown
std::string GetProgramFile();

}  // namespace platform
