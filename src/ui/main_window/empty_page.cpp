/*
 * Fills a tab that has no page with a title and texts chosen by the tab. DoInit loads the layout
 * and sets the texts; for the mail tab alone it also hooks up the button and the account
 * notifications and calls ShowAccounts, which rebuilds the rows and picks texts and picture by
 * whether there is an account.
 */
#include "ui/main_window/empty_page.h"

#include "model/cache/accounts.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/login_window.h"

namespace ui {
namespace {

struct Texts {
  const char *title, *list, *text;  // no list: the tab has no such column
};

Texts GetTexts(MainTab tab) {
  switch (tab) {
    case kTabContacts:
      return {"STRID_MAIN_TAB_CONTACTS", "", "STRID_CONTACT_EMPTY"};
    case kTabSettings:
      return {"STRID_MAIN_TAB_SETTINGS", nullptr, "STRID_MAIN_NO_SETTINGS"};
    default:
      return {"STRID_MAIN_TAB_MAIL", "STRID_MAIN_NO_MAILS", "STRID_MAIN_CHOOSE_MAIL"};
  }
}

constexpr char kChoosePicture[] = "../public/empty/choose.svg", kEmptyPicture[] = "../public/empty/empty.svg";

}  // namespace

void EmptyPage::DoInit() {
  if (!BuildBoxFromXmlCached(this, "main_window/empty_page.xml")) return;
  const Texts texts = GetTexts(tab_);
  SetLabel("empty_title", texts.title);
  SetLabel("empty_text", texts.text);
  // The pointer serves as the flag: null, as for the settings tab, hides the whole list column.
  FindSubControl("empty_list")->SetVisible(texts.list);
  if (texts.list) SetLabel("empty_list_text", texts.list);
  if (tab_ != kTabMail) return;

  FindSubControl("empty_add_account")->AttachClick([](const EventArgs&) {
    ShowLoginWindow();
    return true;
  });
  // Neither event's account is used, as ShowAccounts reads the whole list again.
  accounts_.OnAccountAdded = accounts_.OnAccountRemoved = [this](const entity::AccountMeta&) { ShowAccounts(); };
  ShowAccounts();
}

void EmptyPage::ShowAccounts() {
  const std::vector<cache::AccountInfoPtr> accounts = cache::GetAccounts();
  auto* const rows = static_cast<Box*>(FindSubControl("empty_accounts"));
  // Emptied first, since each call adds a row for every account.
  rows->RemoveAll();
  for (const cache::AccountInfoPtr& account : accounts) {
    auto* const row = new Label;
    rows->Add(row);
    row->ApplyAttributeList(R"(width="stretch" height="34" font="2" normaltextcolor="summary" textpadding="42,0,12,0" )"
                            R"(forenormalimage="file='../public/icon/envelope.svg' dest='20,9,36,25'")");
    row->SetText(account->meta.email);
  }
  SetLabel("empty_list_text", accounts.empty() ? "" : GetTexts(tab_).list);  // said once is enough
  SetLabel("empty_text", accounts.empty() ? "STRID_MAIN_NO_ACCOUNTS" : GetTexts(tab_).text);
  // Without accounts there is the empty picture and the button to add one; with one or more, the
  // picture for choosing a mail and no button.
  FindSubControl("empty_picture")->SetBkImage(accounts.empty() ? kEmptyPicture : kChoosePicture);
  FindSubControl("empty_add_account")->SetVisible(accounts.empty());
}

void EmptyPage::SetLabel(const char* name, const std::string& text_id) {
  static_cast<Label*>(FindSubControl(name))->SetTextId(text_id);
}

}  // namespace ui
