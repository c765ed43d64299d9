/*
 * Shows the feature pages and remembers that they were seen. ShowNewFeaturesWindow compares the
 * stored version with the current one before it creates the window. All page changes go through
 * ShowPage, which keeps the picture, the option and the texts on the same number. Once the window
 * has been visible, OnFinalMessage stores the version, so the next call returns early.
 */
#include "ui/remind/new_features_window.h"

#include "model/settings/config_service_manager.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/label.h"
#include "ui/skin/skin_window.h"

namespace ui {
namespace {

constexpr int kPages = 3;

}  // namespace

void NewFeaturesWindow::InitWindow() {
  // Picks the nearest picture that is not too large: 120 DPI takes the 100 percent one, 144 the
  // 150 percent one.
  FindControl("page1")->SetBkImage(GetDpi() < 144   ? "page1.100.png"
                                   : GetDpi() < 192 ? "page1.150.png"
                                                    : "page1.200.png");
  ShowPage(0);
  FindControl("btn_mx")->SetFocus();
}

void NewFeaturesWindow::ShowPage(int page) {
  // Wraps around: page 3 becomes 0. Pages count from 0, control names and text ids from 1.
  page_ = page % kPages;
  for (int i = 0; i < kPages; ++i) FindControl("page" + std::to_string(i + 1))->SetVisible(i == page_);
  const std::string number = std::to_string(page_ + 1);
  FindControl<Option>("op" + number)->Selected(true);
  FindControl<Label>("big_title")->SetTextId("STRID_NEW_FEATURES_BIG_TITLE" + number);
  FindControl<Label>("small_title")->SetTextId("STRID_NEW_FEATURES_SMALL_TITLE" + number);
  auto* const action = FindControl<Button>("btn_mx");
  action->SetTextId("STRID_NEW_FEATURES_BTN_MX" + number);
  action->SetVisible(page_ == 0);
}

void NewFeaturesWindow::ReStartTimer() {
  constexpr int64_t kPageMs = 3000;
  timer_.StartRepeating(kPageMs, [this] { ShowPage(page_ + 1); });
}

void NewFeaturesWindow::OnClick(const std::string& name) {
  if (name == "btn_mx") {
    Close(1);
    if (page_ == 0) ShowSkinWindow();
  } else if (name == "btn_prior" || name == "btn_next") {
    // Going back adds 2 instead of subtracting 1, so the remainder is never negative: from page 0
    // it gives 2, from page 2 it gives 4, thus 1.
    ShowPage(page_ + (name == "btn_next" ? 1 : kPages - 1));
    ReStartTimer();
  }
}

void NewFeaturesWindow::OnShow(bool shown) {
  // Stays true when the window is hidden again, which happens before the final message reads it.
  seen_ |= shown;
  DialogWindow::OnShow(shown);
}

void NewFeaturesWindow::OnFinalMessage() {
  if (seen_) SetSysSetting(&config::SysSettingConfigValue::ShowFeaturesWindow, kFeaturesVersion);
  DialogWindow::OnFinalMessage();
}

void ShowNewFeaturesWindow() {
  if (!config::GetAppConfigService()) return;
  if (GetSysSettingConfig().ShowFeaturesWindow >= NewFeaturesWindow::kFeaturesVersion) return;
  if (DialogWindow::ActivateOpen(NewFeaturesWindow::kName)) return;
  auto* const window = new NewFeaturesWindow;
  if (!window->CreateOver(0, {.topmost = true})) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
