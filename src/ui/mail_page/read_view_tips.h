#pragma once

#include <string>

#include "ui/framework/weak_callback.h"

namespace ui {

class Box;

// What the mail page says about the mail below, one thing at a time. UI thread.
class ReadViewTips {
 public:
  void Init(Box* box);
  void ShowPromotionTip() { Show("promotion_tip"); }
  void ShowDraftTip() { Show("ul_draft_tip"); }    // it is being stored on the server
  void ShowSendErrorTip(const std::string& text);  // "": none
  void Hide();

 private:
  void Show(const char* tip);
  void OnBtnPromotion();  // the user knows it now

  Box* box_ = nullptr;
};

}  // namespace ui
