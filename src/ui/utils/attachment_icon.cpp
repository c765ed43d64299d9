/*
 * Chooses the icon of an attachment by the extension of its path alone, without opening the file.
 */
#include "ui/utils/attachment_icon.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/files/path.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

// The endings must be in lower case, with their dot and one space between them, since the lookup
// splits at the space and compares with a lowered extension.
constexpr std::pair<std::string_view, std::string_view> kIcons[] = {
    {"icon_html.svg", ".html"},
    {"icon_excel.svg", ".xls .xlsx"},
    {"icon_pdf.svg", ".pdf"},
    {"icon_ai.svg", ".ai"},
    {"icon_fl.svg", ".fla .swf"},
    {"icon_video.svg", ".rm .mov .mp4 .avi .wmv .rmvb .mkv .flv"},
    {"icon_ps.svg", ".psd .ps"},
    {"icon_word.svg", ".docx .doc"},
    {"icon_zip.svg", ".zip .rar"},
    {"icon_txt.svg", ".txt"},
    {"icon_exe.svg", ".exe .com .cmd .scr .cpl .bat .msi .vbs .vbe .pl .py .pyc .js .jse .wsf .wsh"},
    {"icon_music.svg", ".mp3 .wma .aac .ape"},
    {"icon_ppt.svg", ".pptx .ppt"},
    {"icon_pic.svg", ".jpg .png .gif .bmp"},
};

}  // namespace

std::string_view GetAttachmentIcon(std::string_view path) {
  const std::string extension = platform::ToLowerAscii(platform::ExtensionOf(path));
  for (const auto& [icon, extensions] : kIcons) {
    // Whole endings are compared, so ".js" is not found within ".jse". "Report.XLSX" becomes
    // ".xlsx" and gives "icon_excel.svg".
    if (std::ranges::count(SplitString(extensions, " "), extension) > 0) return icon;
  }
  return "icon_unknown.svg";
}

}  // namespace ui
