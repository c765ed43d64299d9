#pragma once

#include <cstdint>
#include <string>

#include "platform/base/timer.h"
#include "ui/toast/corner_popup.h"

namespace ui {

class AttachmentSavedItem;
class ListBox;
struct SavedAttachment;

// Tells of attachments that were saved, or could not be: one row for each, the newest on top. It goes by itself.
class AttachmentNotificationWindow final : public CornerPopup {
 public:
  static constexpr char kClassName[] = "AttachmentNotificationWindow";

  AttachmentNotificationWindow();
  void AddSavedItem(const std::string& path);
  void AddFailedItem(int64_t account, int64_t mail, int64_t attachment, const std::string& path);

  std::string GetWindowClassName() const override { return kClassName; }
  std::string GetSkinFolder() const override { return "attachment_notification_window"; }
  std::string GetSkinFile() const override { return "attachment_notification_window.xml"; }
  void InitWindow() override;
  void OnShow(bool shown) override;

 private:
  void DoAddItem(const SavedAttachment& attachment);
  void OnClick(AttachmentSavedItem* item, const std::string& button);
  void RemoveItemAndSoOn(AttachmentSavedItem* item);
  void FitToItems();
  void ResetTimer();

  ListBox* list_ = nullptr;
  platform::Timer close_check_;
};

// The open one, or a new one. Null: it cannot be made.
AttachmentNotificationWindow* ShowAttachmentNotificationWindow();

}  // namespace ui
