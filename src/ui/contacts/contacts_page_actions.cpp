/*
 * Turns clicks and menu choices on the contacts page into changes of the address book. OnClick
 * leads from a button's name to a command or a menu, and menus are built anew at each opening from
 * the selection and the group on view. Their items are weak callbacks to the page, and the
 * commands read the selection only when they run and check it themselves. Taking out and deleting
 * go through Ask, whose callback carries copied ids, so that a selection changed in the meantime
 * does not alter what the user agreed to.
 */
#include <algorithm>
#include <iterator>
#include <set>

#include "engine/contacts/group_factory.h"
#include "engine/contacts/sync_contact.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/window/screen.h"
#include "ui/contacts/contact_import_window.h"
#include "ui/contacts/contact_list.h"
#include "ui/contacts/contacts_page.h"
#include "ui/contacts/department_rows.h"
#include "ui/contacts/group_members_window.h"
#include "ui/contacts/group_window.h"
#include "ui/correspondences/correspondences_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/mail_qun/qun_forms.h"
#include "ui/mail_qun/qun_util.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/contact_group_menu.h"

namespace ui {
namespace {

// The number only decides whether the command is counted; it is not passed on.
void CountIfSeveral(const char* name, size_t contacts) {
  if (contacts > 1) qx::Statistics::IncreaseCount(name);
}

// Leaving a group goes by Uid, while joining one and deleting go by CID. Equal uids fall together
// in the set.
std::set<std::string> GetUids(const qx::ContactInfos& contacts) {
  std::set<std::string> uids;
  for (const qx::ContactInfoPtr& contact : contacts) uids.insert(contact->contact.Uid);
  return uids;
}

// Any answer but yes does nothing. The title is the id of a text, the subject is the finished
// text. act is not bound to the page, so it must own what it uses: the callers give it copies of
// ids and no this.
void Ask(WindowId owner, const char* title, const std::string& subject, const char* yes, std::function<void()> act) {
  auto* const box = new MsgBox;
  box->SetTitleById(title);
  box->SetSubject(subject);
  box->SetButtonTexts(yes, "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(owner, [act = std::move(act)](int result) {
    if (result == MsgBox::kYes) act();
  });
}

// Has the same parameters as DeleteGroup, so that ShowGroupMenu can pass either as a plain
// function pointer.
void RenameGroup(WindowId window, const qx::GroupInfoPtr& group) {
  ShowRenameGroupWindow(window, group->cid, group->name);
}

// The question keeps the cid alone; the name is needed just for its text.
void DeleteGroup(WindowId window, const qx::GroupInfoPtr& group) {
  Ask(window, "STRID_GROUP_DELETE", FormatString(GetStringById("STRID_GROUP_DELETE_TEXT"), group->name), "STRID_DELETE",
      [cid = group->cid] { qx::GroupFactory::RemoveGroup(cid); });
}

}  // namespace

// The result is true for names that are not listed here as well.
bool ContactsPage::OnClick(const std::string& name) {
  if (name == "btn_create_contact") {
    NewContact();
  } else if (name == "bb_add_contact") {
    // The menus opened from these buttons are placed by GetPlaceBelow, which finds the button by
    // the same name.
    ShowAddMenu();
  } else if (name == "bb_add_to") {
    ShowAddToMenu();
  } else if (name == "bb_del_contact") {
    ShowRemoveMenu();
  } else if (name == "bb_history_mail") {
    ShowHistory();
  } else if (name == "btn_clear_contact") {
    search_->SetText("");
  } else if (name == "btn_refresh") {
    SyncContacts();
  } else if (name == "btn_create_qun") {
    // The counters ending in 2 are shared with the menu of the button above the list; the menu of
    // the groups' own row counts with those ending in 1.
    OpenQunForm(ShowCreateQunWindow, "op_create_qun_type_2");
  } else if (name == "btn_join_qun") {
    OpenQunForm(ShowJoinToQunWindow, "op_join_to_qun_type_2");
  } else if (name == "btn_open_qun") {
    // Goes straight to the login, without the question that OpenQunForm puts first.
    ShowCloudLogin(GetWindow()->GetHandle());
  } else if (name == "btn_sync_problem") {
    SolveSyncProblem();
  }
  return true;
}

// Menus.

const ContactGroupInfo& ContactsPage::GetShownGroup() const {
  // The search text alone decides, whether or not its results have come. Commands that ask for the
  // group therefore mean a group of the results during a search.
  return (IsSearching() ? found_groups_ : groups_)->GetSelected();
}

// The corner is moved from the window to the screen, where menus are placed. The gap grows with
// the scaling: at 150% a button that ends at 40 gives 43 within the window. The button must exist,
// as the result of Find is used unchecked.
Point ContactsPage::GetPlaceBelow(const char* button) const {
  const Rect place = Find(button)->GetPos();
  return platform::ToScreen(GetWindow()->GetHandle(), {place.left, place.bottom + GetWindow()->ScaleInt(2)});
}

// The position is adjusted only after Show has succeeded.
void ContactsPage::ShowMenu(const MenuItems& items, Point screen) {
  auto* const menu = new MenuEx;
  if (menu->Show(items, screen)) menu->AdjustPosition();
}

// Binds a command without parameters to the life of the page, for a menu item may be chosen later
// than the function that built it returns.
std::function<void()> ContactsPage::Run(void (ContactsPage::*command)()) {
  return ToWeakCallback([this, command] { (this->*command)(); });
}

void ContactsPage::ShowAddMenu() {
  const auto import = [this](ContactFileKind kind) {
    // kind is copied into the inner callback, because the call that made it is over when the item
    // is chosen.
    return ToWeakCallback([this, kind] { ShowContactImportWindow(GetWindow()->GetHandle(), kind); });
  };
  const MenuItems files = {{.menu_name = "import_vcf",
                            .text_id = "STRID_CONTACT_IMPORT_VCF_CONTACT",
                            .chosen = import(ContactFileKind::kVCard)},
                           {.menu_name = "import_csv",
                            .text_id = "STRID_CONTACT_IMPORT_CSV_CONTACT",
                            .chosen = import(ContactFileKind::kCsv)}};
  MenuItems items = {
      {.menu_name = "create_contact",
       .text_id = "STRID_CONTACT_CREATE_CONTACT",
       .hotkey_text = "Ctrl+N",
       .chosen = Run(&ContactsPage::NewContact)},
      {.menu_name = "create_group", .text_id = "STRID_GROUP_CREATE", .chosen = Run(&ContactsPage::CreateGroup)},
      {.menu_name = "import_contact", .text_id = "STRID_CONTACT_IMPORT_CONTACT", .sub_menu = files}};
  // The separator belongs to this block, so that the menu does not end with a line when there are
  // no mail groups.
  if (qx::HasMailQuns()) {
    items.push_back({.separator = true});
    std::ranges::copy(MakeQunMenu(2), std::back_inserter(items));
  }
  ShowMenu(items, GetPlaceBelow("bb_add_contact"));
}

void ContactsPage::ShowAddToMenu() {
  // Contacts of a company may be copied without a group, so "none" is a real choice for them. The
  // user's own contacts need a group to be added to.
  const bool may_be_none = IsOfCompany(list_->GetSelection());
  MenuItems items =
      BuildContactGroupMenu(may_be_none, ToWeakCallback([this](const std::string& uid) { AddToGroup(uid); }));
  // Without any group the menu would be empty; one disabled line tells why nothing can be chosen.
  if (items.empty()) items = {{.menu_name = "none", .text_id = "STRID_GROUP_NONE", .disabled = true}};
  ShowMenu(items, GetPlaceBelow("bb_add_to"));
}

void ContactsPage::ShowRemoveMenu() {
  // Only in a group are there two meanings of removing, out of the group or altogether. Elsewhere
  // the menu is skipped and the question about deleting comes at once.
  if (GetShownGroup().kind != ContactGroupInfo::kGroup) return DeleteSelectedContacts();
  ShowMenu({{.menu_name = "leave_group", .text_id = "STRID_GROUP_MOVE_OUT", .chosen = Run(&ContactsPage::LeaveGroup)},
            {.menu_name = "delete_contact",
             .text_id = "STRID_CONTACT_DELETE_CONTACT",
             .chosen = Run(&ContactsPage::DeleteSelectedContacts)}},
           GetPlaceBelow("bb_del_contact"));
}

void ContactsPage::ShowContactMenu() {
  const bool of_company = IsOfCompany(list_->GetSelection());
  MenuItems items = {
      BuildJoinGroupMenuItem(of_company, ToWeakCallback([this](const std::string& uid) { AddToGroup(uid); }))};
  // Contacts of a company can be copied to a group but not deleted, which DeleteSelectedContacts
  // refuses as well, so their menu ends here.
  if (of_company) return ShowMenu(items, platform::GetCursorPosition());
  if (GetShownGroup().kind == ContactGroupInfo::kGroup) {
    items.push_back(
        {.menu_name = "leave_group", .text_id = "STRID_GROUP_MOVE_OUT", .chosen = Run(&ContactsPage::LeaveGroup)});
  }
  items.push_back({.menu_name = "delete_contact",
                   .text_id = "STRID_CONTACT_DELETE",
                   .chosen = Run(&ContactsPage::DeleteSelectedContacts)});
  ShowMenu(items, platform::GetCursorPosition());
}

// Acts on the group that is passed, which need not be the one on view. The kinds with a menu of
// their own, or with none, are dealt with first; what remains gets the commands for a single
// group.
void ContactsPage::ShowGroupMenu(const ContactGroupInfo& group) {
  if (group.kind == ContactGroupInfo::kMailQuns) return ShowMenu(MakeQunMenu(1), platform::GetCursorPosition());
  if (group.kind == ContactGroupInfo::kDepartment) return;
  const MenuItemAttribute create = {
      .menu_name = "create_group", .text_id = "STRID_GROUP_CREATE", .chosen = Run(&ContactsPage::CreateGroup)};
  if (group.kind == ContactGroupInfo::kAll) {
    return ShowMenu({{.menu_name = "create_contact",
                      .text_id = "STRID_CONTACT_CREATE_CONTACT",
                      .chosen = Run(&ContactsPage::NewContact)},
                     create},
                    platform::GetCursorPosition());
  }
  // As it is by then: it may have gone.
  const auto run = [this, uid = group.uid](void (*command)(WindowId window, const qx::GroupInfoPtr& group)) {
    // uid and command are copied, since the group that was passed may no longer exist when an item
    // is chosen. command is a plain function pointer, so a lambda given to run must not capture
    // anything.
    return ToWeakCallback([this, uid, command] {
      if (const auto found = cache::GetContactsCache()->FindGroup(uid)) command(GetWindow()->GetHandle(), found);
    });
  };
  ShowMenu({{.menu_name = "manage_group",
             .text_id = "STRID_GROUP_MEMBER",
             .chosen = run([](WindowId, const qx::GroupInfoPtr& group) { ShowGroupMembersWindow(group); })},
            {.menu_name = "rename_group", .text_id = "STRID_GROUP_RENAME", .chosen = run(RenameGroup)},
            {.menu_name = "delete_group", .text_id = "STRID_GROUP_DELETE", .chosen = run(DeleteGroup)},
            {.separator = true},
            create},
           platform::GetCursorPosition());
}

// Groups.

void ContactsPage::CreateGroup() {
  ShowCreateGroupWindow(GetWindow()->GetHandle(), {}, true);
}

void ContactsPage::AddToGroup(const std::string& uid) {
  const qx::GroupInfoPtr group = cache::GetContactsCache()->FindGroup(uid);
  std::set<int64_t> contacts;
  for (const qx::ContactInfoPtr& contact : list_->GetSelection()) contacts.insert(contact->contact.CID);
  const bool of_company = IsOfCompany(list_->GetSelection());  // then without a group it is only among the user's own
  // The user's own contacts need a group that still exists. For those of a company a missing group
  // is allowed, so it must not end the command.
  if ((!group && !of_company) || contacts.empty() || GetShownGroup().uid == uid) return;
  CountIfSeveral("stat_contact_multi_add_to_group_count", contacts.size());
  // Contacts of a company are copied, with 0 for no group. Past this line group cannot be null, as
  // the check above has ended that case for the user's own contacts.
  if (of_company) return qx::GroupFactory::CopyContacts(std::move(contacts), group ? group->cid : 0);
  qx::GroupFactory::AddContacts(group->cid, std::move(contacts));
}

// Name, cid and members are fixed before the question is shown, so the answer applies to exactly
// what was asked.
void ContactsPage::LeaveGroup() {
  const qx::GroupInfoPtr group = cache::GetContactsCache()->FindGroup(GetShownGroup().uid);
  const std::set<std::string> members = GetUids(list_->GetSelection());
  if (!group || members.empty()) return;
  // Counted when the question is put, whatever the answer will be.
  CountIfSeveral("stat_contact_multi_leave_group_count", members.size());
  Ask(GetWindow()->GetHandle(), "STRID_TIPS", FormatString(GetStringById("STRID_GROUP_MOVE_OUT_TEXT"), group->name),
      "STRID_OK", [cid = group->cid, members] { qx::GroupFactory::DelMembers(cid, members); });
}

// Contacts.

void ContactsPage::DeleteSelectedContacts() {
  // One copy of the selection serves for the ids, the check and the name in the question, so that
  // these cannot differ.
  const qx::ContactInfos selection = list_->GetSelection();
  std::vector<int64_t> cids;
  for (const qx::ContactInfoPtr& contact : selection) cids.push_back(contact->contact.CID);
  if (cids.empty() || IsOfCompany(selection)) return;
  // One contact is named, several are given as a number: with three selected the text receives 3.
  const std::string question =
      cids.size() == 1
          ? FormatString(GetStringById("STRID_CONTACT_MSGBOX_QUERY_DELETE"), selection.front()->contact.Name)
          : FormatString(GetStringById("STRID_CONTACT_MSGBOX_QUERY_DELETE_SEVERAL"), static_cast<int>(cids.size()));
  CountIfSeveral("stat_contact_multi_delete_count", cids.size());
  Ask(GetWindow()->GetHandle(), "STRID_TIPS", question, "STRID_CONTACT_MSGBOX_CONFIRM_DELETE",
      [cids] { qx::SyncContact::Delele(cids, {}); });
}

// Needs exactly one contact. All of its addresses are handed over, so mail with any of them can be
// found.
void ContactsPage::ShowHistory() {
  const qx::ContactInfos selection = list_->GetSelection();
  if (selection.size() != 1) return;
  qx::Statistics::IncreaseCount("op_correspondences_from_contact_wnd");
  const qx::ContactInfo& contact = *selection.front();
  ShowCorrespondencesWindow(contact.contact.Name, {contact.emails.begin(), contact.emails.end()});
}

}  // namespace ui
