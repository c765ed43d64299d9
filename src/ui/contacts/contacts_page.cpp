/*
 * Runs the contacts tab: groups, then contacts or search results, then a card or a summary on the
 * right. DoInit builds and connects the controls, and the first OnEnter loads the data; until that
 * is done, reported changes cause no reload. Later changes gather in ReloadSoon and pass through
 * Reload to ShowGroup or Search, and contacts from either reach the list through ShowRows. The
 * selection there drives the right column through DidSelect. Sorting and searching finish later,
 * when the user may have moved on, so sorting_, search_text_, wanted_ and creating_ tell what
 * still counts.
 */
#include "ui/contacts/contacts_page.h"
#include "ui/utils/mail_window_util.h"

#include <algorithm>
#include <functional>
#include <tuple>
#include <utility>

#include "engine/contacts/contact_search.h"
#include "engine/contacts/group_factory.h"
#include "engine/contacts/sync_contact_flow.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "ui/base/window_size_config.h"
#include "ui/contacts/contact_edit_view.h"
#include "ui/contacts/contact_list.h"
#include "ui/contacts/contacts_repair.h"
#include "ui/contacts/department_rows.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/splitter.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/mail_qun/mail_qun_list.h"
#include "ui/utils/loading_state.h"

namespace ui {
namespace {

// Unscaled widths; they go through ScaleInt before they are compared with pixels.
constexpr int kLeastGroups = 180, kLeastList = 160, kLeastRight = 400, kSplitter = 4;

}  // namespace

void ContactsPage::DoInit() {
  BuildBoxFromXml(this, "main_window/contact_page.xml", [](const std::string& element) -> Control* {
    if (element == "LoadingState") return new LoadingState;
    return element == "ContactGroupList" ? new ContactGroupList : nullptr;
  });
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  refresh_ = Find<LoadingState>("contact_refresh");
  refresh_->SetStyle(LoadingState::kOnRail);
  refresh_->SetIconSet(true);
  refresh_->SetTooltip("同步联系人");
  search_ = Find<RichEdit>("re_search_contact");
  search_->AttachTextChange([this](const EventArgs&) {
    OnSearchText();
    return true;
  });
  // Who has typed a name goes on among the results.
  search_->AttachEvent(kEventKeyDown, [this](const EventArgs& args) {
    if (args.key == platform::kKeyDown && !list_->IsEmpty()) list_->SetFocus();
    return true;
  });
  InitLists();
  InitQuns();
  InitColumns();
  edit_ = new ContactEditView;
  Find<Box>("box_edit_view")->Add(edit_);
  edit_->SetCreatedCallback([this](int64_t cid) { DidCreate(cid); });
  ShowRight(nullptr);
  UpdateButtons();
  // Not earlier, since the handlers reach for edit_, list_ and groups_, which are set above.
  ObserveContacts();

  ShowSyncProblem();

  constexpr int64_t kRepairMs = 30'000;
  // A repair waits for a visit to the tab or for the timer. OnEnter, this callback and the timer
  // all call Repair, which does nothing unless one is pending.
  ContactsRepair::GetInstance()->Prepare(ToWeakCallback([this] {
    if (entered_) Repair();
  }));
  repair_timer_.Start(kRepairMs, [this] { Repair(); });
}

void ContactsPage::InitLists() {
  groups_ = Find<ContactGroupList>("contact_group_list");
  groups_->SetCallbacks({.selected = [this] { ShowGroup(true); },
                         .show_menu = [this](const ContactGroupInfo& group) { ShowGroupMenu(group); },
                         .create_group = [this] { CreateGroup(); }});
  found_groups_ = Find<ContactGroupList>("contact_search_list");
  found_groups_->SetCallbacks({.selected = [this] { ShowFound(true); }});
  list_ = new ContactMetaList({.selected = [this] { DidSelect(); }, .show_menu = [this] { ShowContactMenu(); }});
  auto* const place = Find<Box>("contact_list_box");
  place->SetClip(true);
  place->Add(list_);
  letter_ = new Box;
  place->Add(letter_);
  BuildBoxFromXml(letter_, "main_window/contacts/letter_box.xml");
  letter_->SetVisible(false);
  list_->AttachEvent(kEventScrollChange, [this](const EventArgs&) {
    UpdateFloatingLetter();
    return true;
  });
}

void ContactsPage::ObserveContacts() {
  contacts_.OnContactsChanged = [this] {
    ShowSyncProblem();
    ReloadSoon();
  };
  contacts_.OnContactsAdded = [this](const qx::ContactInfos&) { ReloadSoon(); };
  contacts_.OnContactsRemoved = [this](const qx::ContactInfos& removed) {
    // Must come before the reload: UpdateRows would select a neighbour of the removed contact, and
    // DidSelect would load that one over the text being written.
    KeepEdited(removed);
    ReloadSoon();
  };
  contacts_.OnContactChanged = [this](const qx::ContactInfoPtr&) { ReloadSoon(); };
  contacts_.OnGroupsAdded = contacts_.OnGroupsRemoved = [this](const qx::GroupInfos&) { ReloadSoon(); };
  contacts_.OnGroupChanged = [this](const qx::GroupInfoPtr&) { ReloadSoon(); };
}

// The tab.

void ContactsPage::OnEnter() {
  // Just on the first visit. The callback comes later and sets loaded_, without which ReloadSoon
  // does nothing; show_anew_ sends the first rows to SetRows, which chooses a contact.
  if (!std::exchange(entered_, true)) {
    show_anew_ = true;
    qx::GroupFactory::CreateGroupAndContact(ToWeakCallback([this] {
      loaded_ = true;
      Reload();
      TakeFocus();
    }));
  }
  Repair();
  for (const int64_t account : cache::GetAccountIds()) qx::SyncContactService::FindServerAndSync(account);
  TakeFocus();
}

void ContactsPage::TakeFocus() {
  // The load may finish after the user has left the tab or begun to type, and neither is to be
  // disturbed.
  if (!IsVisible() || dynamic_cast<RichEdit*>(GetWindow()->GetFocusControl())) return;
  // The list also while it is empty: the hidden page may have been read last, and would keep the keys.
  !quns_->IsEmpty() && IsShowingQuns() ? quns_->SetFocus() : list_->SetFocus();
}

void ContactsPage::EndEditing() {
  if (edit_) edit_->Save();
}

bool ContactsPage::LeaveField() {
  const bool editing = edit_->HasFocusInside(), typing = search_->IsFocused();
  if (!editing && !typing && !IsSearching()) return false;
  // Leaving the card keeps the search: with results in view, the first call moves the focus from
  // the card to the list, and a second one empties the search.
  if (!editing) search_->SetText("");
  GetWindow()->SetFocus(list_);
  return true;
}

// The address book.

void ContactsPage::Repair() {
  if (!ContactsRepair::GetInstance()->IsPending()) return;
  repair_timer_.Stop();
  Find("box_upgrade")->SetVisible(true);
  ContactsRepair::GetInstance()->DoRepair(ToWeakCallback([this] {
    Find("box_upgrade")->SetVisible(false);
    qx::GroupFactory::CreateGroupAndContact();
  }));
}

void ContactsPage::ReloadSoon() {
  constexpr int64_t kGatherMs = 50;
  // The first change starts the wait and later ones join it without prolonging it, so a steady
  // stream of changes still gets its reloads. Before the first load and during a repair, changes
  // are dropped.
  if (!loaded_ || reload_timer_.IsRunning() || ContactsRepair::GetInstance()->IsRunning()) return;
  reload_timer_.Start(kGatherMs, [this] { Reload(); });
}

void ContactsPage::Reload() {
  // A copy, because SetGroups replaces the groups. If the selected one has vanished, the selection
  // differs afterwards, and the rows are shown as those of another group.
  const ContactGroupInfo old = groups_->GetSelected();
  groups_->SetGroups(MakeContactGroups());
  if (IsSearching()) return Search();
  ShowGroup(!(groups_->GetSelected() == old));
}

void ContactsPage::ShowGroup(bool anew) {
  if (ShowQuns()) return;
  // Remembered until rows are really shown. If a group is chosen while another is being sorted,
  // show_anew_ becomes true and sorting_ kSortAgain; DidSort drops the old rows and calls back
  // with false, yet the new rows still go to SetRows.
  show_anew_ |= anew;
  if (sorting_ != kIdle) {
    sorting_ = kSortAgain;
    return;
  }
  sorting_ = kSorting;
  const ContactGroupInfo& group = groups_->GetSelected();
  const cache::ContactsCache* const cache = cache::GetContactsCache();
  const bool department = group.kind == ContactGroupInfo::kDepartment;
  qx::ContactInfos contacts = department                               ? GetDepartmentContacts(group)
                              : group.kind == ContactGroupInfo::kGroup ? cache->GetGroupContactViews(group.uid)
                                                                       : cache->GetLocalContactViews();
  // A department keeps just enterprise contacts and other groups just personal ones, whichever the
  // sources above return.
  std::erase_if(contacts, [department](const qx::ContactInfoPtr& one) {
    return one->contact.ContactType != (department ? entity::kEnterpriseContact : entity::kPersonalContact);
  });
  // The task owns its vector, so the grouping can run on another thread while the page goes on.
  shared::PostTaskForResult(
      shared::QX_MISC, [contacts = std::move(contacts)] { return GroupByLetter(contacts); },
      ToWeakCallback([this](ContactRows rows) { DidSort(std::move(rows)); }));
}

void ContactsPage::DidSort(ContactRows rows) {
  if (std::exchange(sorting_, kIdle) == kSortAgain) return ShowGroup(false);
  if (IsSearching() || IsShowingQuns()) return;
  ShowRows(std::move(rows), std::exchange(show_anew_, false));
}

void ContactsPage::ShowRows(ContactRows rows, bool anew) {
  // Taken out first, because filling the list can call DidSelect, which sets wanted_ to 0. After
  // an update, a contact that is not listed yet is put back and tried with the next rows; with new
  // rows it is tried once.
  const int64_t wanted = std::exchange(wanted_, 0);
  anew ? list_->SetRows(std::move(rows), IsSearching(), wanted) : list_->UpdateRows(std::move(rows));
  if (!anew && wanted != 0 && !list_->SelectContact(wanted)) wanted_ = wanted;
  UpdateButtons();
  UpdateFloatingLetter();
}

void ContactsPage::UpdateFloatingLetter() {
  list_->UpdateFloatingLetter(letter_);
}

// Searching. One search runs at a time; of the texts that come meanwhile only the newest is looked for.

void ContactsPage::OnSearchText() {
  const std::string typed = search_->GetText(), text(shared::TrimAscii(typed));
  // The button goes by the raw text and the search by the trimmed one: a single blank can be
  // cleared but starts no search.
  Find("btn_clear_contact")->SetVisible(!typed.empty());
  if (text == search_text_) return;
  search_text_ = text;
  Find("box_of_contact")->SetVisible(!IsSearching());
  Find("box_of_search")->SetVisible(IsSearching());
  if (IsSearching()) return Search();
  found_.clear();
  // Otherwise the same text typed again would pass for a repeated search in DidSearch, and its
  // rows would not count as new.
  found_text_.clear();
  if (const qx::ContactInfos selection = list_->GetSelection(); selection.size() == 1) {
    wanted_ = selection.front()->contact.CID;  // it stays in view
  }
  ShowGroup(true);
}

void ContactsPage::Search() {
  // The running search is not stopped: with "a" under way and "an", then "ann" typed, its callback
  // finds that the text differs and starts one for "ann".
  if (std::exchange(searching_, true)) return;
  qx::AddressBookSearch::Search(
      search_text_, ToWeakCallback([this, text = search_text_](const std::vector<qx::MatchContactResult>& contacts) {
        searching_ = false;
        if (!IsSearching()) return;
        text == search_text_ ? SearchQuns(contacts) : Search();
      }));
}

void ContactsPage::SearchQuns(const std::vector<qx::MatchContactResult>& contacts) {
  // The callback of the first step has just cleared searching_; it is set again because both steps
  // make one search. The contacts are copied into the closure and wait for the quns, or are
  // dropped if the text has changed meanwhile.
  searching_ = true;
  qx::MailQunSearch::Search(search_text_, ToWeakCallback([=, this, text = search_text_](const auto& quns) {
                              searching_ = false;
                              if (!IsSearching()) return;
                              if (text != search_text_) return Search();
                              found_quns_.clear();
                              for (const entity::QunProfile& qun : quns) found_quns_.push_back(qun.Address);
                              DidSearch(contacts);
                            }));
}

void ContactsPage::DidSearch(const std::vector<qx::MatchContactResult>& contacts) {
  found_.clear();
  for (const qx::MatchContactResult& one : contacts) {
    qx::ContactInfoPtr contact = cache::GetContactsCache()->FindContactById(one.LocalId);
    // A contact that has left the cache since the match is passed over.
    if (contact) found_.push_back({one.Name, one.Email, std::move(contact)});
  }
  // True for the first result of a text, false when Reload repeats the search, so that the
  // selection survives a change in the address book.
  const bool anew = std::exchange(found_text_, search_text_) != search_text_;
  found_groups_->SetGroups(MakeFoundGroups(found_, static_cast<int>(found_quns_.size())));
  ShowFound(anew);
}

void ContactsPage::ShowFound(bool anew) {
  if (ShowQuns()) return;
  // A copy, since the filter removes rows and found_ must stay whole for the other groups of
  // results.
  ContactRows rows = found_;
  std::erase_if(rows, std::not_fn(MakeGroupFilter(found_groups_->GetSelected())));
  ShowRows(std::move(rows), anew);
}

// The right column.

void ContactsPage::DidSelect() {
  const qx::ContactInfos selection = list_->GetSelection();
  // The one about whom somebody writes has gone: the next keys are not for another one.
  const bool stays = selection.size() == 1 && selection.front()->contact.CID == edit_->GetContact().CID;
  if (!stays && edit_->HasFocusInside()) GetWindow()->SetFocus(list_);
  // The new selection counts from here on: a contact still awaited or being created must not
  // replace it later.
  wanted_ = 0;
  creating_ = false;
  UpdateButtons();
  if (selection.size() == 1) {
    const qx::ContactInfo& one = *selection.front();
    edit_->Load({.CID = one.contact.CID,
                 .AccountId = one.contact.AccountId,
                 .ContactType = one.contact.ContactType,
                 .NameIndex = one.contact.NameIndex,
                 .Name = one.contact.Name,
                 .email = one.emails.empty() ? "" : one.emails.front()});
    return ShowRight("box_edit_view");
  }
  // None or several are selected, so the card goes and its text is saved first. Several show their
  // number; none shows the hint if the list is empty, and otherwise nothing.
  EndEditing();
  Find<Label>("select_count")->SetText(std::to_string(selection.size()));
  Find<Label>("label_empty_tip")->SetTextId(IsSearching() ? "STRID_CONTACT_SEARCH_EMPTY" : "STRID_CONTACT_EMPTY");
  ShowRight(!selection.empty() ? "box_view_contacts" : list_->IsEmpty() ? "box_placeholder" : nullptr);
}

void ContactsPage::ShowRight(const char* name) {
  for (const char* box : {"box_edit_view", "box_view_contacts", "box_placeholder", "box_open_qun", "box_qun_view"}) {
    Find(box)->SetVisible(name && std::string_view(name) == box);
  }
}

void ContactsPage::UpdateButtons() {
  const qx::ContactInfos selection = list_->GetSelection();
  Find("bb_add_to")->SetVisible(!selection.empty());
  Find("bb_del_contact")->SetVisible(!selection.empty() && !IsOfCompany(selection));
  Find("bb_history_mail")->SetVisible(selection.size() == 1 && !selection.front()->emails.empty());
}

void ContactsPage::NewContact() {
  EndEditing();
  const int64_t account = GetShownAccount();
  if (account == 0) return;
  // Before the search is emptied: OnSearchText would otherwise put the selected contact into
  // wanted_, and it could come back in place of the new card.
  list_->ClearSelection();
  creating_ = true;
  search_->SetText("");
  groups_->Select({.kind = ContactGroupInfo::kAll});
  UpdateButtons();
  ShowRight("box_edit_view");
  edit_->LoadNew({.CID = -1, .AccountId = account, .ContactType = entity::kPersonalContact});
}

// What is being written about somebody whom another device has deleted makes him a new contact, which stays in view.
void ContactsPage::KeepEdited(const qx::ContactInfos& removed) {
  const bool is_edited = edit_->IsModified() && std::ranges::any_of(removed, [this](const qx::ContactInfoPtr& one) {
                           return one->contact.CID == edit_->GetContact().CID;
                         });
  if (!is_edited) return;
  list_->ClearSelection();
  // Set before Save, since DidCreate selects the new contact only while this is true.
  creating_ = true;
  edit_->Save();
}

// It is listed a moment later. The user may have gone on to another one.
void ContactsPage::DidCreate(int64_t cid) {
  if (std::exchange(creating_, false) && !list_->SelectContact(cid)) wanted_ = cid;
}

// Columns.

void ContactsPage::InitColumns() {
  left_ = Find<Box>("contact_left");
  middle_ = Find<Box>("contact_middle");
  right_ = Find<Box>("contact_right");
  const config::WindowSizeConfigValue sizes = GetWindowSizeConfig();
  // A width that is not above 0 leaves the one from the layout in place.
  if (sizes.ContactGroupWidth > 0) left_->SetFixedWidth(std::max(sizes.ContactGroupWidth, kLeastGroups));
  if (sizes.ContactMetaWidth > 0) middle_->SetFixedWidth(std::max(sizes.ContactMetaWidth, kLeastList));
  wished_ = {left_->GetFixedWidth(true), middle_->GetFixedWidth(true)};
  AttachResize([this](const EventArgs& args) {
    if (args.sender == this) Relayout();
    return true;
  });
  right_->AttachResize([this](const EventArgs& args) {
    if (args.sender == right_) FitCommands();
    return true;
  });
  for (const auto& [name, column] : {std::pair("split_left_middle", left_), {"split_middle_right", middle_}}) {
    auto* const splitter = Find<Splitter>(name);
    splitter->SetMoveCallback([this, column](int way) { MoveColumn(column, way); });
    splitter->SetDragCallback([this](bool dragged) {
      if (!dragged) StoreColumns();
    });
  }
}

// Without room for words beside the window's buttons the commands are icons with tips, and the card has no edge.
void ContactsPage::FitCommands() {
  constexpr int kIcon = 30;
  const bool narrow = right_->GetWidth() < GetWindow()->ScaleInt(kLeastRight);
  const int edge = narrow ? 0 : 32;
  FindSubControl("contact_commands")->SetMargin(edge, 0, 120, 0);
  FindSubControl("box_edit_view")->SetMargin(edge, 26, 0, 0);
  for (const char* name : {"bb_add_to", "bb_history_mail", "bb_del_contact"}) {
    auto* const button = Find<Button>(name);
    const std::string text = button->GetText(), tip = button->GetToolTipText();
    // Text and tip change places, so a button already in the wanted state is passed over. Called
    // twice while narrow, the second pass would otherwise overwrite the tip with the empty text,
    // and the words would be lost.
    if (text.empty() == narrow) continue;
    button->SetText(narrow ? "" : tip);
    button->SetToolTipText(narrow ? text : "");
    button->SetFixedWidth(narrow ? kIcon : kAuto);
  }
}

// The card gives way first; then, for the groups, the list.
void ContactsPage::MoveColumn(Box* column, int way) {
  const int least_list = GetWindow()->ScaleInt(kLeastList);
  const int least = column == left_ ? GetWindow()->ScaleInt(kLeastGroups) : least_list;
  const int room = std::max(right_->GetWidth() - GetWindow()->ScaleInt(kLeastRight), 0);
  const int more = column == left_ ? std::max(middle_->GetWidth() - least_list, 0) : 0;
  // At scale 1, with groups 200, list 250 and card 430 wide, room is 30 and more is 90. Widening
  // the groups by 100 lies within -20 and 120: the list gives 70 and becomes 180, the groups
  // become 300, and the card keeps 400.
  way = std::clamp(way, std::min(least - column->GetWidth(), 0), room + more);
  if (way > room) middle_->SetFixedWidthInPixels(middle_->GetWidth() - (way - room));
  column->SetFixedWidthInPixels(column->GetWidth() + way);
  // Kept unscaled, as Relayout scales them again for the window.
  wished_ = {left_->GetFixedWidth(true), middle_->GetFixedWidth(true)};
}

void ContactsPage::StoreColumns() {
  ChangeWindowSizeConfig([this](config::WindowSizeConfigValue* sizes) {
    std::tie(sizes->ContactGroupWidth, sizes->ContactMetaWidth) = wished_;
  });
}

// What the card lacks comes from the wider one of the others, then from both, for as long as the window is so small.
void ContactsPage::Relayout() {
  // Without a size the room would be negative, and both columns would drop to their least widths.
  if (GetPos().empty()) return;
  const int room = GetPos().width() - GetWindow()->ScaleInt(kLeastRight + 2 * kSplitter);
  const int least[] = {GetWindow()->ScaleInt(kLeastGroups), GetWindow()->ScaleInt(kLeastList)};
  int widths[] = {GetWindow()->ScaleInt(wished_.first), GetWindow()->ScaleInt(wished_.second)};
  if (widths[0] + widths[1] > room) {
    // At scale 1 a page 900 wide has room for 492. Wished widths of 250 and 350 are too much, so
    // the list, the wider one, shrinks to 242. At 750 the room is 342: the list stops at 160 and
    // the groups fall to 182. Of equal widths the list gives way first. wished_ stays untouched,
    // so a larger window brings the old widths back.
    const int wider = widths[1] >= widths[0], other = 1 - wider;
    widths[wider] = std::max(room - widths[other], least[wider]);
    widths[other] = std::clamp(room - widths[wider], least[other], std::max(widths[other], least[other]));
  }
  left_->SetFixedWidthInPixels(widths[0]);
  middle_->SetFixedWidthInPixels(widths[1]);
}

}  // namespace ui
