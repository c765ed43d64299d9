#pragma once

#include <cstdint>
#include <string>

#include "entity/mail_address.h"
#include "ui/framework/box.h"
#include "ui/utils/attachment_icon.h"

namespace ui {

struct SavedAttachment {
  std::string path;  // where it is, or was to be
  bool saved = true;
  entity::MailKey mail;  // of one that is not saved
  int64_t attachment = 0;
};

// A row of the AttachmentNotificationWindow.
class AttachmentSavedItem final : public HBox {
 public:
  void SetItem(const SavedAttachment& attachment);  // once, when the row is in its list
  const SavedAttachment& attachment() const { return attachment_; }

 private:
  SavedAttachment attachment_;
};

std::string FormatAttachmentSize(int64_t bytes);  // "1.5MB"

}  // namespace ui
