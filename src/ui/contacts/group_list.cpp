/*
 * Builds the rows of the contacts page's side list and shows them as a foldable, selectable list.
 * MakeContactGroups collects the rows from the caches, and MakeFoundGroups reduces them to those
 * with search hits by counting through MakeGroupFilter. ContactGroupList keeps the full set in
 * all_ and derives the shown rows, groups_, from it whenever the set or a fold state changes.
 * Clicks, menus and keys end in Select or Open, which refresh the list, or go straight to the
 * callbacks.
 */
#include "ui/contacts/group_list.h"

#include <algorithm>
#include <iterator>

#include "engine/cloud/cloud_login.h"
#include "engine/cloud/qun_service.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/lookup/contact_order.h"
#include "ui/contacts/department_rows.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/contact_list_row.h"

namespace ui {
namespace {

constexpr int kRowHeight = 32, kIndent = 16;
constexpr char kOpenArrow[] = "file='../public/arrow/sk_expand.svg' dest='1,3,11,13'";
constexpr char kClosedArrow[] = "file='../public/arrow/sk_shrink.svg' dest='1,3,11,13'";

class ContactGroupItem final : public ContactListRow {
 public:
  // A row element can be filled again for another group, so each property is set in both
  // directions and nothing is left over from the group before.
  void Fill(const ContactGroupInfo& group, bool selected, bool open, bool has_menu) {
    group_ = group;
    const bool heading = group.IsHeading(), department = group.kind == ContactGroupInfo::kDepartment;
    has_menu_ = has_menu && !department && group.kind != ContactGroupInfo::kCompanies;
    SetMouseEnabled(!heading);
    // A heading takes no mouse input, so a hover state left from an earlier filling is cleared
    // here.
    if (heading) SetState(kStateNormal);
    Selected(selected);
    Find<Label>("label_name")->SetText(group.name);
    Find("label_name")->SetVisible(heading);
    Find("content_box")->SetVisible(!heading);

    auto* const name = Find<Label>("display_name");
    name->SetText(group.name);
    name->SetFont(selected ? 3 : 2);
    name->SetStateTextColor(kStateNormal, selected ? "sk_theme_text" : "textdefaultcolor");
    const char* const icon = group.kind == ContactGroupInfo::kAll        ? "person-lines-fill"
                             : group.kind == ContactGroupInfo::kMailQuns ? "chat-square-text"
                                                                         : "people";
    const char* const arrow = !group.has_children ? "" : open ? kOpenArrow : kClosedArrow;
    // A department has the fold arrow in place of an icon, and an empty image when nothing is
    // below it.
    Find("icon")->SetBkImage(department ? arrow : FormatString("../public/icon/%s%s.svg", icon, selected ? "_on" : ""));
    Find("icon")->SetMargin(kIndent * group.depth, 0, department ? 4 : 8, 0);
    Find<Label>("label_count")->SetText(FormatString("(%d)", group.count));
    auto* const button = Find<Button>("menu_button");
    const bool more = group.kind == ContactGroupInfo::kGroup;
    button->SetForeStateImage(kStateNormal, more ? "file='contacts/more_0.svg' dest='4,4,20,20'"
                                                 : "file='contacts/sk_add_0.svg' dest='4,4,20,20'");
    button->SetForeStateImage(kStateHot, more ? "file='contacts/more_1.svg' dest='4,4,20,20'"
                                              : "file='contacts/sk_add_1.svg' dest='4,4,20,20'");
    button->SetToolTipTextId(heading ? "STRID_GROUP_CREATE" : "");
    UpdateButton();
  }
  const ContactGroupInfo& group() const { return group_; }

 private:
  Label* GetNameLabel() const override { return Find<Label>("display_name"); }
  void DoInit() override {
    BuildBoxFromXmlCached(this, "main_window/contacts/contact_group_item.xml");
    for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
      AttachBubbledEvent(type, [this](const EventArgs&) {
        UpdateButton();
        return true;
      });
    }
  }
  // In place of the number, while the pointer is here.
  void UpdateButton() {
    // A heading shows its button permanently, a group only under the pointer. Without has_menu_
    // the button stays hidden and the number keeps its place, unless it is zero.
    const bool heading = group_.kind == ContactGroupInfo::kHeading, shown = has_menu_ && (heading || IsUnderPointer());
    Find("menu_button")->SetVisible(shown);
    Find("label_count")->SetVisible(!shown && group_.count > 0);
  }

  ContactGroupInfo group_;
  bool has_menu_ = false;
};

}  // namespace

// What there is.

ContactGroupInfos MakeContactGroups() {
  // The order here is the order on the screen, and Unfold relies on children coming directly after
  // their parent.
  const cache::ContactsCache* const cache = cache::GetContactsCache();
  const qx::ContactCounts counts = cache->GetContactCounts();
  ContactGroupInfos groups = {{.kind = ContactGroupInfo::kAll, .name = "所有联系人", .count = counts.local_contacts}};
  if (qx::HasMailQuns()) {
    // The row is there even without a cloud login; the mail group cache is then not asked and the
    // number is 0.
    const size_t quns = qx::HasCloudLogin() ? cache::GetMailQunCache()->GetAllQuns().size() : 0;
    groups.push_back({.kind = ContactGroupInfo::kMailQuns, .name = "邮件群组", .count = static_cast<int>(quns)});
  }
  groups.push_back({.kind = ContactGroupInfo::kHeading, .name = "分组"});
  for (const qx::GroupInfoPtr& group : qx::GetSortedGroups()) {
    // A group missing from the counts has no counted contacts, so it gets 0 rather than being left
    // out.
    const auto count = counts.groups.find(group->cid);
    groups.push_back({.kind = ContactGroupInfo::kGroup,
                      .uid = group->uid,
                      .name = group->name,
                      .count = count == counts.groups.end() ? 0 : count->second});
  }
  std::ranges::move(MakeCompanyGroups(), std::back_inserter(groups));
  return groups;
}

std::function<bool(const ContactRow& row)> MakeGroupFilter(const ContactGroupInfo& group) {
  if (group.kind == ContactGroupInfo::kDepartment) {
    // Only the company row, with its empty uid, tests for its own account. A department gets 0
    // instead, so it does not claim the hits of its whole company.
    return [account = group.uid.empty() ? group.account : 0](const ContactRow& row) {
      const entity::ContactEx& contact = row.contact->contact;
      return contact.ContactType == entity::kEnterpriseContact && contact.AccountId == account;
    };
  }
  const bool is_all = group.kind == ContactGroupInfo::kAll;
  // The group is looked up once, when the filter is made, and held by it for all rows. If the
  // cache does not find it, nothing matches. "All" means personal contacts only.
  return [is_all, stored = cache::GetContactsCache()->FindGroup(group.uid)](const ContactRow& row) {
    const entity::ContactEx& contact = row.contact->contact;
    return contact.ContactType == entity::kPersonalContact &&
           (is_all || (stored && stored->members.contains(contact.Uid)));
  };
}

// Each row counts for itself, so a contact in two groups counts in both. Five hits, three personal
// with two of them in group A and two from one company, give "all" 3, A 2 and the company 2. Rows
// left at zero are dropped.
ContactGroupInfos MakeFoundGroups(const ContactRows& found, int quns) {
  if (found.empty() && quns == 0) return {};
  ContactGroupInfos groups = MakeContactGroups();
  for (ContactGroupInfo& group : groups) {
    // Without children no row counts as closed, so Unfold hides none of the results.
    group.has_children = false;
    group.count = group.kind == ContactGroupInfo::kMailQuns
                      ? quns
                      : static_cast<int>(std::ranges::count_if(found, MakeGroupFilter(group)));
  }
  std::erase_if(groups, [](const ContactGroupInfo& group) { return group.count == 0; });
  return groups;
}

// The list.

ContactGroupList::ContactGroupList() {
  SetElementHeight(kRowHeight);
  SetAttribute("vscrollbar", "true");
}

void ContactGroupList::SetGroups(ContactGroupInfos groups) {
  all_ = std::move(groups);
  Unfold();
  // Equality looks at kind, uid and account, not at name or number. Copying the match back
  // therefore brings a renamed or recounted group up to date. The search covers the shown rows
  // only: a selected department below a closed parent gives way to the first row.
  const auto same = std::ranges::find(groups_, selected_);
  selected_ = same != groups_.end() ? *same : groups_.empty() ? ContactGroupInfo() : groups_.front();
  Refresh();
}

// Flattens the tree by depth. While a row is closed, everything deeper that follows is skipped:
// depths 0 (closed), 1, 2, 0 leave the first and the last. The pointer refers into all_, which
// must not change during the loop.
void ContactGroupList::Unfold() {
  groups_.clear();
  const ContactGroupInfo* closed = nullptr;
  for (const ContactGroupInfo& group : all_) {
    if (closed && group.depth > closed->depth) continue;
    closed = group.has_children && !IsOpen(group) ? &group : nullptr;
    groups_.push_back(group);
  }
}

void ContactGroupList::Open(const ContactGroupInfo& group, bool open) {
  if (!group.has_children || IsOpen(group) == open) return;
  // The account is part of the key because every company has the same empty uid.
  const std::pair key(group.account, group.uid);
  open ? void(open_.insert(key)) : void(open_.erase(key));
  Unfold();
  Refresh();
}

// Open refreshes the list before Select reads the group, so the argument must not refer to a row's
// own copy or to groups_, which Unfold rebuilds.
void ContactGroupList::OnItemClicked(const ContactGroupInfo& group) {
  Open(group, !IsOpen(group));
  Select(group);
}

// Selecting the current row again or a heading does nothing, so the callback runs only on a real
// change. It runs last, when GetSelected already returns the new group.
void ContactGroupList::Select(const ContactGroupInfo& group) {
  if (!group.IsSelectable() || group == selected_) return;
  selected_ = group;
  Refresh();
  callbacks_.selected();
}

Control* ContactGroupList::CreateElement() {
  auto* const item = new ContactGroupItem;
  item->AttachClick([this, item](const EventArgs&) {
    OnItemClicked(ContactGroupInfo(item->group()));
    return true;
  });
  item->AttachEvent(kEventMenu, [this, item](const EventArgs&) {
    const ContactGroupInfo group = item->group();
    if (!callbacks_.show_menu || !group.IsSelectable()) return true;
    // Selected first, so that the page already shows the group to which the menu applies.
    Select(group);
    callbacks_.show_menu(group);
    return true;
  });
  item->AttachBubbledEvent(kEventClick, [this, item](const EventArgs& args) {
    // A click on the row itself is left to the handler above. One from a child creates a group on
    // a heading and elsewhere opens the menu, without selecting the row here.
    if (args.sender == item) return true;
    const ContactGroupInfo group = item->group();
    group.kind == ContactGroupInfo::kHeading ? callbacks_.create_group() : callbacks_.show_menu(group);
    return false;
  });
  return item;
}

void ContactGroupList::FillElement(Control* element, int index) {
  const ContactGroupInfo& group = groups_[index];
  static_cast<ContactGroupItem*>(element)->Fill(group, group == selected_, IsOpen(group),
                                                callbacks_.show_menu != nullptr);
}

void ContactGroupList::OnArrowKeyDown(int key) {
  const int way = key == platform::kKeyDown ? 1 : -1;
  // Steps over headings: with "all" at 0, a heading at 1 and a group at 2, Down from 0 lands on 2.
  // Running off either end leaves the selection as it was.
  int index = static_cast<int>(std::ranges::find(groups_, selected_) - groups_.begin()) + way;
  while (index >= 0 && index < GetDataCount() && !groups_[index].IsSelectable()) index += way;
  if (index < 0 || index >= GetDataCount()) return;
  EnsureVisible(index, false);
  Select(ContactGroupInfo(groups_[index]));
}

void ContactGroupList::HandleMessage(const EventArgs& args) {
  if (args.type == kEventContextMenu && callbacks_.show_menu && selected_.IsSelectable()) {
    return callbacks_.show_menu(ContactGroupInfo(selected_));
  }
  // Left closes and Right opens the selected row. Both keys end here even if it has no children,
  // so the base list does not see them.
  if (args.type == kEventKeyDown && (args.key == platform::kKeyLeft || args.key == platform::kKeyRight)) {
    return Open(ContactGroupInfo(selected_), args.key == platform::kKeyRight);
  }
  VListBox2::HandleMessage(args);
}

}  // namespace ui
