/*
 * Finds free paths for new files, turns names from outside into usable ones, and tells by the
 * extension whether a file could run something. Shortening a name goes through JoinName, which
 * cuts the stem and keeps the end whole.
 */
#include "shared/file_util.h"

#include <algorithm>

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"

namespace shared {
namespace {

// Both lists must stay in lower case, since LowerExtension prepares what is compared with them.
constexpr std::string_view kExecutable[] = {".exe", ".bat", ".msi", ".scr", ".cpl", ".run", ".appimage"};
constexpr std::string_view kScripts[] = {".bat", ".js",  ".jse", ".vbs", ".vbe", ".pl",     ".py",
                                         ".pyc", ".wsf", ".wsh", ".sh",  ".jar", ".desktop"};
constexpr size_t kLongestName = 255;

// Trailing dots and blanks count for nothing where such names come from.
std::string LowerExtension(const std::string& path) {
  std::string name = platform::NameOf(path);
  // "setup.exe. ." becomes "setup.exe". A name of nothing but dots and blanks becomes empty, as
  // npos + 1 is 0.
  name.erase(name.find_last_not_of(". ") + 1);
  std::string extension = platform::ExtensionOf(name);
  for (char& c : extension) c = c >= 'A' && c <= 'Z' ? c + 32 : c;
  return extension;
}

// The stem loses its end where the whole would be longer than a name may be.
std::string JoinName(std::string_view stem, const std::string& end) {
  size_t size = stem.size();
  if (size + end.size() > kLongestName) {
    // With " (1).txt" as the end 247 bytes are left for the stem. If the cut would fall inside a
    // UTF-8 character, it moves back to where that begins. The end must not be longer than
    // kLongestName, or this would wrap.
    size = kLongestName - end.size();
    while (size > 0 && (stem[size] & 0xC0) == 0x80) --size;
  }
  return std::string(stem.substr(0, size)) + end;
}

// It tells what opens the file, unless it is too long for that.
std::string ShortExtensionOf(const std::string& path) {
  std::string extension = platform::ExtensionOf(path);
  // The caller then treats it as part of the stem, which may be cut.
  return extension.size() > 32 ? "" : extension;
}

}  // namespace

std::string MakeUniqueFilePath(const std::string& path) {
  if (!platform::PathExists(path)) return path;
  const std::string name = platform::NameOf(path), extension = ShortExtensionOf(path);
  const std::string folder = path.substr(0, path.size() - name.size());
  const std::string_view stem = std::string_view(name).substr(0, name.size() - extension.size());
  for (int n = 1;; ++n) {
    std::string candidate = folder + JoinName(stem, " (" + std::to_string(n) + ")" + extension);
    if (!platform::PathExists(candidate)) return candidate;
  }
}

std::string SanitizeFileName(std::string_view name) {
  std::string result = ToValidUtf8(name);
  for (char& c : result) {
    if (static_cast<unsigned char>(c) < 0x20 || std::string_view("\"*/:<>?\\|").find(c) != std::string_view::npos)
      c = '-';
  }
  // This may leave nothing, so the check for an empty name has to follow it.
  result = KeepVisible(result);
  if (result.empty() || result == "." || result == "..") return "-";
  // Before the length is checked, because it adds a byte.
  if (result.starts_with('.')) result.insert(0, "_");
  if (result.size() > kLongestName) {
    const std::string extension = ShortExtensionOf(result);
    result = JoinName(std::string_view(result).substr(0, result.size() - extension.size()), extension);
  }
  return result;
}

bool HasDangerousName(const std::string& path) {
  const std::string extension = LowerExtension(path);
  return std::ranges::count(kScripts, extension) > 0 || std::ranges::count(kExecutable, extension) > 0;
}

}  // namespace shared
