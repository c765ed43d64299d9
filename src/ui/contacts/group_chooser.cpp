/*
 * Shows a small window of check boxes, one for each group, and turns the user's ticks into
 * membership changes for one contact. InitWindow records which groups hold the contact at the
 * start, and Store compares the boxes with that record when OK is clicked. Losing the focus closes
 * the window without storing.
 */
#include "ui/contacts/group_chooser.h"

#include <algorithm>

#include "engine/contacts/group_factory.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/contact_order.h"
#include "ui/contacts/group_window.h"
#include "ui/fields/drop_down_window.h"
#include "ui/framework/label.h"

namespace ui {

void ShowGroupChooser(WindowId parent, const Rect& field, const std::string& contact_uid) {
  if (DialogWindow::ActivateOpen(GroupChooser::kName)) return;
  auto* const window = new GroupChooser(contact_uid);
  if (!window->CreateOver(parent, {.kind = platform::WindowOptions::kTool})) return;
  constexpr int kGap = 2;
  platform::SetRect(window->GetHandle(),
                    PlaceDropDown(field, window->GetInitSize(), true, platform::GetMonitorAt(field).work_area,
                                  window->ScaleInt(kGap)));
  window->ShowWindow();
}

GroupChooser::GroupChooser(std::string contact_uid)
    : FormWindow(kName, "contact", "group_chooser.xml"), contact_uid_(std::move(contact_uid)) {}

void GroupChooser::InitWindow() {
  auto* const list = FindControl<Box>("group_list");
  const qx::GroupInfos groups = qx::GetSortedGroups();
  for (const qx::GroupInfoPtr& group : groups) {
    auto* const box = new CheckBox;
    list->Add(box);
    box->SetClass("checkbox");
    box->SetMargin(16, 6, 16, 6);
    box->SetText(group->name);
    box->SetToolTipText(group->name);
    box->SetDataID(group->uid);
    // Remembered by UID, because Store needs the state at opening to tell a change from a box left
    // alone.
    if (group->members.contains(contact_uid_)) {
      joined_.insert(group->uid);
      box->Selected(true);
    }
    // Attached after the initial selection, so that filling the list cannot swap the buttons. The
    // first change by the user replaces "create" with "ok", and ticking back does not reverse
    // that.
    for (const EventType type : {kEventSelect, kEventUnSelect}) {
      box->AttachEvent(type, [this](const EventArgs&) {
        FindControl("btn_create")->SetVisible(false);
        FindControl("btn_ok")->SetVisible(true);
        return true;
      });
    }
  }
  FindControl("group_area")->SetVisible(!groups.empty());
  FindControl("splitline")->SetVisible(!groups.empty());
}

void GroupChooser::OnClick(const std::string& name) {
  if (name == "btn_create") {
    // Placed over the owner of this window, since this one closes right afterwards.
    ShowCreateGroupWindow(platform::GetOwner(GetHandle()), {contact_uid_}, false);
  } else if (name == "btn_ok") {
    Store();
  } else {
    return;
  }
  Close(1);
}

// Sends only the differences. A contact in A and B whose boxes now say B and C yields joins = {C}
// and leaves = {A}; B is not mentioned. The boxes carry UIDs while the change wants CIDs, so each
// group is looked up again, and one that has left the cache meanwhile is skipped.
void GroupChooser::Store() {
  const cache::ContactsCache* const cache = cache::GetContactsCache();
  const auto* const list = FindControl<Box>("group_list");
  std::set<int64_t> joins, leaves;
  for (int i = 0; i < list->GetCount(); ++i) {
    const auto* const box = static_cast<CheckBox*>(list->GetItemAt(i));
    const bool was_in = joined_.contains(box->GetDataID());
    const qx::GroupInfoPtr group = cache->FindGroup(box->GetDataID());
    if (group && box->IsSelected() != was_in) (was_in ? leaves : joins).insert(group->cid);
  }
  qx::GroupFactory::MemberChange(contact_uid_, std::move(joins), std::move(leaves));
}

void GroupChooser::OnFocus(bool focused) {
  // The base handler may destroy this window, so the flag is checked before any member is touched.
  const WeakFlag alive = GetWeakFlag();
  DialogWindow::OnFocus(focused);
  if (!alive.expired() && !focused) Close(1);
}

}  // namespace ui
