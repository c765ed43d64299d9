#include "engine/import/old_paths.h"

#include <algorithm>
#include <filesystem>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/charset.h"
#include "shared/keys.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace migration {
namespace {

bool StartsWithIgnoringCase(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && platform::EqualsIgnoringCase(text.substr(0, start.size()), start);
}

std::string_view TrimSeparators(std::string_view path) {
  while (path.starts_with('\\')) path.remove_prefix(1);
  while (path.ends_with('\\')) path.remove_suffix(1);
  return path;
}

std::string Join(std::string_view folder, std::string_view path) {
  while (folder.ends_with('\\')) folder.remove_suffix(1);
  while (path.starts_with('\\')) path.remove_prefix(1);
  return NormalizePath(std::string(folder) + '\\' + std::string(path));
}

// `path` without `folder` at its beginning.
std::optional<std::string_view> CutFolder(std::string_view path, std::string_view folder) {
  if (!StartsWithIgnoringCase(path, folder)) return std::nullopt;
  path.remove_prefix(folder.size());
  if (!path.empty() && !path.starts_with('\\')) return std::nullopt;
  return TrimSeparators(path);
}

// The key under which passwords were stored: 32 hexadecimal digits of keys.ini.
std::string GetPasswordKey() {
  const std::string digits = shared::LoadKeys().GetValue("EarlierProductKey");
  std::string key;
  for (size_t i = 0; i + 1 < digits.size(); i += 2) {
    key += static_cast<char>(std::strtol(digits.substr(i, 2).c_str(), nullptr, 16));
  }
  return key;
}

}  // namespace

bool IsUrlOrUncPath(std::string_view path) {
  return std::ranges::any_of(std::initializer_list<std::string_view>{"\\\\", "http:", "file:", "ftp:"},
                             [&](std::string_view start) { return StartsWithIgnoringCase(path, start); });
}

std::string NormalizePath(std::string_view path) {
  std::string result(path);
  std::ranges::replace(result, '/', '\\');
  if (IsUrlOrUncPath(path)) return result;
  for (size_t at = 0; (at = result.find("\\\\", at)) != std::string::npos; ++at) result.erase(at, 1);
  return result;
}

bool ConvertPath(const std::string& data_folder, const std::string& old_base, std::string_view path,
                 std::string* result) {
  std::string& out = *result = NormalizePath(path);
  if (IsUrlOrUncPath(out)) return true;
  if (out.contains(':')) return false;
  const std::string base = NormalizePath(platform::CleanPath(data_folder));
  if (old_base.empty()) {
    out = Join(base, out);
    return true;
  }

  const std::string old = NormalizePath(platform::CleanPath(old_base));
  out.erase(0, out.find_first_not_of('\\'));
  const std::string candidate = Join(old, out);
  if (!FindOldPath(data_folder, candidate).empty()) {
    out = candidate;
  } else if (const auto below = CutFolder(old, base)) {
    const bool from_data_folder = !below->empty() && CutFolder(out, *below);
    out = from_data_folder ? Join(base, out) : candidate;
  } else {
    const std::string marker = '\\' + old.substr(old.rfind('\\') + 1) + '\\';
    constexpr std::string_view kAttaches = "\\attaches\\";
    if (const size_t at = out.find(marker); marker.size() > 2 && at != std::string::npos) {
      out = Join(old, out.substr(at + marker.size()));
    } else if (const size_t behind = out.find(kAttaches); behind != std::string::npos) {
      out = Join(old, out.substr(behind + kAttaches.size()));
    } else {
      out = candidate;
    }
  }
  return true;
}

std::string FindOldPath(const std::string& folder, std::string_view path) {
  const std::string normalised = NormalizePath(path);
  if (folder.empty() || IsUrlOrUncPath(normalised)) return {};
  std::string_view rest = normalised;
  const size_t drive = rest.find(':');
  if (drive != std::string_view::npos) rest.remove_prefix(drive + 1);
  if (const auto below = CutFolder(rest, NormalizePath(platform::CleanPath(folder)))) rest = *below;

  std::error_code error;
  const std::string top = std::filesystem::canonical(folder, error);
  for (rest = TrimSeparators(rest); !error && !rest.empty();) {
    std::string relative(rest);
    std::ranges::replace(relative, '\\', '/');
    if (const std::string found = platform::FindIgnoringCase(folder, relative); !found.empty()) {
      const std::string real = std::filesystem::canonical(found, error);
      return !error && real != top && platform::IsInside(real, top) ? real : "";
    }
    if (drive == std::string_view::npos || !rest.contains('\\')) break;
    rest.remove_prefix(rest.find('\\') + 1);
  }
  return {};
}

std::string MailboxTypeName(int number) {
  static constexpr const char* kNames[] = {"undefine", "in", "out", "draft", "sent", "spam", "deleted"};
  constexpr int kLastWithoutName = 9;
  if (number > kLastWithoutName) return "custom_" + std::to_string(number - kLastWithoutName);
  return number >= 0 && number < std::ssize(kNames) ? kNames[number] : "";
}

std::string DecodeOldText(std::string_view bytes) {
  // Exactly that where it fits: short names are often valid in other charsets, too.
  std::string text;
  return shared::ConvertFromCharset(bytes, "gb18030", true, &text) ? text : shared::ConvertCharsetToUtf8(bytes, "gbk");
}

std::string DecryptPassword(std::string_view stored) {
  constexpr size_t kBlock = 16;
  std::optional<std::string> sealed = platform::crypto::Base64Decode(shared::TrimAscii(stored));
  if (!sealed || sealed->empty()) return {};
  sealed->resize((sealed->size() + kBlock - 1) / kBlock * kBlock);
  const std::string key = GetPasswordKey();
  if (key.size() != kBlock) {
    LOG(ERROR) << "Init encryptor failed";
    return {};
  }
  const auto plain = platform::crypto::Decrypt({.key = key, .iv = std::string(kBlock, '\0'), .pad = false}, *sealed);
  if (!plain) {
    LOG(ERROR) << "Decrypt failed";
    return {};
  }
  const std::string password = plain->substr(0, plain->find('\0'));
  return shared::IsUtf8(password) ? password : DecodeOldText(password);
}

}  // namespace migration
