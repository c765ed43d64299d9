#include <set>

#include "engine/contacts/group_factory.h"
#include "engine/contacts/sync_contact.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "platform/window/screen.h"
#include "ui/contacts/contact_import_window.h"
#include "ui/contacts/contact_list.h"
#include "ui/contacts/contacts_page.h"
#include "ui/contacts/group_members_window.h"
#include "ui/contacts/group_window.h"
#include "ui/correspondences/correspondences_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/menu/menu_ex.h"
#include "ui/msgbox/msg_box.h"
#include "ui/utils/contact_group_menu.h"
#include "ui/utils/loading_state.h"

namespace ui {
namespace {

shared::Json MakeItems(std::initializer_list<MenuItemAttribute> items) {
  shared::Json list = shared::Json::MakeArray();
  for (const MenuItemAttribute& item : items) list.Add(BuildMenuItem(item));
  return list;
}

const MenuItemAttribute kSeparator = {.disabled = true, .separator = true};

void CountIfSeveral(const char* name, size_t contacts) {
  if (contacts > 1) qx::Statistics::IncreaseCount(name);
}

std::set<std::string> GetUids(const qx::ContactInfos& contacts) {
  std::set<std::string> uids;
  for (const qx::ContactInfoPtr& contact : contacts) uids.insert(contact->contact.Uid);
  return uids;
}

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

}  // namespace

bool ContactsPage::OnClick(const std::string& name) {
  if (name == "btn_create_contact") {
    NewContact();
  } else if (name == "bb_add_contact") {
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
  }
  return true;
}

// Menus.

const ContactGroupInfo& ContactsPage::GetShownGroup() const {
  return (IsSearching() ? found_groups_ : groups_)->GetSelected();
}

Point ContactsPage::GetPlaceBelow(const char* button) const {
  const Rect place = Find(button)->GetPos();
  return platform::ToScreen(GetWindow()->GetHandle(), {place.left, place.bottom + GetWindow()->ScaleInt(2)});
}

void ContactsPage::ShowMenu(const shared::Json& items, Point screen) {
  auto* const menu = new MenuEx;
  if (!menu->Show(shared::JsonWrite(items), screen)) return;
  menu->SetCallback(ToWeakCallback([this](const std::string& name, const std::string& id) { RunCommand(name, id); }));
  menu->AdjustPosition();
}

void ContactsPage::ShowAddMenu() {
  const shared::Json files = MakeItems({{.menu_name = "import_vcf", .text_id = "STRID_CONTACT_IMPORT_VCF_CONTACT"},
                                        {.menu_name = "import_csv", .text_id = "STRID_CONTACT_IMPORT_CSV_CONTACT"}});
  ShowMenu(
      MakeItems({{.menu_name = "create_contact", .text_id = "STRID_CONTACT_CREATE_CONTACT", .hotkey_text = "Ctrl+N"},
                 {.menu_name = "create_group", .text_id = "STRID_GROUP_CREATE"},
                 {.menu_name = "import_contact",
                  .text_id = "STRID_CONTACT_IMPORT_CONTACT",
                  .sub_menu = shared::JsonWrite(files)}}),
      GetPlaceBelow("bb_add_contact"));
}

void ContactsPage::ShowAddToMenu() {
  const std::string groups = BuildContactGroupMenu(false);
  const shared::Json none = MakeItems({{.menu_name = "none", .text_id = "STRID_GROUP_NONE", .disabled = true}});
  ShowMenu(groups.empty() ? none : shared::JsonRead(groups), GetPlaceBelow("bb_add_to"));
}

void ContactsPage::ShowRemoveMenu() {
  if (GetShownGroup().kind != ContactGroupInfo::kGroup) return DeleteSelectedContacts();
  ShowMenu(MakeItems({{.menu_name = "leave_group", .text_id = "STRID_GROUP_MOVE_OUT"},
                      {.menu_name = "delete_contact", .text_id = "STRID_CONTACT_DELETE_CONTACT"}}),
           GetPlaceBelow("bb_del_contact"));
}

void ContactsPage::ShowContactMenu() {
  shared::Json items = shared::Json::MakeArray();
  items.Add(BuildJoinGroupMenuItem(false));
  if (GetShownGroup().kind == ContactGroupInfo::kGroup) {
    items.Add(BuildMenuItem({.menu_name = "leave_group", .text_id = "STRID_GROUP_MOVE_OUT"}));
  }
  items.Add(BuildMenuItem({.menu_name = "delete_contact", .text_id = "STRID_CONTACT_DELETE"}));
  ShowMenu(items, platform::GetCursorPosition());
}

void ContactsPage::ShowGroupMenu(const ContactGroupInfo& group) {
  menu_group_ = group;
  const MenuItemAttribute create = {.menu_name = "create_group", .text_id = "STRID_GROUP_CREATE"};
  ShowMenu(group.kind == ContactGroupInfo::kAll
               ? MakeItems({{.menu_name = "create_contact", .text_id = "STRID_CONTACT_CREATE_CONTACT"}, create})
               : MakeItems({{.menu_name = "manage_group", .text_id = "STRID_GROUP_MEMBER"},
                            {.menu_name = "rename_group", .text_id = "STRID_GROUP_RENAME"},
                            {.menu_name = "delete_group", .text_id = "STRID_GROUP_DELETE"},
                            kSeparator,
                            create}),
           platform::GetCursorPosition());
}

void ContactsPage::RunCommand(const std::string& name, const std::string& id) {
  const WindowId window = GetWindow()->GetHandle();
  const qx::GroupInfoPtr group = cache::GetContactsCache()->FindGroup(menu_group_.uid);
  if (id == "group") {
    AddToGroup(name);
  } else if (name == "create_contact") {
    NewContact();
  } else if (name == "create_group") {
    CreateGroup();
  } else if (name == "import_vcf" || name == "import_csv") {
    ShowContactImportWindow(window, name == "import_csv" ? ContactFileKind::kCsv : ContactFileKind::kVCard);
  } else if (name == "leave_group") {
    LeaveGroup();
  } else if (name == "delete_contact") {
    DeleteSelectedContacts();
  } else if (name == "manage_group") {
    ShowGroupMembersWindow(group);
  } else if (name == "rename_group" && group) {
    ShowRenameGroupWindow(window, group->cid, group->name);
  } else if (name == "delete_group" && group) {
    Ask(window, "STRID_GROUP_DELETE", FormatString(GetStringById("STRID_GROUP_DELETE_TEXT"), group->name),
        "STRID_DELETE", [cid = group->cid] { GroupFactory::RemoveGroup(cid); });
  }
}

// Groups.

void ContactsPage::CreateGroup() {
  ShowCreateGroupWindow(GetWindow()->GetHandle(), {}, true);
}

void ContactsPage::AddToGroup(const std::string& uid) {
  const qx::GroupInfoPtr group = cache::GetContactsCache()->FindGroup(uid);
  const std::set<std::string> members = GetUids(list_->GetSelection());
  if (!group || members.empty() || GetShownGroup().uid == uid) return;
  GroupFactory::AddMembers(group->cid, members);
  CountIfSeveral("stat_contact_multi_add_to_group_count", members.size());
}

void ContactsPage::LeaveGroup() {
  const qx::GroupInfoPtr group = cache::GetContactsCache()->FindGroup(GetShownGroup().uid);
  const std::set<std::string> members = GetUids(list_->GetSelection());
  if (!group || members.empty()) return;
  CountIfSeveral("stat_contact_multi_leave_group_count", members.size());
  Ask(GetWindow()->GetHandle(), "STRID_TIPS", FormatString(GetStringById("STRID_GROUP_MOVE_OUT_TEXT"), group->name),
      "STRID_OK", [cid = group->cid, members] { GroupFactory::DelMembers(cid, members); });
}

// Contacts.

void ContactsPage::DeleteSelectedContacts() {
  std::vector<int64_t> cids;
  for (const qx::ContactInfoPtr& contact : list_->GetSelection()) cids.push_back(contact->contact.CID);
  if (cids.empty()) return;
  CountIfSeveral("stat_contact_multi_delete_count", cids.size());
  Ask(GetWindow()->GetHandle(), "STRID_TIPS", GetStringById("STRID_CONTACT_MSGBOX_QUERY_DELETE"),
      "STRID_CONTACT_MSGBOX_CONFIRM_DELETE", [cids] { qx::SyncContact::Delele(cids, {}); });
}

void ContactsPage::ShowHistory() {
  const qx::ContactInfos selection = list_->GetSelection();
  if (selection.size() != 1) return;
  qx::Statistics::IncreaseCount("op_correspondences_from_contact_wnd");
  const qx::ContactInfo& contact = *selection.front();
  ShowCorrespondencesWindow(contact.contact.Name, {contact.emails.begin(), contact.emails.end()});
}

// Every callback holds `end`; the last one that goes ends the turning.
void ContactsPage::SyncContacts() {
  if (refresh_->IsRefreshing()) return;
  refresh_->StartRefreshing();
  const std::shared_ptr<void> end(nullptr, ToWeakCallback([this](void*) { refresh_->StopRefreshing(); }));
  for (const int64_t account : cache::GetAccountIds()) {
    qx::SyncContactService::SyncAccount(account, [end](const shared::ErrorPtr&) {});
  }
}

}  // namespace ui
