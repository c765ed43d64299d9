/*
 * Fills one row of the attachment popup from a SavedAttachment: name, size and icon come from its
 * path, and its saved flag decides whether the row offers the file or shows the error with a way
 * to the mail.
 */
#include "ui/popups/attachment_saved_item.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

// A tooltip takes "<n>" for a line break; a sign without width keeps a stranger's name in one line.
std::string QuoteForToolTip(std::string text) {
  ReplaceAll("<n>", "<\u2060n>", &text);
  return text;
}

}  // namespace

std::string FormatAttachmentSize(int64_t bytes) {
  constexpr double kKB = 1024, kMB = 1024 * kKB, kGB = 1024 * kMB;
  // So 1 to 999 bytes read "1 KB", while 0 gives "0.0KB" and 1536 gives "1.5KB". The limits below
  // are exclusive: exactly 1048576 bytes still read "1024.0KB".
  if (bytes > 0 && bytes < 1000) return "1 KB";  // as in the mail
  if (bytes > kGB) return FormatString("%0.1fGB", bytes / kGB);
  if (bytes > kMB) return FormatString("%0.1fMB", bytes / kMB);
  return FormatString("%0.1fKB", bytes / kKB);
}

void AttachmentSavedItem::SetItem(const SavedAttachment& attachment) {
  attachment_ = attachment;
  BuildBoxFromXmlCached(this, "attachment_notification_window/attachment_saved_item.xml");
  const std::string name = platform::NameOf(attachment.path);
  auto* const name_label = static_cast<Label*>(FindSubControl("lab_name"));
  name_label->SetText(name);
  name_label->SetToolTipText(QuoteForToolTip(name));
  // When no file info can be had, a default FileInfo stands in, so the row is still built; a
  // failed row hides the size anyway.
  const int64_t size = platform::GetFileInfo(attachment.path).value_or(platform::FileInfo()).size;
  static_cast<Label*>(FindSubControl("lab_size"))->SetText(FormatAttachmentSize(size));
  FindSubControl("ctr_icon")->SetBkImage(GetAttachmentIcon(attachment.path));

  for (const char* control : {"lab_size", "btn_open_file", "btn_open_filepath"}) {
    FindSubControl(control)->SetVisible(attachment.saved);
  }
  FindSubControl("lab_error_tips")->SetVisible(!attachment.saved);
  FindSubControl("btn_open_mail")->SetVisible(!attachment.saved);
}

}  // namespace ui
