/*
 * Converts pictures between files and the base64 addresses that stand in HTML. MakePictureUrl
 * turns a file into an address, ReplaceEmbeddedPictures finds the addresses in a text and asks its
 * caller what to put there, and WriteEmbeddedPicture turns an address back into a temporary file.
 */
#include "ui/utils/embedded_pictures.h"

#include <algorithm>
#include <optional>

#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "shared/paths.h"

namespace ui {
namespace {

constexpr std::string_view kScheme = "data:image/", kBase64 = ";base64,";

// "png" of "png;base64,", "svg" of "svg+xml;…": the ending of its file.
std::string GetEnding(std::string_view type) {
  std::string ending = ".";
  for (const char c : type.substr(0, type.find_first_of("+;,"))) {
    // The type comes from the text and becomes part of a file name, so other characters are
    // dropped: "x-icon" gives ".xicon".
    if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) ending += c;
  }
  return ending;
}

// Files that the client keeps may have lost their names.
std::string GetPictureType(const std::string& path, std::string_view bytes) {
  constexpr std::pair<std::string_view, const char*> kBeginnings[] = {
      {"\x89PNG", "image/png"}, {"\xFF\xD8\xFF", "image/jpeg"}, {"GIF8", "image/gif"}, {"BM", "image/bmp"}};
  // The content goes before the name: a PNG called "photo.jpg" is "image/png". The extension
  // decides only if no beginning fits.
  for (const auto& [beginning, type] : kBeginnings) {
    if (bytes.starts_with(beginning)) return type;
  }
  return platform::GetMimeType(platform::ExtensionOf(path));
}

}  // namespace

std::string MakePictureUrl(const std::string& path, int64_t most_bytes) {
  const std::optional<std::string> bytes = platform::ReadFile(path, most_bytes);
  const std::string type = bytes ? GetPictureType(path, *bytes) : "";
  // An unreadable file has the type "" and ends here too, so bytes has a value below.
  if (!type.starts_with("image/")) return "";
  return "data:" + type + std::string(kBase64) + platform::crypto::Base64Encode(*bytes);
}

void ReplaceEmbeddedPictures(std::string* html, const std::function<std::string(std::string_view url)>& address_of) {
  std::string text;
  size_t done = 0;
  for (size_t at; (at = html->find(kScheme, done)) != std::string::npos;) {
    // Without a closing character find_first_of gives npos, and min makes the address reach to the
    // end of the text.
    const size_t end = std::min(html->find_first_of("\"'<> ", at), html->size());
    const std::string_view url = std::string_view(*html).substr(at, end - at);
    // Only an address right after a quote is replaced; one in running text is copied as it is.
    const bool is_attribute = at > 0 && ((*html)[at - 1] == '"' || (*html)[at - 1] == '\'');
    text.append(*html, done, at - done).append(is_attribute ? address_of(url) : std::string(url));
    // The search goes on behind the old address in the old text, so an answer is not itself
    // searched.
    done = end;
  }
  if (done > 0) *html = text.append(*html, done);
}

std::string WriteEmbeddedPicture(std::string_view url) {
  const size_t data = url.find(kBase64);
  if (!url.starts_with(kScheme) || data == url.npos) return "";
  const std::optional<std::string> bytes = platform::crypto::Base64Decode(url.substr(data + kBase64.size()));
  const std::string folder = shared::GetPath(shared::paths::DIR_TMP);
  if (!bytes || !platform::CreateFolder(folder)) return "";
  const std::string path = platform::CreateTemporaryFile(folder, "picture", GetEnding(url.substr(kScheme.size())));
  return !path.empty() && platform::WriteFile(path, *bytes) ? path : "";
}

}  // namespace ui
