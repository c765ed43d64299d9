/*
 * Offers a user without accounts the ways to begin: add an account, log in to the cloud, import
 * old data or register. Adding, logging in and importing open their own window first and then call
 * GiveWay, which closes this one without ending the client. OnCloseRequest tells the two kinds of
 * closing apart by gives_way_. Optional parts depend on the window hooks and on the service pages
 * that exist.
 */
#include "ui/login_window/entrance_window.h"

#include "engine/usage/statistics.h"
#include "ui/base/main_window_base.h"
#include "ui/base/quit.h"
#include "ui/base/service_page.h"
#include "ui/base/window_hooks.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/picture_side.h"
#include "ui/menu/menu_ex.h"

namespace ui {

void EntranceWindow::InitWindow() {
  // DoLoginCloud calls this hook without a test. Hiding the button while the hook is empty keeps
  // that call from happening.
  FindControl("btn_login_cloud")->SetVisible(GetWindowHooks().continue_with_cloud_login != nullptr);
  FindControl("btn_register")->SetVisible(HasServicePage("mail_registration"));
  FindControl("btn_add_account")->SetFocus();
  FitPictureSide(this);
}

void EntranceWindow::OnClick(const std::string& name) {
  if (name == "btn_add_account") DoAddAccount();
  if (name == "btn_login_cloud") DoLoginCloud();
  if (name == "bb_import") ShowImportMenu();
  if (name == "btn_register") OpenServicePage("mail_registration");
}

// The account to be added has its home in the main window, which stays hidden until then.
void EntranceWindow::DoAddAccount() {
  GetWindowHooks().make_main_window();
  // The main window must exist by now, and the login window opens before this one closes, so that
  // there is a window throughout.
  ShowFirstLoginWindow();
  GiveWay();
}

void EntranceWindow::DoLoginCloud() {
  DoAddAccount();
  GetWindowHooks().continue_with_cloud_login();
}

void EntranceWindow::ShowImportMenu() {
  constexpr int kGap = 4;
  const Rect button = FindControl("bb_import")->GetPos();
  auto* const menu = new MenuEx;
  // The menu opens 4 scaled units below the button's left corner. The position within the window
  // is turned into one on the screen.
  const Point corner = platform::ToScreen(GetHandle(), {button.left, button.bottom + ScaleInt(kGap)});
  if (!menu->Init("entrance/import.xml", corner)) return;
  menu->FindControl("Zephyrine")->SetVisible(GetWindowHooks().start_migration != nullptr);
  // The menu can outlive this window, so the callback must not hold a plain pointer to it.
  menu->SetCallback(ToWeakCallback([this](const std::string& name, const std::string&) { OnMenuCallback(name); }));
  // This comes after the entry may have been hidden, since that changes the height of the menu.
  menu->AdjustPosition();
}

void EntranceWindow::OnMenuCallback(const std::string& item) {
  const bool own = item == "Quorvane";
  // Other entries do nothing and leave this window open.
  if (!own && item != "Zephyrine") return;
  qx::Statistics::IncreaseCount(own ? "op_entrance_import_quor_vane" : "op_entrance_import_zephy_rine");
  // No owner is given, as this window is about to close. ShowEntranceWindow goes along as the
  // callback for closing, so a user who gives up the import comes back here.
  ShowLoadMailDataWindow(0, own ? LoadMailDataWindow::kUseFolder : LoadMailDataWindow::kEarlierProduct,
                         ShowEntranceWindow);
  GiveWay();
}

void EntranceWindow::GiveWay() {
  // The flag has to be set before Close, or OnCloseRequest would take it for the user's wish to
  // end the client.
  gives_way_ = true;
  Close(1);
}

bool EntranceWindow::OnCloseRequest() {
  MainWindowBase* const main = GetMainWindow();
  if (!gives_way_) main ? main->Quit() : QuitApplication();
  // True holds the close back: when the user closes the window, quitting takes care of it. After
  // GiveWay it may go at once.
  return !gives_way_;
}

void ShowEntranceWindow() {
  // An open entrance window is brought forward instead of making a second one.
  if (DialogWindow::ActivateOpen(EntranceWindow::kName)) return;
  auto* const window = new EntranceWindow;
  if (!window->CreateOver(0)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
