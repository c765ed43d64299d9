/*
 * Fills a list box with rows for proposed recipients, under headings, and reports which row is
 * chosen or deleted. Each of the Show methods empties the list, adds its rows and ends by
 * selecting for an empty text, so a selection for typed text has to be made after it. Headings are
 * plain labels among the rows, so code that walks the list by index tells them apart by a cast to
 * MatchItem. Pointer and keys work on the same selection.
 */
#include "ui/editor/recipients/match_list.h"

#include <algorithm>
#include <set>

#include "model/lookup/contact_order.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/address_text.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

constexpr int kRowHeight = 30, kLabelHeight = 29, kInset = 10;
constexpr int kMostOthers = 31;

}  // namespace

std::string GetMatchText(const qx::MatchContactResult& contact) {
  // A name that only repeats the address or its user part is left out. With both empty the result
  // is empty as well.
  if (contact.Name.empty() || contact.Name == contact.Email || contact.Name == shared::GetMailUser(contact.Email)) {
    return contact.Email;
  }
  return contact.Email.empty() ? contact.Name : contact.Name + " <" + contact.Email + ">";
}

// Row.

MatchItem::MatchItem(MatchChoice choice, std::string skin) : choice_(std::move(choice)), skin_(std::move(skin)) {}

void MatchItem::DoInit() {
  // Without its skin the row has no text, no handlers and a null delete button, which AddRow
  // allows for.
  if (!BuildBoxFromXmlCached(this, skin_)) return;
  const std::string text = choice_.group ? choice_.group->Name : GetMatchText(choice_.contact);
  static_cast<Label*>(FindSubControl("text"))->SetText(text);
  recent_ = FindSubControl("recent");
  delete_ = FindSubControl("btn_del_contact");
  ShowDeleteButton(false);
  for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
    AttachEvent(type, [this, type](const EventArgs&) {
      // A leave event does not settle it: while the pointer is still within the row, the button
      // stays.
      ShowDeleteButton(type == kEventMouseEnter || IsUnderPointer());
      return true;
    });
  }
}

// A recent row shows either its mark or the button, never both. Without a button in the skin the
// mark stays under the pointer too. Other rows show neither.
void MatchItem::ShowDeleteButton(bool hovered) {
  const bool deletes = hovered && choice_.recent && delete_;
  recent_->SetVisible(choice_.recent && !deletes);
  if (delete_) delete_->SetVisible(deletes);
}

// List.

MatchList::MatchList(ListBox* list, std::string skin, ChooseCallback choose)
    : list_(list), skin_(std::move(skin)), choose_(std::move(choose)) {}

void MatchList::ShowMatches(const RecipientMatches& matches, Order order) {
  Clear();
  AddMailGroups(matches.mail_groups);
  if (order == kGroupsFirst) AddGroups(matches.groups);
  AddContacts(matches);
  if (order == kContactsFirst) AddGroups(matches.groups);
  // Every address begins with the empty text, so this selects the first row of whatever kind.
  SelectFor({});
}

void MatchList::ShowContacts(const std::vector<qx::MatchContactResult>& contacts) {
  Clear();
  for (const auto& contact : contacts) AddRow({contact});
  SelectFor({});
}

void MatchList::ShowAddresses(const std::vector<std::string>& addresses) {
  Clear();
  for (const std::string& address : addresses) AddRow({{.Email = address}});
  SelectFor({});
}

void MatchList::AddLabel(const std::string& name, const std::string& text_id) {
  auto* const label = new Label;
  label->SetName(name);
  list_->Add(label);
  label->SetClass("mw_match_label");
  label->SetFixedHeight(kLabelHeight);
  label->SetTextPadding({kInset, 0, kInset, 0});
  label->SetTextId(text_id);
  label->SetMouseEnabled(false);
}

void MatchList::AddRow(MatchChoice choice) {
  auto* const row = new MatchItem(std::move(choice), skin_);
  list_->Add(row);
  row->SetClass("listitem");
  row->SetFixedHeight(kRowHeight);
  row->SetNoFocus();
  // Hovering moves the selection itself, so Return takes the row that pointer or keys reached
  // last.
  row->AttachMouseEnter([this, row](const EventArgs&) {
    list_->SelectItem(row->GetIndex(), false, false);
    return true;
  });
  row->AttachButtonDown([this, row](const EventArgs&) {
    const ChooseCallback choose = choose_;  // it may destroy the list
    // The choice is copied as well, since the row that holds it may go during the call.
    choose(MatchChoice(row->GetChoice()));
    return false;
  });
  // Looked at once per row: rows that were added before SetDeleteCallback get no handler. The
  // button is known only after DoInit, so the row is in the list by now.
  if (!deleted_ || !row->GetDeleteButton()) return;
  row->GetDeleteButton()->AttachButtonDown([this, row](const EventArgs&) {
    DeleteRow(row);
    return false;
  });
}

void MatchList::AddMailGroups(std::vector<entity::QunProfile> groups) {
  if (groups.empty()) return;
  std::ranges::stable_sort(groups,
                           [](const auto& a, const auto& b) { return qx::CompareNamesPinyinLast(a.Name, b.Name); });
  AddLabel("LABEL_MAIL_QUN", "STRID_MW_MATCH_MAIL_QUN");
  // A mail group travels as a contact with a null `group`; only the flag tells SelectFor that many
  // people are behind the address.
  for (const entity::QunProfile& group : groups)
    AddRow({.contact = {.Name = group.Name, .Email = group.Address}, .is_mail_group = true});
}

void MatchList::AddGroups(const qx::GroupSearch::Groups& groups) {
  if (groups.empty()) return;
  AddLabel("LABEL_GROUP", "STRID_MW_MATCH_GROUP");
  for (const auto& group : groups) AddRow({{}, group});
}

// Recent contacts come before the others, and addresses that have a row as a mail group are left
// out. Rows are collected first so that the heading appears only if there are any.
void MatchList::AddContacts(const RecipientMatches& matches) {
  std::set<std::string> shown;
  for (const entity::QunProfile& group : matches.mail_groups) shown.insert(group.Address);
  std::vector<MatchChoice> rows;
  for (qx::MatchContactResult contact : matches.recent) {
    if (shown.contains(contact.Email)) continue;
    entity::ContactView known;
    if (cache::FindContact(contact.Email, &known)) {
      contact.Name = known.Name;
      // Only a recent address that the cache finds keeps the same address out of the rows below.
      shown.insert(contact.Email);
    }
    rows.push_back({contact, nullptr, true});
  }
  int others = 0;
  for (const qx::MatchContactResult& contact : matches.others) {
    // Skipped contacts do not count: if 3 of the first 34 are shown already, the 34th still gets a
    // row.
    if (others == kMostOthers) break;
    if (shown.contains(contact.Email)) continue;
    rows.push_back({contact});
    ++others;
  }
  if (rows.empty()) return;
  AddLabel("LABEL_CONTACTS", "STRID_MW_MATCH_CONTACT");
  for (MatchChoice& row : rows) AddRow(std::move(row));
}

void MatchList::DeleteRow(MatchItem* row) {
  // Address and index are read before Remove, after which the row must not be used. What followed
  // the row has then moved up to `index`, so the search for the next selection starts there.
  const std::string address = row->GetChoice().contact.Email;
  const int index = row->GetIndex();
  list_->SelectItem(-1, false, false);
  list_->Remove(row);
  if (const int next = FindSelectable(*list_, index, false); next >= 0) list_->SelectItem(next, false, false);
  const auto deleted = deleted_;
  deleted(address);
}

// The lowest rank wins, and the first row among equals: 0 begins with the text, 1 is a person, 2 a
// group of either kind. For "an", the rows "plan" (a group), "susan" and "anna" rank 2, 1 and 0,
// so "anna" is selected; without her it is "susan".
void MatchList::SelectFor(const std::string& typed) {
  const bool is_address = !shared::GetMailUser(typed).empty();
  int best = -1, best_rank = 3;
  for (int i = 0; i < list_->GetCount() && best_rank > 0; ++i) {
    const auto* const row = dynamic_cast<MatchItem*>(list_->GetItemAt(i));
    if (!row) continue;
    const MatchChoice& choice = row->GetChoice();
    // Compared exactly, case included. Group rows have an empty address and drop out here. With no
    // hit `best` stays -1, which clears the selection.
    if (is_address && choice.contact.Email != typed) continue;
    const bool begins = is_address || choice.contact.Email.starts_with(typed) ||
                        qx::NameBeginsWith(choice.group ? choice.group->Name : choice.contact.Name, typed);
    const int rank = begins ? 0 : choice.group || choice.is_mail_group ? 2 : 1;
    if (rank < best_rank) best = i;
    best_rank = std::min(rank, best_rank);
  }
  list_->SelectItem(best, false, false);
}

// The sign of `step` is the direction and must not be 0. If no further row lies that way, the
// selection stays where it is.
void MatchList::Move(int step) {
  for (int i = list_->GetCurSel() + step; i >= 0 && i < list_->GetCount(); i += step) {
    if (!dynamic_cast<MatchItem*>(list_->GetItemAt(i))) continue;
    list_->SelectItem(i, false, false);
    return;
  }
}

bool MatchList::ChooseSelected() {
  const auto* const row = dynamic_cast<MatchItem*>(list_->GetItemAt(list_->GetCurSel()));
  if (!row) return false;
  const ChooseCallback choose = choose_;
  choose(MatchChoice(row->GetChoice()));
  return true;
}

// Headings count too: two of them and three rows make 2 * 29 + 3 * 30 = 148.
int MatchList::GetHeight() const {
  int height = 0;
  for (int i = 0; i < list_->GetCount(); ++i) height += list_->GetItemAt(i)->GetFixedHeight();
  return height;
}

}  // namespace ui
