/*
 * Shows mail groups on the contacts page in place of contacts. InitQuns has to run first, as it
 * makes the list and the view that the other methods use. Changes of the groups or of the cloud
 * login go through ReloadSoon, while a newly created group is opened directly. ShowQuns swaps and
 * fills the lists, and a selection comes back through DidSelectQun, which fills the right column.
 */
#include "engine/cloud/cloud_login.h"
#include "engine/usage/statistics.h"
#include "ui/contacts/contact_list.h"
#include "ui/contacts/contacts_page.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_qun/mail_qun_list.h"
#include "ui/mail_qun/mail_qun_page.h"
#include "ui/mail_qun/qun_forms.h"
#include "ui/mail_qun/qun_util.h"

namespace ui {

void ContactsPage::InitQuns() {
  quns_ = new MailQunList([this](const std::string& address) { DidSelectQun(address); });
  Find<Box>("contact_list_box")->Add(quns_);
  quns_->SetVisible(false);
  qun_page_ = new MailQunPage;
  Find<Box>("box_qun_view")->Add(qun_page_);
  qun_events_.OnQunListChanged = [this] { ReloadSoon(); };
  qun_events_.OnQunDropped = qun_events_.OnQunLeft = qun_events_.OnQunProfileChanged =
      qun_events_.OnQunMembersChanged = [this](const std::string&) { ReloadSoon(); };
  qun_events_.OnQunCreated = [this](const entity::QunProfile& qun) { GoToQun(qun.Address); };
  cloud_events_.OnCloudLoginChanged = [this](bool) { ReloadSoon(); };
}

// They take the place of the contacts.
bool ContactsPage::ShowQuns() {
  const bool shown = IsShowingQuns();
  // Has to come before SetVisible: the old visibility tells that this is the moment of the switch,
  // so later refreshes do not empty the list again.
  if (shown && !quns_->IsVisible()) list_->SetRows({}, false, 0);  // its commands are for contacts
  quns_->SetVisible(shown);
  list_->SetVisible(!shown);
  Find("box_qun_tools")->SetVisible(shown);
  Find("btn_create_contact")->SetVisible(!shown);
  if (!shown) return false;
  UpdateFloatingLetter();
  const std::vector<std::string> none;
  // Three cases: without a login an empty list, during a search the addresses found, otherwise
  // null for no restriction. none lives only until this method returns.
  quns_->Refill(!qx::HasCloudLogin() ? &none : IsSearching() ? &found_quns_ : nullptr);
  return true;
}

// Editing ends first, so that typed text is stored before the card gives way. An empty address
// means that nothing is selected; the box then depends on the login.
void ContactsPage::DidSelectQun(const std::string& address) {
  EndEditing();
  if (!address.empty()) {
    qun_page_->Show(address);
    return ShowRight("box_qun_view");
  }
  Find<Label>("label_empty_tip")->SetText("还没有邮件群组");
  ShowRight(qx::HasCloudLogin() ? "box_placeholder" : "box_open_qun");
}

// The search text goes first, since GetShownGroup asks groups_ only when there is none. The list
// is then filled before the address is selected in it.
void ContactsPage::GoToQun(const std::string& address) {
  search_->SetText("");
  groups_->Select({.kind = ContactGroupInfo::kMailQuns});
  if (IsShowingQuns()) ShowQuns();
  quns_->Select(address);
}

// The counter goes up only when the form really opens. After the question only the login is shown;
// the form is not opened by itself afterwards.
void ContactsPage::OpenQunForm(void (*show)(WindowId owner), const char* counter) {
  const WindowId window = GetWindow()->GetHandle();
  if (qx::HasCloudLogin()) {
    qx::Statistics::IncreaseCount(counter);
    return show(window);
  }
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_QUN_MBOX_OPEN_TITLE");
  box->SetSubjectById("STRID_QUN_MBOX_OPEN_CONTENT");
  box->SetIconType(MsgBox::kIconNone);
  box->SetButtonTexts("STRID_QUN_MBOX_OPEN_NOW", "", "STRID_CANCEL");
  box->ShowModal(window, ToWeakCallback([window](int answer) {
                   if (answer == MsgBox::kYes) ShowCloudLogin(window);
                 }));
}

// Both places get the same commands; place changes nothing but the counters.
MenuItems ContactsPage::MakeQunMenu(int place) {
  const auto open = [&](void (*show)(WindowId owner), const char* counter) {
    // The outer lambda may use references, being called only in here. The callback outlives this
    // method and therefore copies show and counter.
    return ToWeakCallback([=, this] { OpenQunForm(show, counter); });
  };
  return {{.menu_name = "create_qun",
           .text_id = "STRID_QUN_CREATE",
           .chosen = open(ShowCreateQunWindow, place == 1 ? "op_create_qun_type_1" : "op_create_qun_type_2")},
          {.menu_name = "join_qun",
           .text_id = "STRID_QUN_JOIN_TO",
           .chosen = open(ShowJoinToQunWindow, place == 1 ? "op_join_to_qun_type_1" : "op_join_to_qun_type_2")}};
}

}  // namespace ui
