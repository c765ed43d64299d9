#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "protocol/rorav/huge_attachments.h"
#include "shared/error.h"
#include "ui/base/dialog_window.h"

namespace ui {

class ListBox;
class NetdiskCleanItem;

// The large files that the server keeps for an account, the next to expire first, and what is left of their space. A
// row goes when the server has agreed, the window with the last one.
class NetdiskCleanWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "NetdiskCleanWindow";

  NetdiskCleanWindow() : DialogWindow(kName, "mail_write_window", "netdisk_clean_window.xml") {}
  using FreedCallback = std::function<void(int64_t free)>;  // bytes; after each file that has gone
  void Refresh(int64_t account, int64_t total, int64_t free, FreedCallback freed);  // bytes

 private:
  void InitWindow() override;
  void OnClick(const std::string& name) override;
  bool OnKey(const platform::KeyEvent& event) override;

  void RequestList();
  void DidList(const shared::ErrorPtr& error, std::vector<rorav::HugeAttachmentEntry> files);
  void DeleteFile(int64_t file);
  void DidDelete(int64_t file, const shared::ErrorPtr& error, const rorav::DeletedHugeAttachments& result);
  NetdiskCleanItem* FindRow(int64_t file) const;
  void ShowPart(const std::string& name);  // of the list, its failure and the wait for it
  void UpdateSizes();

  int64_t account_ = 0, total_ = 0, free_ = 0;
  FreedCallback freed_;
  ListBox* list_ = nullptr;
};

void ShowNetdiskCleanWindow(int64_t account, int64_t total, int64_t free, NetdiskCleanWindow::FreedCallback freed);

}  // namespace ui
