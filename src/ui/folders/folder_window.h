#pragma once

#include <cstdint>
#include <string>

#include "model/lookup/flow_types.h"
#include "ui/base/dialog_window.h"

namespace ui {

class RichEdit;

// Asks for the name of a new folder, or for another name of one that is there, and does it, on the server too. It
// closes once that is done; what went wrong is told in it, so that another name can be tried. UI thread.
class FolderWindow final : public DialogWindow {
 public:
  enum Mode : int { kCreate = 0, kRename = 1 };

  // One window of each mode at most. `selected` is the folder from whose menu one is created. `done` hears each
  // answer, with the folder as it is then, unless the window was closed before.
  static void Show(Mode mode, WindowId owner, int64_t account, const qx::FolderOperationInfo& selected,
                   const qx::FolderOperationInfo& folder, qx::FolderOperationCallback done = {});

 private:
  FolderWindow(Mode mode, int64_t account, qx::FolderOperationInfo selected, qx::FolderOperationInfo folder,
               qx::FolderOperationCallback done);
  void InitWindow() override;
  void OnClick(const std::string& name) override;

  // The steps, in the order in which they run.
  void Confirm();
  std::string CheckName(const std::string& name) const;  // what is wrong with it; "": nothing
  void DoRenameLocally(const qx::FolderOperationInfo& renamed, const qx::FolderOperationCallback& did);
  void DidFinish(const qx::FolderOperationInfo& folder, const shared::ErrorPtr& error);

  std::string DescribeError(const shared::Error& error);
  void SetWaiting(bool waiting);
  void ShowError(const std::string& text);  // "": none

  const Mode mode_;
  const int64_t account_;
  const qx::FolderOperationInfo selected_;
  qx::FolderOperationInfo folder_;
  const qx::FolderOperationCallback done_;
  RichEdit* name_ = nullptr;
};

}  // namespace ui
