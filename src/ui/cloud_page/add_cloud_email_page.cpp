/*
 * Lists mail addresses and opens the login window when a row without an account is clicked.
 * Refresh fills the list anew; later both the login result and the account notification mark a row
 * or append one, and either may come first. rows_ finds by address the same controls that the list
 * box holds, so both are filled and emptied together. A row joins the list before it gets its
 * address, because its setters use child controls that DoInit looks up.
 */
#include "ui/cloud_page/add_cloud_email_page.h"

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/login_window.h"

namespace ui {

// A row.

void AddCloudEmailItem::DoInit() {
  BuildBoxFromXmlCached(this, "add_cloud_email/add_cloud_email_item.xml");
  label_ = static_cast<Label*>(FindSubControl("label_email"));
  verified_ = FindSubControl("icon_verified");
  add_button_ = FindSubControl("btn_add");
  AttachClick([this](const EventArgs&) {
    if (add_button_->IsVisible()) add_(address_);
    return false;
  });
}

void AddCloudEmailItem::SetEmail(const std::string& address, bool added) {
  address_ = address;
  label_->SetText(address);
  SetAdded(added);
}

void AddCloudEmailItem::SetAdded(bool added) {
  added_ = added;
  // Without a callback nothing is offered, whatever the account state. AddRow sets the address
  // before the callback, so the first pass here hides the button, and SetAddCallback runs it again
  // with the kept added_.
  const bool offered = !added && add_;
  label_->SetStateTextColor(kStateNormal, added ? "textdefaultcolor" : "sk_theme_text");
  verified_->SetVisible(added);
  add_button_->SetVisible(offered);
  SetCursorType(offered ? kCursorHand : kCursorArrow);
  SetStateColor(kStateHot, offered ? "bk_hover" : "");
}

void AddCloudEmailItem::SetStripe(bool on) {
  SetBkColor(on ? "bk_white" : "bk_bkgnd");
}

void AddCloudEmailItem::SetAddCallback(AddCallback callback) {
  add_ = std::move(callback);
  SetAdded(added_);
}

// The page.

void AddCloudEmailPage::DoInit() {
  BuildBoxFromXml(this, "add_cloud_email/add_cloud_email_page.xml");
  list_ = static_cast<ListBox*>(FindSubControl("email_list"));
  Control* const add_other = FindSubControl("btn_add_email");
  add_other->AttachClick([this](const EventArgs&) {
    LogIn("");
    return false;
  });
  accounts_.OnAccountAdded = [this](const entity::AccountMeta& account) { OnAccountAdded(account.id); };
  LayoutRows();
}

bool AddCloudEmailPage::Refresh(const std::vector<std::string>& addresses) {
  Clear();
  for (const std::string& address : addresses) {
    if (cache::FindAccountByEmail(address)) AddRow(address, true);
  }
  // The first pass took the addresses with an account; the second skips those and adds the rest.
  // For a, b, c where only b has an account, added is 1 and the rows end at 3, so the result is
  // true. Duplicates and empty strings make no row and do not count.
  const size_t added = rows_.size();
  for (const std::string& address : addresses) AddRow(address, false);
  LayoutRows();
  return rows_.size() > added;
}

void AddCloudEmailPage::Clear() {
  rows_.clear();
  list_->RemoveAll();
  LayoutRows();
}

void AddCloudEmailPage::AddRow(const std::string& address, bool added) {
  if (address.empty() || rows_.contains(address)) return;
  AddCloudEmailItem* const row = rows_[address] = new AddCloudEmailItem;
  row->SetName(address);
  list_->Add(row);
  row->SetEmail(address, added);
  row->AttachSetFocus([this, row](const EventArgs&) {
    list_->EnsureVisible(row->GetPos());
    return true;
  });
  row->SetAddCallback(ToWeakCallback([this](const std::string& chosen) { LogIn(chosen); }));
}

void AddCloudEmailPage::LayoutRows() {
  list_->SetVisible(!rows_.empty());
  // Stripes follow the position in the list, so this has to run after rows are added: index 0 gets
  // bk_white, index 1 bk_bkgnd.
  for (int i = 0; i < list_->GetCount(); ++i)
    static_cast<AddCloudEmailItem*>(list_->GetItemAt(i))->SetStripe(i % 2 == 0);
}

void AddCloudEmailPage::LogIn(const std::string& address) {
  const auto done = [this, requested = address](bool success, const std::string& logged_in) {
    if (success) DidLogIn(requested, logged_in);
  };
  ShowLoginWindowForAddress(window_->GetHandle(), ToWeakCallback(done), address);
}

void AddCloudEmailPage::DidLogIn(const std::string& requested, const std::string& address) {
  if (requested.empty()) {
    AddRow(address, cache::FindAccountByEmail(address) != nullptr);
    // The row may exist already if the account notification came first; AddRow then does nothing.
    // For a requested address, a login under a different one leaves that row unmarked. The
    // contains check matters because Clear may have run meanwhile, and operator[] would insert a
    // null row.
    LayoutRows();
  } else if (platform::EqualsIgnoringCase(requested, address) && rows_.contains(address)) {
    rows_[address]->SetAdded(true);
  }
}

void AddCloudEmailPage::OnAccountAdded(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return;
  if (const auto row = rows_.find(meta->email); row != rows_.end()) {
    row->second->SetAdded(true);
    // Counted only when the address already had a row, not when the account brings a new one.
    qx::Statistics::IncreaseCount("stat_cloud_enable_email_count");
  } else {
    AddRow(meta->email, true);
    LayoutRows();
  }
}

}  // namespace ui
