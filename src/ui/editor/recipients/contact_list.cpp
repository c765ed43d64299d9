/*
 * Shows contacts as rows of a list with foldable sections, search results and keyboard control.
 * The controller hands sections or search results to callbacks that put them into the model, and a
 * Refresh follows each change of the model. Elements are filled from the model by row index and
 * keep a copy of their contact for clicks and buttons. Clicks and keys meet in DidClick, which
 * folds a heading or passes a contact to the add callback.
 */
#include "ui/editor/recipients/contact_list.h"

#include "engine/contacts/contact_merger.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr int kRowHeight = 30;

bool IsHeading(ContactRowKind kind) {
  return kind == ContactRowKind::FixedSection || kind == ContactRowKind::GroupSection;
}

// Mouse and arrow keys both go by this, so the keys skip just the rows that a click cannot press.
bool CanBePressed(ContactRowKind kind) {
  return kind != ContactRowKind::MultiAddressName && kind != ContactRowKind::NothingFound;
}

std::string GetRowText(const MWriteContact& contact) {
  switch (contact.kind) {
    case ContactRowKind::Myself:
      return GetStringById("STRID_MW_MYSELF");
    case ContactRowKind::FixedSection:
      if (contact.section == kRecentSection) return GetStringById("STRID_MW_RECENT");
      if (contact.section == kMailGroupSection) return GetStringById("STRID_MW_MATCH_MAIL_QUN");
      // Fixed sections other than the two above show their count, as groups do: a group "Team"
      // with 12 contacts reads "Team (12)".
      return FormatString("%s (%d)", GetStringById("STRID_GROUP_NOT"), contact.count);
    case ContactRowKind::GroupSection:
      return FormatString("%s (%d)", contact.name, contact.count);
    case ContactRowKind::MultiAddressItem:
      return contact.address;
    case ContactRowKind::NothingFound:
      return GetStringById("STRID_MW_SEARCH_NULL");
    default:
      return contact.name;
  }
}

}  // namespace

// An element of the list. A button in it is shown only below the pointer.
class MailWriteContactNode final : public ButtonBox {
 public:
  using Callback = std::function<void(const MWriteContact& contact)>;
  MailWriteContactNode(Callback add, Callback remove)
      : add_clicked_(std::move(add)), delete_clicked_(std::move(remove)) {}

  // An element is filled again for other rows, so each property is set for both cases and nothing
  // of the previous row stays. The contact comes first because ShowButtons reads it.
  void Fill(const MWriteContact& contact, bool lit) {
    contact_ = contact;
    SetState(lit || IsUnderPointer() ? kStateHot : kStateNormal);
    const bool is_address = contact.kind == ContactRowKind::MultiAddressItem, is_heading = IsHeading(contact.kind);
    angle_->SetVisible(is_heading);
    angle_->SetBkImage(contact.expanded ? "../public/icon/chevron-down.svg" : "../public/icon/chevron-right.svg");
    name_->SetText(GetRowText(contact));
    const bool is_empty = contact.kind == ContactRowKind::NothingFound;
    name_->SetMargin(is_address ? 44 : is_empty ? 4 : 30, 0, 4, 0);
    name_->SetAttribute("align", is_empty ? "hcenter vcenter" : "left vcenter");
    name_->SetStateTextColor(kStateNormal, is_address || is_heading || is_empty ? "gray" : "subject");
    SetToolTipText(contact.address == contact.name ? "" : contact.address);
    SetMouseEnabled(CanBePressed(contact.kind));
    SetCursorType(is_heading ? kCursorArrow : kCursorHand);
    ShowButtons(IsUnderPointer());
  }
  const MWriteContact& GetContact() const { return contact_; }

 private:
  void DoInit() override {
    BuildBoxFromXmlCached(this, "mail_write_window/contact_node/contact_node.xml");
    angle_ = FindSubControl("angle");
    name_ = static_cast<Label*>(FindSubControl("name"));
    add_ = FindSubControl("btn_add");
    delete_ = FindSubControl("btn_del");
    for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
      // The pointer's position decides, not the event type: bubbled events come from child
      // controls too, so a leave need not mean that the pointer left the row.
      AttachBubbledEvent(type, [this](const EventArgs&) {
        ShowButtons(IsUnderPointer());
        return true;
      });
    }
    const auto call = [this](const Callback& callback) {
      // The captured reference is to a const member of this node, not to a temporary, so it lasts
      // as long as the node.
      return [this, &callback](const EventArgs&) {
        callback(MWriteContact(contact_));  // a copy: the row is filled anew
        return false;
      };
    };
    add_->AttachEvent(kEventClick, call(add_clicked_));
    delete_->AttachEvent(kEventClick, call(delete_clicked_));
  }
  void ShowButtons(bool hovered) {
    add_->SetVisible(hovered && contact_.kind == ContactRowKind::GroupSection);
    delete_->SetVisible(hovered && contact_.recent);
  }

  const Callback add_clicked_, delete_clicked_;
  MWriteContact contact_;
  Control *angle_ = nullptr, *add_ = nullptr, *delete_ = nullptr;
  Label* name_ = nullptr;
};

// Touches only the stored address and the statistics; a list that shows the contact drops its row
// through RemoveRecent.
void DeleteRecentContact(const std::string& address) {
  storage::ForgetCollectedAddress(address, true, true, [] {});
  qx::Statistics::IncreaseCount("op_writemail_delete_recent_contact");
}

MailWriteContactList::MailWriteContactList(AddCallback add) : add_(std::move(add)) {
  SetElementHeight(kRowHeight);
  SetAttribute("vscrollbar", "true");
}

Control* MailWriteContactList::CreateElement() {
  auto* const node = new MailWriteContactNode([this](const MWriteContact& heading) { AddGroup(heading); },
                                              [this](const MWriteContact& contact) { DeleteRecent(contact.address); });
  // Keys have to arrive at the list itself, since HandleMessage takes them only when it is the
  // sender.
  node->SetNoFocus();
  node->AttachClick([this, node](const EventArgs&) {
    // Passed as a copy, because DidClick can refresh the list and refill this node while the
    // contact is still in use.
    DidClick(MWriteContact(node->GetContact()));
    return true;
  });
  return node;
}

void MailWriteContactList::FillElement(Control* element, int index) {
  auto* const node = static_cast<MailWriteContactNode*>(element);
  // The key row is lit only while the list has the focus, which is why HandleMessage refreshes
  // when the focus comes or goes.
  node->Fill(model_.GetRow(index), IsFocused() && index == key_row_);
}

// Keys: up and down lead from row to row, Return and the blank do what a click does.

void MailWriteContactList::OnArrowKeyDown(int key) {
  const int step = key == platform::kKeyDown ? 1 : -1;
  // With key row 2 and a MultiAddressName at 3, Down passes over 3 and lands on 4. If no row that
  // can be pressed follows, the key row stays where it was.
  int row = key_row_ + step;
  while (row >= 0 && row < GetDataCount() && !CanBePressed(model_.GetRow(row).kind)) row += step;
  if (row < 0 || row >= GetDataCount()) return;
  key_row_ = row;
  EnsureVisible(row, false);
  Refresh();
}

void MailWriteContactList::HandleMessage(const EventArgs& args) {
  // Folding, a search or a deletion can leave the key row past the end; such a key then goes to
  // the base class instead of reading a row that is gone.
  const bool is_key = args.type == kEventKeyDown && args.sender == this && key_row_ < GetDataCount();
  const bool is_final =
      args.key == platform::kKeyReturn || args.key == platform::kKeySpace || args.key == platform::kKeyDelete;
  if (is_key && is_final && args.lparam) return;  // held: once for each press
  if (is_key && (args.key == platform::kKeyReturn || args.key == platform::kKeySpace)) {
    // The row is copied because folding a heading changes the model's rows during the call.
    if (const MWriteContact row = model_.GetRow(key_row_); CanBePressed(row.kind)) DidClick(row);
    return;
  }
  if (is_key && args.key == platform::kKeyDelete && model_.GetRow(key_row_).recent) {
    if (const std::string address = model_.GetRow(key_row_).address; !address.empty()) DeleteRecent(address);
    return;
  }
  // The base class may run handlers that destroy this list, so the flag is checked before members
  // are touched again.
  const WeakFlag alive = GetWeakFlag();
  VListBox2::HandleMessage(args);
  const bool focus_moves = args.type == kEventFocusGained || args.type == kEventFocusLost;
  if (focus_moves && !alive.expired()) Refresh();
}

void MailWriteContactList::SetMyself(const std::string& address) {
  model_.SetMyself(address);
  Refresh();
}

void MailWriteContactList::Load() {
  controller_.Load([this](MailWriteContactModel::Sections sections) {
    model_.ShowSections(std::move(sections));
    Refresh();
  });
}

void MailWriteContactList::Search(const std::string& text) {
  const std::string trimmed(Trim(text));
  // Stores the new text and compares it with the old one in one step: "an" followed by "an "
  // starts no second search.
  if (std::exchange(search_text_, trimmed) == trimmed) return;
  if (!trimmed.empty()) return controller_.Search(trimmed, [this](auto found) { ShowFound(std::move(found)); });
  controller_.Clear();
  Load();
}

void MailWriteContactList::ShowFound(MailWriteContactSection found) {
  model_.ShowFound(std::move(found));
  // New results start at the top, whatever the scroll position of the previous rows was.
  EnsureVisible(0, true);
  Refresh();
}

void MailWriteContactList::DidClick(const MWriteContact& contact) {
  if (!IsHeading(contact.kind)) return add_({contact});
  model_.ToggleSection(contact.section);
  Refresh();
}

void MailWriteContactList::AddGroup(const MWriteContact& heading) {
  std::vector<MWriteContact> members;
  // The section of a group heading is also the key under which the cache finds its members.
  for (const auto& [name, address] : cache::GetContactsCache()->GetGroupContacts(heading.section, true)) {
    members.push_back({.name = name, .address = address});
  }
  if (!members.empty()) add_(members);
}

void MailWriteContactList::DeleteRecent(const std::string& address) {
  DeleteRecentContact(address);
  RemoveRecent(address);
}

void MailWriteContactList::RemoveRecent(const std::string& address) {
  model_.RemoveRecent(address);
  Refresh();
}

}  // namespace ui
