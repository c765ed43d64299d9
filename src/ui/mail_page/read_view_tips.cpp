/*
 * Shows one of three tips in a box built from XML and hides the other two. Init must come first,
 * as the other methods use box_ unchecked.
 */
#include "ui/mail_page/read_view_tips.h"

#include "ui/base/sys_setting.h"
#include "ui/framework/label.h"
#include "ui/framework/window_builder.h"

namespace ui {

void ReadViewTips::Init(Box* box) {
  box_ = box;
  BuildBoxFromXmlCached(box, "main_window/readview_tips.xml");
  box->FindSubControl("btn_promotion_known")->AttachClick([this](const EventArgs&) {
    OnBtnPromotion();
    return true;
  });
  Hide();
}

void ReadViewTips::Show(const char* tip) {
  for (const char* each : {"promotion_tip", "send_error_tip", "ul_draft_tip"}) {
    // The view makes this compare the text, not the pointers.
    box_->FindSubControl(each)->SetVisible(each == std::string_view(tip));
  }
  box_->SetVisible(true);
}

void ReadViewTips::ShowSendErrorTip(const std::string& text) {
  if (text.empty()) return Hide();
  static_cast<Label*>(box_->FindSubControl("rch_error"))->SetText(text);
  Show("send_error_tip");
}

void ReadViewTips::Hide() {
  box_->SetVisible(false);
}

void ReadViewTips::OnBtnPromotion() {
  // Only the setting is stored: ShowPromotionTip does not ask for it, so its callers have to.
  SetSysSetting(&config::SysSettingConfigValue::ShowPromotionTip, false);
  Hide();
}

}  // namespace ui
