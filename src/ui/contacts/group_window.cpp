/*
 * Lets the user type a group name in a modal window, then renames an existing group or creates
 * one. The button and Return both lead to Confirm, which checks the name and asks the contacts
 * cache whether cid_ still exists; that decides between the two. A rename is finished at once,
 * while a creation waits with the field locked until DidCreate gets the reply.
 */
#include "ui/contacts/group_window.h"

#include "engine/contacts/address_books.h"
#include "engine/contacts/group_factory.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "shared/utf8.h"
#include "ui/contacts/group_members_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr char kCreateId[] = "GroupWindow", kRenameId[] = "GroupWindowForRename";
constexpr int kLongestName = 20;

}  // namespace

void ShowCreateGroupWindow(WindowId parent, std::set<std::string> members, bool members_next,
                           GroupWindowCallback done) {
  auto* const window = new GroupWindow(kCreateId, 0, "", std::move(members), members_next, std::move(done));
  if (window->CreateOver(parent)) window->ShowAsModal();
}

void ShowRenameGroupWindow(WindowId parent, int64_t cid, const std::string& name, GroupWindowCallback done) {
  // While a rename window is open, a further request ends here: its cid and its callback are
  // dropped, and the open window keeps its own.
  if (DialogWindow::ActivateOpen(kRenameId)) return;
  const qx::GroupInfoPtr group = cache::GetContactsCache()->GetGroup(cid);
  auto* const window =
      new GroupWindow(kRenameId, cid, name, group ? group->members : std::set<std::string>(), false, std::move(done));
  if (window->CreateOver(parent)) window->ShowAsModal();
}

GroupWindow::GroupWindow(std::string id, int64_t cid, std::string name, std::set<std::string> members,
                         bool members_next, GroupWindowCallback done)
    : DialogWindow(std::move(id), "contact", "group_window.xml"),
      cid_(cid),
      old_name_(std::move(name)),
      members_(std::move(members)),
      members_next_(members_next),
      done_(std::move(done)) {}

void GroupWindow::InitWindow() {
  const std::string title = GetStringById(cid_ > 0 ? "STRID_GROUP_RENAME" : "STRID_GROUP_CREATE");
  FindControl<Label>("gw_title")->SetText(title);
  platform::SetTitle(GetHandle(), title);
  name_ = FindControl<RichEdit>("re_group");
  name_->SetText(old_name_);
  name_->AttachTextChange([this](const EventArgs&) {
    ShowError(nullptr);
    FindControl("btn_gw_ok")->SetEnabled(!Trim(name_->GetText()).empty());
    return true;
  });
  name_->AttachReturn([this](const EventArgs&) {
    Confirm();
    return true;
  });
  // In a rename the old name alone does not enable the button; the text has to change first.
  // Return bypasses the button, so Confirm tests for a blank name itself.
  FindControl("btn_gw_ok")->SetEnabled(false);
  name_->SetFocus();
  name_->SetSelAll();
}

void GroupWindow::OnClick(const std::string& name) {
  if (name == "btn_gw_ok") Confirm();
  if (name == "btn_gw_cancel") Close(1);
}

const char* GroupWindow::CheckName(const std::string& name) const {
  // The limit is in UTF-16 units while size() counts UTF-8 bytes, so the prefix is compared: 20
  // Chinese characters take 60 bytes and pass, a 21st is cut off and the name is refused.
  if (shared::Utf16Prefix(name, kLongestName).size() < name.size()) return "STRID_GROUP_LENGTH_LIMIT";
  return cache::GetContactsCache()->HasGroupName(name) ? "STRID_GROUP_EXIST" : nullptr;
}

void GroupWindow::Confirm() {
  const std::string name(Trim(name_->GetText()));
  if (name.empty() || !name_->IsEnabled()) return;
  if (const char* const fault = CheckName(name)) {
    ShowError(fault);
    return name_->SetFocus();
  }
  if (cache::GetContactsCache()->GetGroup(cid_)) {  // else it is new, or another device has just deleted it
    qx::GroupFactory::ModifyGroup(cid_, name);
    if (done_) done_(cid_, name);
    return Close(1);
  }
  name_->SetEnabled(false);  // a second Return would make a second group
  // When a group was deleted during its rename, members_ holds those it had as the window opened,
  // and done_ later gets the cid of the new group, not cid_.
  qx::GroupFactory::CreateGroup(name, members_,
                                ToWeakCallback([this](int64_t, const qx::GroupInfoPtr& group) { DidCreate(group); }),
                                qx::GetBookForImport(GetShownAccount()));
}

void GroupWindow::DidCreate(const qx::GroupInfoPtr& group) {
  name_->SetEnabled(true);
  // Without a group the window stays open with the typed name, so the user can try again, and
  // done_ is not called.
  if (!group) return name_->SetFocus();
  if (members_next_) {
    ShowGroupMembersWindow(group);
  } else if (done_) {
    done_(group->cid, group->name);
  }
  Close(1);
}

void GroupWindow::ShowError(const char* text_id) {
  auto* const label = FindControl<Label>("error_info");
  label->SetTextId(text_id ? text_id : "");
  label->SetVisible(text_id != nullptr);
}

}  // namespace ui
