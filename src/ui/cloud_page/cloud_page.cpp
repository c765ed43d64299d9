/*
 * Wraps the address page for the main window and adds a button to the inbox, visible while the
 * client has at least one account. Account notifications update that button, and cloud
 * notifications may empty the list.
 */
#include "ui/cloud_page/cloud_page.h"

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "shared/thread_manager.h"
#include "ui/cloud_page/add_cloud_email_page.h"
#include "ui/framework/window_builder.h"

namespace ui {

void CloudPage::DoInit() {
  BuildBoxFromXml(this, "main_window/cloud_page.xml");
  page_ = new AddCloudEmailPage;
  static_cast<Box*>(FindSubControl("hold_box"))->Add(page_);
  go_inbox_button_ = FindSubControl("btn_go_inbox");
  go_inbox_button_->AttachClick([this](const EventArgs&) {
    if (go_inbox_) shared::PostTaskToMain(ToWeakCallback(go_inbox_));
    return false;
  });
  accounts_.OnAccountAdded = [this](const entity::AccountMeta&) { UpdateGoInbox(); };
  cloud_.OnCloudDataChanged = [this] { CheckCloudLogin(); };
  cloud_.OnCloudLoginChanged = [this](bool) { CheckCloudLogin(); };
}

void CloudPage::SetEmails(const std::vector<std::string>& addresses) {
  page_->Refresh(addresses);
  UpdateGoInbox();
}

void CloudPage::UpdateGoInbox() {
  go_inbox_button_->SetVisible(cache::GetAccountCount() > 0);
}

void CloudPage::CheckCloudLogin() {
  // The bindings in the cache decide, not the flag that comes with a login change: while one
  // binding is left, the rows stay.
  if (!cache::GetAppCloudCache()->HasAnyBinding()) page_->Clear();
}

}  // namespace ui
