/*
 * Lets the user pick a group's members from two lists: all personal contacts by letter with check
 * boxes, and those chosen so far. The window owns the choice, and both lists only display it. The
 * contacts are sorted on another thread and arrive in DidSort; from then on each tick or removal
 * goes through DidSelect, which updates the sets, chosen_ and the count. Nothing reaches the group
 * before Store.
 */
#include "ui/contacts/group_members_window.h"

#include <algorithm>

#include "engine/contacts/group_factory.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "shared/thread_manager.h"
#include "ui/contacts/contact_list_rows.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/framework/virtual_list_box.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr int kRowHeight = 30;

// One element serves both kinds of row, since the list may reuse it: a cid of 0 shows the letter,
// any other the check box.
class MemberRow final : public Box {
 public:
  using Callback = std::function<void(const GroupMemberEntry& entry, bool selected)>;
  explicit MemberRow(Callback selected) : selected_(std::move(selected)) {}

  void Fill(const GroupMemberEntry& entry, bool selected) {
    // Set before the check box changes, because its handlers pass on entry_.
    entry_ = entry;
    letter_->SetText(entry.text);
    letter_->SetVisible(entry.cid == 0);
    name_->SetText(entry.text);
    name_->SetVisible(entry.cid != 0);
    name_->Selected(selected);
  }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "contact/group_member_item.xml");
    letter_ = static_cast<Label*>(FindSubControl("letter"));
    name_ = static_cast<CheckBox*>(FindSubControl("name"));
    for (const EventType type : {kEventSelect, kEventUnSelect}) {
      name_->AttachEvent(type, [this](const EventArgs&) {
        selected_(GroupMemberEntry(entry_), name_->IsSelected());
        return true;
      });
    }
  }

  const Callback selected_;
  GroupMemberEntry entry_;
  Label* letter_ = nullptr;
  CheckBox* name_ = nullptr;
};

class ChosenRow final : public Box {
 public:
  explicit ChosenRow(std::function<void(const GroupMemberEntry& entry)> remove) : remove_(std::move(remove)) {}
  void Fill(const GroupMemberEntry& entry) {
    entry_ = entry;
    static_cast<Label*>(FindSubControl("name"))->SetText(entry.text);
  }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "contact/member_select_item.xml");
    FindSubControl("btn_unselect")->AttachClick([this](const EventArgs&) {
      // A copy, because the removal refreshes the list and may refill this very row while the
      // callback still runs.
      remove_(GroupMemberEntry(entry_));
      return true;
    });
  }

  const std::function<void(const GroupMemberEntry&)> remove_;
  GroupMemberEntry entry_;
};

}  // namespace

// Holds no selection of its own but asks is_chosen_ whenever a row is filled. A Refresh is thus
// enough to bring the ticks in line after a change made elsewhere.
class GroupMembersList final : public VListBox2 {
 public:
  using IsChosen = std::function<bool(const GroupMemberEntry& entry)>;
  GroupMembersList(IsChosen is_chosen, MemberRow::Callback selected)
      : is_chosen_(std::move(is_chosen)), selected_(std::move(selected)) {
    SetElementHeight(kRowHeight);
    SetAttribute("vscrollbar", "true");
  }
  void SetEntries(std::shared_ptr<const GroupMemberEntries> entries) {
    entries_ = std::move(entries);
    Refresh();
  }
  const GroupMemberEntries& entries() const { return *entries_; }

 private:
  Control* CreateElement() override { return new MemberRow(selected_); }
  void FillElement(Control* element, int index) override {
    const GroupMemberEntry& entry = (*entries_)[index];
    static_cast<MemberRow*>(element)->Fill(entry, is_chosen_(entry));
  }
  int GetDataCount() const override { return static_cast<int>(entries_->size()); }

  const IsChosen is_chosen_;
  const MemberRow::Callback selected_;
  // Starts as an empty vector rather than null, so the list can be drawn before the sorted
  // contacts arrive.
  std::shared_ptr<const GroupMemberEntries> entries_ = std::make_shared<GroupMemberEntries>();
};

// Reads the window's vector through a pointer. That vector must outlive the list, and each change
// to it needs a Refresh.
class ChosenMembersList final : public VListBox2 {
 public:
  using RemoveCallback = std::function<void(const GroupMemberEntry& entry)>;
  ChosenMembersList(const GroupMemberEntries* chosen, RemoveCallback remove)
      : chosen_(chosen), remove_(std::move(remove)) {
    constexpr int kChosenHeight = 32;
    SetElementHeight(kChosenHeight);
    SetAttribute("vscrollbar", "true");
  }

 private:
  Control* CreateElement() override { return new ChosenRow(remove_); }
  void FillElement(Control* element, int index) override { static_cast<ChosenRow*>(element)->Fill((*chosen_)[index]); }
  int GetDataCount() const override { return static_cast<int>(chosen_->size()); }

  const GroupMemberEntries* const chosen_;
  const RemoveCallback remove_;
};

GroupMemberEntries MakeGroupMemberEntries(const qx::ContactInfos& contacts) {
  GroupMemberEntries entries;
  for (const ContactRow& row : GroupByLetter(contacts)) {
    // A letter row gets no uid and keeps cid 0, by which the rest of the code recognises it.
    row.contact ? entries.push_back({row.text, row.contact->contact.Uid, row.contact->contact.CID})
                : entries.push_back({row.text});
  }
  return entries;
}

void ShowGroupMembersWindow(const qx::GroupInfoPtr& group) {
  if (!group || DialogWindow::ActivateOpen(GroupMembersWindow::kName)) return;
  auto* const window = new GroupMembersWindow(group);
  if (window->CreateOver(GetMainWindowHWND())) window->ShowAsModal();
}

// members_ is initialised from group_, not from the moved parameter; this works because group_ is
// declared first. It is a copy, so the old membership stays available for Store.
GroupMembersWindow::GroupMembersWindow(qx::GroupInfoPtr group)
    : FormWindow(kName, "contact", "group_members_window.xml"), group_(std::move(group)), members_(group_->members) {}

void GroupMembersWindow::InitWindow() {
  FindControl<Label>("gm_title")->SetText(group_->name);
  platform::SetTitle(GetHandle(), group_->name);
  chosen_list_ = new ChosenMembersList(&chosen_, [this](const GroupMemberEntry& entry) {
    DidSelect(entry, false);
    // The tick in the other list has to go too. list_ is created only below, but the lambda reads
    // it when it is called.
    list_->Refresh();
  });
  FindControl<Box>("select_list")->Add(chosen_list_);
  list_ = new GroupMembersList([this](const GroupMemberEntry& entry) { return IsChosen(entry); },
                               [this](const GroupMemberEntry& entry, bool selected) { DidSelect(entry, selected); });
  FindControl<Box>("contact_box")->Add(list_);
  FindControl("btn_gm_ok")->SetEnabled(false);
  // The contacts are fetched here and only the sorting runs on the other thread. The weak callback
  // drops the result if the window has gone by then.
  shared::PostTaskForResult(
      shared::QX_MISC,
      [contacts = cache::GetContactsCache()->GetLocalContactViews()] {
        return std::make_shared<const GroupMemberEntries>(MakeGroupMemberEntries(contacts));
      },
      ToWeakCallback([this](const std::shared_ptr<const GroupMemberEntries>& entries) { DidSort(entries); }));
}

void GroupMembersWindow::DidSort(std::shared_ptr<const GroupMemberEntries> entries) {
  list_->SetEntries(std::move(entries));
  // Only members among the loaded contacts can be listed. If a group has five UIDs and four are
  // found, four are shown and counted, but members_ still holds five, so storing does not remove
  // the fifth.
  for (const GroupMemberEntry& entry : list_->entries()) {
    if (entry.cid != 0 && IsChosen(entry)) chosen_.push_back(entry);
  }
  ShowChosen();
}

void GroupMembersWindow::DidSelect(const GroupMemberEntry& entry, bool selected) {
  FindControl("btn_gm_ok")->SetEnabled(true);
  const bool has_uid = !entry.uid.empty();
  if (selected) {
    // Two cards with the same UID are one member: the second insertion reports false and adds no
    // second row.
    const bool is_new = has_uid ? members_.insert(entry.uid).second : without_uid_.insert(entry.cid).second;
    if (is_new) chosen_.push_back(entry);
  } else {
    has_uid ? members_.erase(entry.uid) : without_uid_.erase(entry.cid);
    // The set has to shrink first, as IsChosen reads it. This also removes the row when the entry
    // came from another card with the same UID.
    std::erase_if(chosen_, [&](const GroupMemberEntry& one) { return !IsChosen(one); });
  }
  ShowChosen();
}

// The UID identifies a member; the CID stands in only for cards without one.
bool GroupMembersWindow::IsChosen(const GroupMemberEntry& entry) const {
  return entry.uid.empty() ? without_uid_.contains(entry.cid) : members_.contains(entry.uid);
}

void GroupMembersWindow::ShowChosen() {
  chosen_list_->Refresh();
  FindControl<Label>("lab_count")->SetText(FormatString(GetStringById("STRID_GROUP_SELECT_COUNT"), chosen_.size()));
}

void GroupMembersWindow::OnClick(const std::string& name) {
  if (name == "btn_gm_ok") Store();
  if (name == "btn_gm_ok" || name == "btn_gm_cancel") Close(1);
}

// The choice makes a group anew that another device has deleted meanwhile.
void GroupMembersWindow::Store() {
  // Holds its own copy of the CIDs, because after a creation it may run when the window is already
  // closed. A cid of 0 means there is no group to add to.
  const auto add_others = [others = without_uid_](int64_t cid, const qx::GroupInfoPtr&) {
    if (cid != 0 && !others.empty()) qx::GroupFactory::AddContacts(cid, others);
  };
  if (!cache::GetContactsCache()->GetGroup(group_->cid)) {
    return qx::GroupFactory::CreateGroup(group_->name, members_, add_others);
  }
  // Takes the membership from the opening and the chosen one, both as UIDs. Cards without a UID
  // cannot be expressed there and are added by CID afterwards.
  qx::GroupFactory::SetMembers(group_->cid, group_->members, members_);
  add_others(group_->cid, group_);
}

}  // namespace ui
