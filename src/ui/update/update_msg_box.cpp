/*
 * Runs the corner popup that offers a found version or reports an installed one. ShowUpdateMsgBox
 * removes an open box, sets the mode and only then creates the popup, because InitWindow reads
 * offer_mode_ to choose the text and the buttons. Clicks bubble up to the root, where OnClick
 * tells them apart by the sender's name, passes the answer to the updater and closes the box.
 */
#include "ui/update/update_msg_box.h"

#include "engine/update/quorvane_updater.h"
#include "engine/update/updater_delegate.h"
#include "ui/base/quit.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/box.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/update/news_text.h"

namespace ui {

UpdateMsgBox::UpdateMsgBox(std::string introduction) : introduction_(std::move(introduction)) {
  SetWindowId(kName);
}

void UpdateMsgBox::InitWindow() {
  constexpr int kPlainFont = 6, kHeadingFont = 7;
  auto* const content = FindControl<Label>("lab_content");
  content->SetFont(introduction_.empty() ? kPlainFont : kHeadingFont);
  content->SetTextId(offer_mode_ ? "STRID_UPDATE_SUCCESS_2" : "STRID_UPDATE_SUCCESS_1");
  if (!introduction_.empty()) {
    auto* const news = FindControl<RichEdit>("re_introduce");
    news->SetVisible(true);
    FindControl("splitline")->SetVisible(true);
    ShowNews(news, introduction_);
  }
  FindControl("box_update")->SetVisible(offer_mode_);
  FindControl("box_relaunch")->SetVisible(!offer_mode_);
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
}

void UpdateMsgBox::ShowBox() {
  if (CreatePopup()) ShowAtCorner();
}

void UpdateMsgBox::OnClick(const std::string& name) {
  // Clicks of other controls bubble up here too and must not reach the Close below.
  if (!name.starts_with("btn_")) return;
  updater::UpdaterDelegate* const answers = updater::UpdaterDelegate::GetInstance();
  if (name == "btn_update") updater::QuorvaneUpdater::GetInstance()->StartUpdate();
  if (name == "btn_skip") answers->SkipThisVersion();
  // Closing an offer without a choice counts as "next time"; closing the notice of an installed
  // version tells the updater nothing.
  if (name == "btn_next_time" || (name == "btn_close" && offer_mode_)) answers->RemindLater();
  if (name == "btn_relaunch") ReLaunchApp();
  Close(1);
}

void CloseUpdateMsgBox() {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<UpdateMsgBox>(UpdateMsgBox::kName)) open->Destroy();
}

void ShowUpdateMsgBox(int kind, const std::string& introduction) {
  CloseUpdateMsgBox();
  auto* const box = new UpdateMsgBox(introduction);
  if (kind == kUpdateOffered) box->SetOfferMode();
  box->ShowBox();
}

}  // namespace ui
