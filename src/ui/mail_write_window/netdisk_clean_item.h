#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "protocol/rorav/huge_attachments.h"
#include "ui/framework/list_box.h"

namespace ui {

// A file of the account's space, with the button that deletes it.
class NetdiskCleanItem final : public ListContainerElement {
 public:
  void SetFile(const rorav::HugeAttachmentEntry& file, std::function<void()> deletes);  // once it is in a window
  const rorav::HugeAttachmentEntry& file() const { return file_; }
  void SetDeleting(bool deleting);
  void Delete();  // unless it is on its way out

 private:
  rorav::HugeAttachmentEntry file_;
  std::function<void()> deletes_;
  bool deleting_ = false;
};

std::string FormatSpaceFileSize(int64_t bytes);    // "86.2MB"
std::string FormatSpaceFileTime(int64_t seconds);  // that are left: "9天"

}  // namespace ui
