/*
 * Holds the recipients in four edits that share one ContactEdit: To, Cc and Bcc, and a single row
 * for separate sending. In separate mode the first three stay filled but hidden, as a record of
 * where each person belongs, and GetPeople matches them against the single row. What counts,
 * checks or converts recipients goes through GetShownEdits and so sees only the edits of the
 * current mode. The owner hears of changes through the events.
 */
#include "ui/editor/recipients/recipient_rows.h"

#include <algorithm>
#include <set>

#include "engine/usage/statistics.h"
#include "platform/base/ascii.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

using Addresses = std::vector<entity::MailAddress>;

std::set<std::string> GetLowercase(const Addresses& people) {
  std::set<std::string> addresses;
  for (const entity::MailAddress& person : people) addresses.insert(platform::ToLowerAscii(person.mail));
  return addresses;
}

}  // namespace

RecipientRows::RecipientRows(Window* window, Events events)
    : window_(window),
      events_(std::move(events)),
      contacts_(this),
      to_(window->FindControl<RichEdit>("rch_edt_rcvr")),
      cc_(window->FindControl<RichEdit>("rch_edt_cc")),
      bcc_(window->FindControl<RichEdit>("rch_edt_bcc")),
      each_(window->FindControl<RichEdit>("rch_edt_show_one_rcpt")) {
  for (RichEdit* edit : {to_, cc_, bcc_, each_}) {
    contacts_.Attach(edit);
    edit->AttachReturn([this, edit](const EventArgs&) { return MoveOn(edit); });
    // Shift+Tab leads backwards and is let through with true. MoveOn sets the focus itself and
    // returns false.
    edit->AttachEvent(
        kEventTab, [this, edit](const EventArgs& args) { return (args.key_state & kHeldShift) != 0 || MoveOn(edit); });
    edit->AttachSetFocus([this, edit](const EventArgs&) {
      last_ = edit;
      Unfold();
      return true;
    });
  }
  InitFolding();
}

void RecipientRows::Add(const People& people) {
  // In separate mode everybody is added twice: to the row that is seen and to the one he belongs
  // to. Without the second GetPeople would make all of them direct recipients.
  if (separate_) {
    for (const Addresses* list : {&people.to, &people.cc, &people.bcc}) AddTo(each_, *list);
  }
  AddTo(to_, people.to);
  AddTo(cc_, people.cc);
  AddTo(bcc_, people.bcc);
}

void RecipientRows::Replace(const People& people) {
  for (RichEdit* edit : {to_, cc_, bcc_, each_}) contacts_.ClearText(edit);
  Add(people);
  // AddTo only ever opens rows, so those that got nobody have to be closed here.
  HideEmptyRows();
}

// With separate sending: whoever is still there is where he came from, and all others are direct recipients.
RecipientRows::People RecipientRows::GetPeople(bool with_typed_text) const {
  People people{GetFrom(to_, with_typed_text), GetFrom(cc_, with_typed_text), GetFrom(bcc_, with_typed_text)};
  if (!separate_) return people;
  const Addresses shown = GetFrom(each_, with_typed_text);
  // Example: To has Anna and Cc has Ben, while the single row now shows Ben and Carl. Anna was
  // removed there and is dropped, Ben stays in Cc, and Carl, who is in no row, goes to To.
  // Addresses are compared without regard to case.
  std::set<std::string> left = GetLowercase(shown), placed;
  for (Addresses* list : {&people.to, &people.cc, &people.bcc}) {
    std::erase_if(*list, [&](const auto& person) { return !left.contains(platform::ToLowerAscii(person.mail)); });
    placed.merge(GetLowercase(*list));
  }
  std::ranges::copy_if(shown, std::back_inserter(people.to),
                       [&](const auto& person) { return !placed.contains(platform::ToLowerAscii(person.mail)); });
  return people;
}

void RecipientRows::SetSeparate(bool on) {
  if (on == separate_) return;
  // Typed text and people must be read before `separate_` changes, as both depend on the mode.
  // Replace must come after it, since Add fills the single row only in separate mode.
  ConvertTypedText();
  const People people = GetPeople();
  separate_ = on;
  window_->FindControl("box_show_one_rcpt")->SetVisible(on);
  window_->FindControl("box_contact_edits")->SetVisible(!on);
  Replace(people);
  events_.changed();
}

void RecipientRows::ConvertTypedText() {
  for (RichEdit* edit : GetShownEdits()) contacts_.ConvertTypedText(edit);
}

bool RecipientRows::IsEmpty() const {
  return std::ranges::all_of(GetShownEdits(), [](const RichEdit* edit) { return edit->GetTextLength() == 0; });
}

int RecipientRows::GetCount() const {
  int count = 0;
  for (const RichEdit* edit : GetShownEdits()) count += contacts_.GetContactCount(edit);
  return count;
}

std::vector<std::string> RecipientRows::GetBroken() const {
  std::vector<std::string> broken;
  for (const RichEdit* edit : GetShownEdits()) {
    for (const ContactEditRecord& person : contacts_.GetContacts(edit)) {
      if (!person.valid) broken.push_back(person.address);
    }
  }
  return broken;
}

void RecipientRows::ShowBroken() {
  // Wanted for its early end, not its result: the search stops at the first edit that had
  // something to select, so later rows do not take over the selection.
  std::ranges::any_of(GetShownEdits(), [this](RichEdit* edit) { return contacts_.SelectBroken(edit); });
}

std::map<std::string, std::string> RecipientRows::GetNamesByAddress() const {
  std::map<std::string, std::string> names;
  for (const RichEdit* edit : GetShownEdits()) {
    for (const ContactEditRecord& person : contacts_.GetContacts(edit)) {
      // If an address is in several rows, emplace keeps the name from the first, in the order To,
      // Cc, Bcc.
      if (person.valid) names.emplace(person.address, person.name);
    }
  }
  return names;
}

void RecipientRows::AddToLast(const Addresses& people) {
  const std::vector<RichEdit*> shown = GetShownEdits();
  // The last edit may be null or belong to the other mode; then the first shown row gets them.
  AddTo(std::ranges::find(shown, last_) != shown.end() ? last_ : shown.front(), people);
}

void RecipientRows::HideEmptyRows() {
  for (const RichEdit* edit : {cc_, bcc_}) {
    // An empty row with the focus stays, since somebody is about to type there.
    if (edit->GetTextLength() == 0 && !edit->IsFocused()) ShowRow(edit, false);
  }
}

bool RecipientRows::HasFocus() const {
  return std::ranges::any_of(GetShownEdits(), [](const RichEdit* edit) { return edit->IsFocused(); });
}

void RecipientRows::SetFocus() {
  GetShownEdits().front()->SetFocus();
}

bool RecipientRows::OnClick(const std::string& button) {
  if (button == "btn_open_show_one_rcpt" || button == "btn_close_show_one_rcpt") {
    if (button == "btn_open_show_one_rcpt") qx::Statistics::IncreaseCount("op_writemail_show_one_rcpt_btn");
    // The focus is set after the switch, so that it goes to the first row of the new mode.
    SetSeparate(button == "btn_open_show_one_rcpt");
    SetFocus();
    return true;
  }
  RichEdit* const edit = button == "btn_show_cc_edit" ? cc_ : button == "btn_show_bcc_edit" ? bcc_ : nullptr;
  if (!edit) return false;
  // Shown before it gets the focus, as it is empty and only the focus keeps HideEmptyRows from
  // closing it.
  ShowRow(edit, true);
  edit->SetFocus();
  qx::Statistics::IncreaseCount(edit == cc_ ? "op_writemail_cc_btn" : "op_writemail_bcc_btn");
  return true;
}

bool RecipientRows::Owns(const Control* edit) const {
  return edit == to_ || edit == cc_ || edit == bcc_ || edit == each_;
}

void RecipientRows::OnContactCountChanged(int, RichEdit*) {
  events_.changed();
}

void RecipientRows::OnRecentContactDeleted(const std::string& address) {
  if (events_.forgotten) events_.forgotten(address);
}

// Never empty, so callers may use front(). The order is that of the rows on the screen, on which
// the search for broken addresses relies.
std::vector<RichEdit*> RecipientRows::GetShownEdits() const {
  return separate_ ? std::vector{each_} : std::vector{to_, cc_, bcc_};
}

bool RecipientRows::MoveOn(RichEdit* from) {
  contacts_.ConvertTypedText(from);
  const auto is_shown = [this](const char* row) { return window_->FindControl(row)->IsVisible(); };
  RichEdit* next = nullptr;
  // From To the way leads to Cc, or straight to Bcc when Cc is closed. Bcc and the single row have
  // no successor, so the owner is told instead.
  if (from == to_ && is_shown("box_cc_edit")) {
    next = cc_;
  } else if ((from == to_ || from == cc_) && is_shown("box_bcc_edit")) {
    next = bcc_;
  }
  next ? next->SetFocus() : events_.left();
  // Only after the focus has moved: earlier, an empty Cc row that is about to be entered would be
  // closed, and the empty one being left would stay open.
  HideEmptyRows();
  return false;
}

void RecipientRows::ShowRow(const RichEdit* edit, bool shown) {
  // AddTo calls this for every edit, but To and the single row have no button that opens them.
  if (edit != cc_ && edit != bcc_) return;
  window_->FindControl(edit == cc_ ? "box_cc_edit" : "box_bcc_edit")->SetVisible(shown);
  window_->FindControl(edit == cc_ ? "btn_show_cc_edit" : "btn_show_bcc_edit")->SetVisible(!shown);
}

void RecipientRows::AddTo(RichEdit* edit, const Addresses& people) {
  // Returns before ShowRow, so that an empty list does not open Cc or Bcc.
  if (people.empty()) return;
  ShowRow(edit, true);
  std::vector<ContactEditRecord> records;
  for (const entity::MailAddress& person : people) {
    records.push_back({.display_name = person.name, .name = person.name, .address = person.mail});
  }
  contacts_.AddContacts(edit, records);
}

Addresses RecipientRows::GetFrom(const RichEdit* edit, bool with_typed_text) const {
  Addresses people;
  for (const ContactEditRecord& record : contacts_.GetContacts(edit)) {
    // Without a name the part before the "@" serves. If there is no "@", find gives npos and
    // substr the whole text.
    const std::string name = record.name.empty() ? record.address.substr(0, record.address.find('@')) : record.name;
    people.emplace_back(name, record.address);
  }
  if (!with_typed_text) return people;
  // Typed texts follow the finished contacts, with an empty name and unchecked.
  for (const std::string& text : contacts_.GetTypedTexts(edit)) people.emplace_back("", text);
  return people;
}

}  // namespace ui
