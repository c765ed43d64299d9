#pragma once

#include <memory>
#include <string>

#include "entity/mail_meta.h"
#include "platform/base/timer.h"
#include "ui/base/window_ex.h"

namespace ui {

class ExternalMailHolder;
class MailReadView;

// One mail as it is printed. It goes with the mail. UI thread.
class PrintPreviewWindow final : public WindowEx {
 public:
  explicit PrintPreviewWindow(const entity::MailMetaPtr& mail);

  std::string GetWindowClassName() const override { return "PrintPreviewWindow"; }
  std::string GetSkinFolder() const override { return "print_preview_window"; }
  std::string GetSkinFile() const override { return "print_preview_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  const entity::MailMetaPtr mail_;
  const std::shared_ptr<ExternalMailHolder> external_;  // null: the mail is in a folder
  MailReadView* view_ = nullptr;
  platform::Timer close_timer_;
};

WindowEx* ShowPrintPreview(const entity::MailMetaPtr& mail);  // opens it, or brings it to the front

}  // namespace ui
