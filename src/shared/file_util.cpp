#include "shared/file_util.h"

#include <algorithm>

#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr std::string_view kExecutable[] = {".exe", ".bat", ".msi", ".scr", ".cpl", ".run", ".appimage"};
constexpr std::string_view kScripts[] = {".bat", ".js",  ".jse", ".vbs", ".vbe", ".pl",     ".py",
                                         ".pyc", ".wsf", ".wsh", ".sh",  ".jar", ".desktop"};
constexpr size_t kLongestName = 255;

// Trailing dots and blanks count for nothing where such names come from.
std::string LowerExtension(const std::string& path) {
  std::string name = platform::NameOf(path);
  name.erase(name.find_last_not_of(". ") + 1);
  std::string extension = platform::ExtensionOf(name);
  for (char& c : extension) c = c >= 'A' && c <= 'Z' ? c + 32 : c;
  return extension;
}

bool HasExecuteBit(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  return info && !info->folder && (info->mode & 0111) != 0;
}

}  // namespace

bool DeleteFileSafely(const std::string& path, bool recursive) {
  return platform::DeletePath(path, recursive);
}

std::string MakeUniqueFilePath(const std::string& path) {
  if (!platform::PathExists(path)) return path;
  const std::string extension = platform::ExtensionOf(path);
  const std::string stem = path.substr(0, path.size() - extension.size());
  for (int n = 1;; ++n) {
    std::string candidate = stem + " (" + std::to_string(n) + ")" + extension;
    if (!platform::PathExists(candidate)) return candidate;
  }
}

std::string SanitizeFileName(std::string_view name) {
  std::string result = ToValidUtf8(name);
  for (char& c : result) {
    if (static_cast<unsigned char>(c) < 0x20 || std::string_view("\"*/:<>?\\|").find(c) != std::string_view::npos)
      c = '-';
  }
  if (result.size() > kLongestName) {
    // The extension stays: it tells what opens the file.
    std::string extension = platform::ExtensionOf(result);
    if (extension.size() > 32) extension.clear();
    size_t end = kLongestName - extension.size();
    while ((result[end] & 0xC0) == 0x80) --end;
    result = result.substr(0, end) + extension;
  }
  if (result.empty() || result == "." || result == "..") return "-";
  return result;
}

bool IsExecutableFile(const std::string& path) {
  return std::ranges::count(kExecutable, LowerExtension(path)) > 0 || HasExecuteBit(path);
}

bool IsDangerousFile(const std::string& path) {
  return HasDangerousName(path) || HasExecuteBit(path);
}

bool HasDangerousName(const std::string& path) {
  const std::string extension = LowerExtension(path);
  return std::ranges::count(kScripts, extension) > 0 || std::ranges::count(kExecutable, extension) > 0;
}

bool IsReadOnlyFile(const std::string& path) {
  return platform::IsReadOnly(path);
}

void SetReadOnly(const std::string& path, bool on) {
  platform::SetReadOnly(path, on);
}

ByteOrderMark DetectByteOrderMark(platform::File& file) {
  char bytes[3] = {};
  const int64_t count = file.ReadAt(0, bytes, sizeof bytes);
  const std::string_view start(bytes, count < 0 ? 0 : count);
  if (start == "\xEF\xBB\xBF") return ByteOrderMark::kUtf8;
  if (start.starts_with("\xFE\xFF")) return ByteOrderMark::kUtf16BigEndian;
  if (start.starts_with("\xFF\xFE")) return ByteOrderMark::kUtf16LittleEndian;
  return ByteOrderMark::kNone;
}

}  // namespace shared
