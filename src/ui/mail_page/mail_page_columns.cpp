/*
 * Shows or hides the folder column of the mail page together with its splitter and, while they are
 * away, puts a header above the list. Pinning and unpinning both end in the expand or collapse
 * step, which first records the state in expanded_ and then switches the controls, asking
 * get_selection_ what the header has to say. The pin stays visible when an unpinned column
 * collapses; with a pinned column it follows the pointer.
 */
#include "ui/mail_page/mail_page_columns.h"

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/label.h"
#include "ui/framework/window.h"
#include "ui/utils/mailbox_names.h"

namespace ui {

MailPageColumns::MailPageColumns(Box* page, std::function<Selection()> get_selection)
    : get_selection_(std::move(get_selection)),
      folder_column_(page->FindSubControl("mail_left")),
      splitter_(page->FindSubControl("split_mailbox")),
      mailbox_bar_(page->FindSubControl("mailbox_bar")),
      pin_(page->FindSubControl("ckb_pin")),
      list_bar_(page->FindSubControl("mail_list_bar")),
      top_view_(static_cast<Box*>(page->FindSubControl("mail_list_top_view"))) {}

// The column.

void MailPageColumns::SetFixedThreeColumn(bool fixed) {
  // Written only on a change; a call with the stored value still lays out the columns below.
  if (GetSysSettingConfig().FixedThreeColumn != fixed) {
    SetSysSetting(&config::SysSettingConfigValue::FixedThreeColumn, fixed);
  }
  fixed ? ExpandFolderColumn() : CollapseFolderColumn();
  pin_->SetToolTipTextId(fixed ? "TOOLTIP_MAIN_NOT_FIX_FOLDER_COLUMN" : "TOOLTIP_MAIN_FIX_FOLDER_COLUMN");
  qx::Statistics::SetValue("stat_in_col_tow", !fixed);
}

void MailPageColumns::ExpandFolderColumn() {
  expanded_ = true;
  SetFixedLayoutControlsVisible(true);
  list_bar_->SetVisible(true);
  DelayCheckPin();
}

void MailPageColumns::CollapseFolderColumn() {
  // Must come before the controls are switched: ShowAccountHeader does nothing while expanded_ is
  // true.
  expanded_ = false;
  SetFixedLayoutControlsVisible(false);
  // CheckPinHover may have hidden the pin, and it leaves the pin alone once the column is
  // unpinned.
  pin_->SetVisible(true);
}

void MailPageColumns::SetFixedLayoutControlsVisible(bool visible) {
  folder_column_->SetVisible(visible);
  splitter_->SetVisible(visible);
  if (visible) return top_view_->SetVisible(false);
  const Selection selection = get_selection_();
  list_bar_->SetVisible(selection.has_filters);
  ShowAccountHeader(selection);
  // ShowAccountHeader returns early for a search or an empty mailbox, so the view is made visible
  // here for those too.
  ShowTopView(selection.is_search);
}

// The header.

void MailPageColumns::ShowAccountHeader(const Selection& selection) {
  if (selection.is_search || selection.mailbox.Id.empty() || expanded_) return;
  const auto set_text = [this](const char* name, const std::string& text) {
    if (auto* const label = dynamic_cast<Label*>(top_view_->FindSubControl(name))) label->SetText(text);
  };
  if (const auto account = cache::GetAccountMeta(selection.mailbox.account_id))
    set_text("account_email", account->email);
  set_text("account_mailbox", GetMailboxDisplayName(selection.mailbox));
  ShowTopView(false);
}

void MailPageColumns::ShowTopView(bool search) {
  top_view_->FindSubControl("top_view_account")->SetVisible(!search);
  top_view_->FindSubControl("top_view_search")->SetVisible(search);
  top_view_->SetVisible(true);
}

// The pin.

bool MailPageColumns::CheckPinHover(Point pointer) {
  if (!GetSysSettingConfig().FixedThreeColumn) return false;
  const bool over = mailbox_bar_->GetPos().Contains(pointer);
  pin_->SetVisible(over);
  return over;
}

// When the columns have their new places.
void MailPageColumns::DelayCheckPin() {
  constexpr int64_t kDelayMs = 50;
  // The cursor is read when the timer fires, not now, so the test uses the pointer and the bar as
  // they are then.
  pin_check_.Start(kDelayMs, [this] {
    CheckPinHover(platform::ToWindow(pin_->GetWindow()->GetHandle(), platform::GetCursorPosition()));
  });
}

}  // namespace ui
