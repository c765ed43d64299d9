#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "ui/tips/arrow_window.h"

namespace ui {

// A short question or hint at an arrow, with up to three buttons and a check box. It answers once.
class ArrowTipWindow : public ArrowWindow {
 public:
  enum Result { kClosed = 0, kYes = 1, kNo = 2, kCancel = 3 };
  using ResultCallback = std::function<void(int result, bool checked)>;

  using ArrowWindow::ArrowWindow;
  // After Create. `text` counts when there is no `text_id`; a part whose id is empty is not shown.
  void SetContent(ResultCallback callback, std::string_view text_id, std::string_view text, std::string_view yes_id,
                  std::string_view no_id, std::string_view cancel_id, std::string_view check_id);
  bool OnKey(const platform::KeyEvent& event) override;

 protected:
  void InitContent() override;
  bool OnCloseRequest() override;

 private:
  void Answer(int result);
  void RunResult(int result);

  ResultCallback callback_;
};

}  // namespace ui
