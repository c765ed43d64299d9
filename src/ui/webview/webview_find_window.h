#pragma once

#include <functional>
#include <set>
#include <string>

#include "entity/mail_address.h"
#include "platform/base/timer.h"
#include "ui/base/window_ex.h"
#include "ui/framework/label.h"

namespace ui {

class RichEdit;

// The find bar over a read pane: Return is the next match, Shift+Return the one before. It closes itself when the read
// pane shows other mails.
class WebviewFindWindow final : public WindowEx {
 public:
  static constexpr char kClassName[] = "WebviewFindWindow";

  using RequestCallback = std::function<void(int action, const std::string& text)>;  // 0 next, 1 previous, 2 stop
  using Mails = std::set<entity::MailKey>;
  using DiffersCallback = std::function<bool(const Mails& remembered, Mails* current)>;
  // Null for an empty set. Centred at the top of `area` (screen).
  static WebviewFindWindow* Show(platform::WindowId owner, const Rect& area, Mails mails, RequestCallback request,
                                 DiffersCallback differs);
  void FocusText();
  void SetResult(int active, int count);
  bool IsLeft() const;  // the read pane shows other mails

  std::string GetWindowClassName() const override { return kClassName; }
  std::string GetSkinFolder() const override { return "webview_find_window"; }
  std::string GetSkinFile() const override { return "webview_find_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  void OnFinalMessage() override;

 private:
  WebviewFindWindow(Mails mails, RequestCallback request, DiffersCallback differs);
  void Request(int action);

  const Mails mails_;
  const RequestCallback request_;
  const DiffersCallback differs_;
  RichEdit* edit_ = nullptr;
  Label* count_ = nullptr;
  platform::Timer mails_check_, late_;
};

}  // namespace ui
