/*
 * Shows the bars that were last requested on and that fit the current page. Show and SetPage
 * change only the state, which is one request for each kind and one page; Update then derives the
 * visibility of the boxes and of the whole strip from it.
 */
#include "ui/main_window/main_bottom_tips.h"

#include "ui/framework/window_builder.h"
#include "ui/main_window/migrate_tip.h"

namespace ui {
namespace {

constexpr int64_t kDelayMs = 1500;
constexpr const char* kBoxNames[MainBottomTips::kKindCount] = {
    "sync_cloud_contact_tips", "box_mailbox_remind_tips", "box_default_client", "box_mail_migration",
    "box_proxy_error_tips",    "box_missing_mails_tips",  "box_net_error_tips",
};

}  // namespace

void MainBottomTips::DoInit() {
  if (!BuildBoxFromXml(this, "main_window/bottom_tips.xml")) return;
  // The names follow the order of Kind: kMigration is 3 and gets the fourth. A new kind needs its
  // name at the same place.
  for (int kind = 0; kind < kKindCount; ++kind) tips_[kind].box = FindSubControl(kBoxNames[kind]);
  if (auto* migration = dynamic_cast<Box*>(tips_[kMigration].box)) migration->Add(new MigrateTip(this));
  Update();
}

void MainBottomTips::Show(Kind kind, bool on, bool immediately) {
  Tip& tip = tips_[kind];
  if (!immediately && kind != kSyncCloudContacts && kind != kMailboxRemind) {
    return tip.delay.Start(kDelayMs, [=, this] { Show(kind, on, true); });
  }
  tip.delay.Stop();
  tip.requested = on;
  Update();
}

void MainBottomTips::ShowDefaultClient(bool choice, bool on, bool immediately) {
  // This is the timer that Show uses for the kind, so a later request through either method
  // replaces this one.
  if (!immediately)
    return tips_[kDefaultClient].delay.Start(kDelayMs, [=, this] { ShowDefaultClient(choice, on, true); });
  Show(kDefaultClient, on, true);
  if (!on) return;
  if (Control* question = FindSubControl("box_default_client_choice")) question->SetVisible(choice);
  if (Control* confirmation = FindSubControl("box_default_client_success")) confirmation->SetVisible(!choice);
  // Must follow the Show above, which stops the timer: this call starts it again, and the
  // confirmation goes after 1.5 seconds.
  if (!choice) Show(kDefaultClient, false, false);
}

void MainBottomTips::SetPage(Page page) {
  page_ = page;
  Update();
}

bool MainBottomTips::IsTipShown(Kind kind) const {
  if (!tips_[kind].requested) return false;
  if (kind == kSyncCloudContacts) return page_ == kContactsPage;
  if (kind == kMailboxRemind) return page_ == kMailPage;
  return page_ != kCloudPage;
}

void MainBottomTips::Update() {
  bool any = false;
  for (int kind = 0; kind < kKindCount; ++kind) {
    const bool shown = IsTipShown(static_cast<Kind>(kind));
    if (tips_[kind].box) tips_[kind].box->SetVisible(shown);
    any |= shown;
  }
  SetVisible(any);
}

}  // namespace ui
