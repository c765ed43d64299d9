#include "ui/mail_write_window/netdisk_clean_item.h"

#include "platform/base/time.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/attachment_icon.h"

namespace ui {

std::string FormatSpaceFileSize(int64_t bytes) {
  const double kilobytes = static_cast<double>(bytes) / 1024, megabytes = kilobytes / 1024;
  if (megabytes > 1024) return FormatString("%0.1fGB", megabytes / 1024);
  return megabytes >= 0.1 ? FormatString("%0.1fMB", megabytes) : FormatString("%0.1fKB", kilobytes);
}

std::string FormatSpaceFileTime(int64_t seconds) {
  constexpr int64_t kHour = 3600, kDay = 24;
  if (seconds <= 0) return "已过期";
  const auto hours = static_cast<int>(seconds / kHour);
  return hours < kDay ? FormatString("%d小时", hours) : FormatString("%d天", static_cast<int>(hours / kDay));
}

void NetdiskCleanItem::SetFile(const rorav::HugeAttachmentEntry& file, std::function<void()> deletes) {
  constexpr int64_t kDay = 86400;
  file_ = file;
  deletes_ = std::move(deletes);
  BuildBoxFromXmlCached(this, "mail_write_window/netdisk_clean_item.xml");
  FindSubControl("icon_file")
      ->SetBkImage("../attachment_notification_window/" + std::string(GetAttachmentIcon(file.file_name)));
  auto* const name = static_cast<Label*>(FindSubControl("lab_name"));
  name->SetText(file.file_name);
  std::string tip = file.file_name;
  ReplaceAll("<n>", "<\u2060n>", &tip);  // which would break the line
  name->SetToolTipText(tip);
  static_cast<Label*>(FindSubControl("lab_file_size"))->SetText(FormatSpaceFileSize(file.size));
  auto* const time = static_cast<Label*>(FindSubControl("lab_valid_time"));
  const int64_t left = file.expires - platform::NowSeconds();
  time->SetText(FormatSpaceFileTime(left));
  if (left < kDay) time->SetStateTextColor(kStateNormal, "signal");
  FindSubControl("btn_delete")->AttachClick([this](const EventArgs&) {
    Delete();
    return true;
  });
  SetDeleting(false);
}

void NetdiskCleanItem::SetDeleting(bool deleting) {
  deleting_ = deleting;
  FindSubControl("btn_delete")->SetVisible(!deleting);
  FindSubControl("box_icon_cleaning")->SetVisible(deleting);
  static_cast<Label*>(FindSubControl("lab_name"))
      ->SetStateTextColor(kStateNormal, deleting ? "summary" : "textdefaultcolor");
}

void NetdiskCleanItem::Delete() {
  if (!deleting_) deletes_();
}

}  // namespace ui
