/*
 * Shows the progress of a data import in the bottom strip, and what the user can do when it stops.
 * Import events move the bar or switch between the progress, error and success parts. An error may
 * name an account, kept in failed_account_, which the buttons then act on. Signing in again,
 * skipping the account or removing it each lead to an offer to relaunch. While stopped_ is set,
 * further progress does not replace the error.
 */
#include "ui/main_window/migrate_tip.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "engine/import/migration_context.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "ui/base/quit.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/server_setting_window.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

using Notification = notify::MigrateNotification;

constexpr double kFull = 1000;
constexpr int kNarrowWindow = 760;
// Indexed by the stage number of the import. The shares add up to 1000, the full bar: 50 + 50 +
// 750 + 50 + 50 + 50. A row without a third value has a least of 0.
constexpr struct Stage {
  const char* text_id;
  double share;  // of the bar
  double least;  // the bar, once the stage has begun
} kStages[] = {
    {"STRID_MIGRATE_MAILBOX", 50}, {"STRID_MIGRATE_MAILBOX", 50}, {"STRID_MIGRATE_MAIL", 750},
    {"STRID_MIGRATE_CONTACT", 50}, {"STRID_MIGRATE_FILTER", 50},  {"STRID_MIGRATE_PUB_CONTACT", 50, 950},
};
// A new stage must get its row here, or OnMigrateProgress would read the wrong one.
static_assert(std::size(kStages) == Notification::kFinishedState);

using migration::MigrationContext;

void SetVisibleIn(const Box* box, std::string_view name, bool visible) {
  if (Control* control = box->FindSubControl(name)) control->SetVisible(visible);
}

void SetTextIn(const Box* box, std::string_view name, const std::string& text) {
  if (auto* label = dynamic_cast<Label*>(box->FindSubControl(name))) label->SetText(text);
}

}  // namespace

MigrateTip::MigrateTip(MainBottomTips* strip) : strip_(strip) {
  import_events_.OnMigrateProgress = [this](int stage, const std::string& email, double fraction) {
    OnMigrateProgress(stage, email, fraction);
  };
  import_events_.OnMigrateFinished = [this](const shared::ErrorPtr& error) { OnMigrateFinished(error); };
  import_events_.OnReverifyAccount = [this](int64_t account) { OnReverifyAccount(account); };
  import_events_.OnIgnoreInvalidAccount = [this](int64_t account) { OnIgnoreInvalidAccount(account); };
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) {
    // Once the failed account is removed there is nothing left to verify or skip, so relaunching
    // is the one offer that remains.
    if (account.id != failed_account_) return;
    ShowError(GetStringById("STRID_MIGRATE_IGNORE_ERROR_ACOUNT_NEXT"), {.relaunch = true});
  };
}

void MigrateTip::DoInit() {
  BuildBoxFromXml(this, "main_window/migrate_bottom_tips.xml");
  // Stays null if the layout has no such bar; ShowProgress then updates just the percentage.
  bar_ = dynamic_cast<Progress*>(FindSubControl("migrate_progress_bar"));
  if (bar_) bar_->SetMaxValue(kFull);
  // Clicks bubble up from the buttons, so one handler serves them all and tells them apart by
  // name.
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    OnClick(args.sender->GetName());
    return true;
  });
}

void MigrateTip::OnClick(const std::string& button) {
  const int64_t account = failed_account_;
  if (button == "btn_reverify") {
    // Sent through the notification list rather than called directly, so other observers hear of
    // it too. It comes back here through import_events_.
    Notification::GetList()->Notify(&Notification::Observer::OnReverifyAccount, account);
  } else if (button == "btn_ignore_account") {
    Notification::GetList()->Notify(&Notification::Observer::OnIgnoreInvalidAccount, account);
  } else if (button == "btn_relaunch") {
    ReLaunchApp();
  }
}

void MigrateTip::OnMigrateProgress(int stage, const std::string& email, double fraction) {
  if (stage == Notification::kFinishedState) {
    ShowProgress(kFull);
    ShowPart(kSuccess);
    // Has to follow ShowPart, which always brings the strip up.
    return strip_->Show(MainBottomTips::kMigration, false, false);
  }
  // Guards the table index against a stage that has no row.
  if (stage < 0 || stage >= std::ssize(kStages)) return;
  if (stage == 0) progress_ = 0;  // with it each import begins, also one that takes the place of another
  // An error stays until the user has dealt with it.
  if (!stopped_) ShowPart(kProgress);
  SetTextIn(this, "lab_migration_info", FormatString(GetStringById(kStages[stage].text_id), email));
  // The fraction is a step to add, not the position within the stage. At 100, stage 2 with 0.2
  // adds 150 and gives 250, or 25%. At 900, stage 5 with 0.2 would give 910 and is raised to 950.
  // The upper limit keeps the sum of steps from passing 1000.
  ShowProgress(std::clamp(progress_ + kStages[stage].share * fraction, kStages[stage].least, kFull));
}

void MigrateTip::OnMigrateFinished(const shared::ErrorPtr& error) {
  const bool of_import = error && error->category == shared::Error::kMigration;
  const std::set<int64_t> before_it_begins = {MigrationContext::kNoSpace, MigrationContext::kNotStarted};
  // No error needs no display, and neither do the two codes for an import that never began.
  if (!error || (of_import && before_it_begins.contains(error->code))) return;
  ShowPart(kError);
  // Errors of another category show the error part but leave its text and buttons as they were.
  if (!of_import) return;
  if (error->code == MigrationContext::kNoNetwork)
    return ShowError(GetStringById("STRID_MIGRATE_NET_ERROR_DETAIL"), {.relaunch = true});
  if (error->code != MigrationContext::kCannotLogIn && error->code != MigrationContext::kCannotConnect) return;

  const shared::Json details = shared::JsonRead(error->description);
  int64_t account = 0;
  std::string email;
  // Without both values the buttons would have no account to act on, so failed_account_ and the
  // text keep their earlier state.
  if (!details.Get("account_id", &account) || !details.Get("email", &email)) {
    LOG(ERROR) << "OnError: the import does not say which account has failed.";
    return;
  }
  // Stored before the buttons are offered, because OnClick reads it.
  failed_account_ = account;
  // A failed login can be mended by new credentials. A failed connection may pass, so it offers a
  // relaunch instead. Skipping the account is possible in both cases.
  if (error->code == MigrationContext::kCannotLogIn) {
    ShowError(FormatString(GetStringById("STRID_MIGRATE_AUTH_ERROR_DETAIL"), email),
              {.reverify = true, .ignore = true});
  } else {
    ShowError(FormatString(GetStringById("STRID_MIGRATE_CONNECTION_ERROR_DETAIL"), email),
              {.relaunch = true, .ignore = true});
  }
}

void MigrateTip::OnReverifyAccount(int64_t account) {
  // The callback is weak, as the settings window may stay open longer than this tip exists.
  ShowServerSettingWindow(account, ToWeakCallback([this] {
                            AskForRelaunch("STRID_MIGRATE_AUTH_ERROR_NEXT");
                            ShowError(GetStringById("STRID_MIGRATE_AUTH_ERROR_BOTTOM_NEXT"), {.relaunch = true});
                          }));
}

void MigrateTip::OnIgnoreInvalidAccount(int64_t account) {
  // Runs on the database thread, so it captures the id and not this. A missing storage and a
  // failed write both give false.
  const auto skip = [account] {  // its server alone: what lies here comes
    const storage::AccountStorage* storage = storage::GetAccountStorage(account);
    return storage && storage->config_provider()->SetMigrationType(migration::kTakingMails);
  };
  shared::PostTaskForResult(shared::QX_DB, skip, ToWeakCallback([this](bool stored) { DidIgnoreAccount(stored); }));
}

void MigrateTip::DidIgnoreAccount(bool stored) {
  if (!stored) {
    LOG(ERROR) << "The import cannot skip account " << failed_account_;
    // Keeps the skip button, so the user can try again.
    return ShowError(GetStringById("STRID_MIGRATE_ERROR"), {.relaunch = true, .ignore = true});
  }
  ShowError(GetStringById("STRID_MIGRATE_IGNORE_ERROR_ACOUNT_NEXT"), {.relaunch = true});
  AskForRelaunch("STRID_MIGRATE_IGNORE_ERROR_ACOUNT_NEXT");
}

void MigrateTip::ShowPart(Part part) {
  // Set on each switch, so showing progress or success also lifts the block that an error put on
  // OnMigrateProgress.
  stopped_ = part == kError;
  SetVisibleIn(this, "box_migration_progress", part == kProgress);
  SetVisibleIn(this, "box_migration_error", part == kError);
  SetVisibleIn(this, "box_migration_success", part == kSuccess);
  strip_->Show(MainBottomTips::kMigration, true, true);
}

void MigrateTip::ShowProgress(double value) {
  progress_ = value;
  if (bar_) {
    bar_->SetValue(value);
    // In a window narrower than 760 scaled units the bar gives way and the percentage remains. The
    // width is tested at each step of progress, not when the window is resized.
    bar_->SetVisible(GetWindow()->GetPos().width() >= GetWindow()->ScaleInt(kNarrowWindow));
  }
  SetTextIn(this, "lab_progress_num", std::to_string(std::lround(value / kFull * 100)) + "%");
}

// Sets every button each time: offers not named are false and hide theirs. It does not switch
// parts, so the error part must already be on view.
void MigrateTip::ShowError(const std::string& text, Offers offers) {
  SetTextIn(this, "lab_error_detail", text);
  SetVisibleIn(this, "btn_relaunch", offers.relaunch);
  SetVisibleIn(this, "btn_reverify", offers.reverify);
  SetVisibleIn(this, "btn_ignore_account", offers.ignore);
}

void MigrateTip::AskForRelaunch(const std::string& text_id) {
  auto* box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_MIGRATE_RELAUNCHY", "STRID_MIGRATE_LATER_RELAUNCH", "");
  box->ShowModal(GetWindow()->GetHandle(), [](int result) {
    // Any other answer leaves the tip as it is, with its relaunch button for later.
    if (result == MsgBox::kYes) ReLaunchApp();
  });
}

}  // namespace ui
