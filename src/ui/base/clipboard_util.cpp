/*
 * Reads what the clipboard or a drop offers, and puts pictures into files of the client's own
 * temporary folder. Each reader fetches the clipboard anew. GetPastedFiles joins the parts for a
 * key press: it checks the key, then looks for a picture, then for files. SaveClipboardPicture has
 * the strictest checks, because its path comes from the offered HTML.
 */
#include "ui/base/clipboard_util.h"

#include <algorithm>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/shell.h"
#include "shared/html_text.h"
#include "shared/paths.h"
#include "shared/url_text.h"

namespace ui {
namespace {

using platform::DataFormat;

// 268,435,456 bytes, the limit given to ReadFile.
constexpr int64_t kLargestPictureFile = 256 << 20;

}  // namespace

bool GetDroppedFiles(const platform::OfferedData& data, std::vector<std::string>* paths) {
  *paths = data.GetFiles();
  return !paths->empty();
}

bool GetEmlFilesFromDataObject(const platform::OfferedData& data, std::vector<std::string>* paths) {
  bool any = false;
  for (std::string& path : data.GetFiles()) {
    if (!platform::EqualsIgnoringCase(platform::ExtensionOf(path), ".eml")) continue;
    any = true;
    // With null `paths` the result still tells whether there is a mail file.
    if (paths) paths->push_back(std::move(path));
  }
  return any;
}

bool ReadClipboardHtml(std::string* html) {
  const platform::OfferedData clipboard = platform::GetClipboard();
  if (!clipboard.Has(DataFormat::kHtml)) return false;
  *html = clipboard.GetHtml();
  return true;
}

bool ReadClipboardAnsiText(std::string* text) {
  const platform::OfferedData clipboard = platform::GetClipboard();
  if (!clipboard.Has(DataFormat::kText)) return false;
  *text = clipboard.GetText();
  return true;
}

bool GetClipboardPlainText(std::string* text) {
  if (ReadClipboardAnsiText(text)) return true;
  std::string html;
  if (!ReadClipboardHtml(&html)) return false;
  // Cleared only when there is HTML: if neither form is offered, `text` keeps what it held.
  text->clear();
  shared::StripHtmlTags(html, text);
  return true;
}

bool ClipboardPrefersBitmap() {
  const platform::OfferedData clipboard = platform::GetClipboard();
  return clipboard.Has(DataFormat::kImage) && !clipboard.Has(DataFormat::kText) && clipboard.GetFiles().empty();
}

bool ClipboardPrefersFiles() {
  const platform::OfferedData clipboard = platform::GetClipboard();
  return clipboard.Has(DataFormat::kFiles) && !clipboard.Has(DataFormat::kHtml);
}

bool SaveClipboardBitmap(const std::string& path) {
  const platform::ImagePtr picture = platform::GetClipboard().GetImage();
  // No picture and a failed encoding both end as an empty string, so the file is not written.
  const std::string png = picture ? platform::EncodeImage(*picture, platform::ImageType::kPng) : "";
  return !png.empty() && platform::WriteFile(path, png);
}

std::string SaveClipboardBitmapToTempFile() {
  const std::string folder = shared::GetPath(shared::paths::DIR_TMP);
  if (!platform::CreateFolder(folder)) return "";
  const std::string path = platform::CreateTemporaryFile(folder, "paste", ".png");
  // An empty path is returned as the failure it already is. Otherwise the temporary file has been
  // created, and has to go again when the picture cannot be saved.
  if (path.empty() || SaveClipboardBitmap(path)) return path;
  platform::DeletePath(path, false);
  return "";
}

std::string SaveClipboardPicture(const std::string& url) {
  constexpr std::string_view kScheme = "file://";
  constexpr int64_t kFreshMs = 60'000;
  std::string html;
  if (!url.starts_with(kScheme) || !ReadClipboardHtml(&html)) return "";
  const std::string path = shared::PercentDecode(url.substr(std::min(url.find('/', kScheme.size()), url.size())));
  const std::string type = platform::GetMimeType(platform::ExtensionOf(path));
  const std::string temporary = platform::GetKnownFolder(platform::KnownFolder::kTemp);
  // The type follows from the extension alone; the contents are not looked at.
  if (!type.starts_with("image/") || !platform::IsInside(path, temporary)) return "";
  // An office program writes its pictures anew whenever it is asked for the text, into a folder of its own. Any other
  // file may have been named by a website, which can put such a text onto the clipboard, too.
  const std::optional<platform::FileInfo> file = platform::GetFileInfo(path);
  const bool has_own_folder = !platform::IsInside(temporary, platform::FolderOf(path));
  // A link is refused, since the file it leads to may lie outside the temporary folder.
  const bool is_fresh = file && !file->link && platform::NowMs() - file->modified_ms < kFreshMs;
  if (!has_own_folder || !is_fresh || !html.contains(url.substr(0, url.rfind('/') + 1))) return "";
  const std::optional<std::string> picture = platform::ReadFile(path, kLargestPictureFile);
  const std::string folder = shared::GetPath(shared::paths::DIR_TMP);
  if (!picture || !platform::CreateFolder(folder)) return "";
  // The extension is kept, so the copy has the same type as the original.
  const std::string copy = platform::CreateTemporaryFile(folder, "paste", platform::ExtensionOf(path));
  return !copy.empty() && platform::WriteFile(copy, *picture) ? copy : "";
}

bool PastesByKey(const platform::KeyEvent& event) {
  const auto [ctrl, shift, alt] = event.modifiers;
  // The modifiers must match exactly: Ctrl+Shift+V and Ctrl+Shift+Insert are no paste here.
  return event.down && !alt &&
         ((event.key == 'V' && ctrl && !shift) || (event.key == platform::kKeyInsert && shift && !ctrl));
}

std::vector<std::string> GetPastedFiles(const platform::KeyEvent& event) {
  if (!PastesByKey(event)) return {};
  // If saving fails, the list holds one empty path, which differs from the empty list for no
  // picture and no files.
  if (ClipboardPrefersBitmap()) return {SaveClipboardBitmapToTempFile()};
  std::vector<std::string> files;
  if (ClipboardPrefersFiles()) GetDroppedFiles(platform::GetClipboard(), &files);
  return files;
}

}  // namespace ui
