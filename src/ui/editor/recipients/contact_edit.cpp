/*
 * Turns what is typed, pasted or chosen in recipient edits into chips. ContactEdit is the face for
 * windows; State holds a Field for each attached edit and filters the keys and pointer events of
 * their window. A text change reaches DidChangeText, which asks FindFinished whether a recipient
 * is complete; Convert parses it, MakeRecord names it and Insert swaps the text for chips. That
 * swap is a text change too, so the method runs again, and this time it reports the count and
 * updates the proposals. Events and delegates may destroy the State, hence the weak flags.
 */
#include "ui/editor/recipients/contact_edit.h"

#include <algorithm>
#include <set>

#include "engine/contacts/group_factory.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/timer.h"
#include "platform/window/offered_data.h"
#include "shared/address_text.h"
#include "shared/thread_manager.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"
#include "ui/base/window_hooks.h"
#include "ui/editor/recipients/address_input.h"
#include "ui/editor/recipients/chip_field.h"
#include "ui/editor/recipients/contact_list.h"
#include "ui/editor/recipients/contact_names.h"
#include "ui/editor/recipients/recipient_proposals.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/menu/menu_ex.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using Range = ChipField::Range;

// What a blank in the typed text does.
enum class Blank {
  kParts,    // it ends a recipient
  kMayName,  // somebody's name may go on behind it, or his address follow
  kBelongs,  // the text was a chip
};

// What is remembered for one edit. The blank mode and name_chips describe the recipient being
// typed, and are reset when it is finished or its chips are deleted.
struct Field {
  explicit Field(RichEdit* edit) : chips(edit) {}

  ChipField chips;
  bool proposes = true;
  int count = 0;       // of chips, as the delegate knows it
  int name_chips = 0;  // broken ones before the caret that a blank has ended: their address may follow
  Blank blank = Blank::kParts;
  int tip_chip = -1;                         // whose address is the tip of the edit
  std::map<std::string, std::string> names;  // by address: as they were given here once
};

bool HasSeparator(std::string_view text, bool blanks_count) {
  for (size_t position = 0; position < text.size();) {
    const char32_t character = shared::NextCharacter(text, &position);
    // If blanks do not count, only the ordinary one is excused: a tab or a wide blank still ends a
    // recipient.
    if (IsAddressSeparator(character) && (blanks_count || character != U' ')) return true;
  }
  return false;
}

bool IsValidAddress(const std::string& address) {
  return !shared::GetMailUser(address).empty();
}

bool Holds(const std::vector<ContactEditRecord>& contacts, const std::string& address) {
  return std::ranges::find(contacts, address, &ContactEditRecord::address) != contacts.end();
}

}  // namespace

// Lives apart from ContactEdit so that weak callbacks and the message filter can hang on it. Its
// Fields stay in the map as long as it lives, which is why handlers may hold bare pointers to them
// once they have checked its weak flag.
struct ContactEdit::State final : public SupportWeakCallback, public IUIMessageFilter {
  explicit State(ContactEditDelegate* its_delegate) : delegate(its_delegate) {}
  ~State() override {
    // The window is held weakly, since it may be gone first; if it is not, it must forget this
    // pointer.
    if (window) window->RemoveMessageFilter(this);
  }

  Field* Find(const Control* edit) const {
    const auto found = fields.find(edit);
    return found == fields.end() ? nullptr : found->second.get();
  }
  // Null also when the focus is on a control that was not attached.
  Field* GetFocused() const { return window ? Find(window->GetFocusControl()) : nullptr; }
  static Range GetSelection(const Field& field) {
    Range selection;
    field.chips.edit()->GetSel(&selection.from, &selection.to);
    return selection;
  }

  ContactEditRecord MakeRecord(Field* field, const std::string& name, const std::string& address, bool use_given_name);
  bool Insert(Field* field, Range range, const std::vector<ContactEditRecord>& contacts);
  static void TakeNameBefore(const Field& field, const std::string& typed, Range* text, PastedAddress* person);
  bool Convert(Field* field, Range text);
  bool ConvertAll(Field* field);

  static std::optional<Range> FindFinished(const Field& field, Range text);
  void DidChangeText(Field* field);
  void DidMoveCaret(Field* field);
  void UpdateProposals(Field* field);
  void DidChoose(const MatchChoice& choice);
  void DidDeleteRecent(const std::string& address);
  void GoOn(int key);

  bool OnKey(const platform::KeyEvent& event) override;
  bool OnPointer(const platform::PointerEvent& event) override;
  bool Copy(Field* field);
  bool Cut(Field* field);
  bool Paste(Field* field);
  bool Undo(Field* field, bool redo);
  void EditChip(Field* field, int position);
  void SelectChip(Field* field, Point point);
  void UpdateTip(Field* field, Point point);
  void ShowMenu(Field* field, Point point);
  void RunMenuCommand(Field* field, const std::string& command);
  void RenameChip(Field* field, const std::string& address, const ContactEditRecord& contact);

  // May be null.
  ContactEditDelegate* const delegate;
  WeakReference<Window> window;
  std::map<const Control*, std::unique_ptr<Field>> fields;
  RecipientProposals proposals{[this](const MatchChoice& choice) { DidChoose(choice); },
                               [this](const std::string& address) { DidDeleteRecent(address); },
                               [this](int key) { GoOn(key); }};
  platform::Timer tip_timer;
  bool undoing = false;  // what comes back as text stays text until the caret leaves it
  // Set while AddContact inserts: the delegate is then neither asked to unfold the edit nor told
  // of the new count.
  bool quiet = false;
};

// Recipients.

ContactEditRecord ContactEdit::State::MakeRecord(Field* field, const std::string& name, const std::string& address,
                                                 bool use_given_name) {
  ContactEditRecord record{.name = name, .address = address, .valid = IsValidAddress(address)};
  if (record.valid) {
    // A name given once is kept for the address, so a chip that is removed and typed again without
    // a name is called the same. Without a given name, the contact's display name is looked up.
    std::string& given = field->names[address];
    if (use_given_name) given = name;
    record.name = shared::KeepVisibleLine(given.empty() ? GetContactDisplayName(address, {}) : given);
    if (record.name == address) record.name.clear();
  }
  // A name that names another address would mislead, so the chip then shows its true address.
  record.display_name = record.name.empty() || shared::NamesOtherAddress(record.name, address) ? address : record.name;
  return record;
}

// False: nothing new came in. What the range held goes in any case.
bool ContactEdit::State::Insert(Field* field, Range range, const std::vector<ContactEditRecord>& contacts) {
  const WeakFlag alive = GetWeakFlag();
  // The row is unfolded before the chips go in, and only if there are some. The delegate may
  // destroy this object, so the flag is asked before the field is touched.
  if (delegate && !quiet && !contacts.empty() && !field->chips.edit()->IsReadOnly()) {
    delegate->UnfoldContactEdit(field->chips.edit());
  }
  if (!alive.expired()) field->chips.Replace(range, contacts);
  return !contacts.empty();
}

// Who types "Bob Li <bob@example.org>" slowly has ended two recipients before the address comes.
void ContactEdit::State::TakeNameBefore(const Field& field, const std::string& typed, Range* text,
                                        PastedAddress* person) {
  if (!IsValidAddress(person->address)) return;
  std::string name = person->name;
  int from = text->from;
  // Walks back over the broken chips directly before the text. With "Bob" and "Li" at 0 and 1 and
  // the address at 2, the name grows from "Li" to "Bob Li" and `from` falls to 0.
  for (int i = 0; i < field.name_chips; ++i, --from) {
    const ContactEditRecord* const word = field.chips.GetContact(from - 1);
    if (!word || word->valid) break;
    name = name.empty() ? word->address : word->address + " " + name;
  }
  // Brackets say plainly that a name came before. A bare address takes the words only if they fit
  // its user.
  const bool is_name = typed.contains('<') || IsNameOfUser(name, shared::GetMailUser(person->address));
  if (from == text->from || !is_name) return;
  person->name = name;
  // The range now covers the chips of the name as well, so the one new chip replaces them all.
  text->from = from;
}

bool ContactEdit::State::Convert(Field* field, Range text) {
  const std::string typed = field->chips.GetText(text);
  std::vector<PastedAddress> addresses;
  // Only a text that may hold a name, or that was a chip, is read as a list with names. The mode
  // is used up by this, and the next text starts afresh.
  if (const Blank blank = std::exchange(field->blank, Blank::kParts); blank != Blank::kParts) {
    addresses = ParseAddressList(typed, blank == Blank::kBelongs);
  } else {
    for (std::string& address : SplitTypedAddresses(typed)) addresses.push_back({{}, std::move(address)});
  }
  // "Bob " is broken but may be the start of a name, so its chip is counted for TakeNameBefore. A
  // blank alone adds nothing and keeps the count; an address, or an end by a semicolon, sets it to
  // 0.
  const bool names = typed.ends_with(' ') && std::ranges::none_of(addresses, IsValidAddress, &PastedAddress::address);
  if (!addresses.empty()) TakeNameBefore(*field, typed, &text, &addresses[0]);
  field->name_chips = names ? field->name_chips + static_cast<int>(addresses.size()) : 0;
  // The new records are added behind the old ones, so that one search finds both those present and
  // those just added. The old ones are cut off again before the insertion.
  std::vector<ContactEditRecord> contacts = field->chips.GetContacts();
  const size_t old_count = contacts.size();
  for (const PastedAddress& address : addresses) {
    // Only valid addresses are kept from coming twice; broken words may repeat, as in a name that
    // is still being typed.
    if (IsValidAddress(address.address) && Holds(contacts, address.address)) continue;
    contacts.push_back(MakeRecord(field, address.name, address.address, !address.name.empty()));
  }
  contacts.erase(contacts.begin(), contacts.begin() + static_cast<ptrdiff_t>(old_count));
  qx::Statistics::IncreaseCount("op_writemail_add_contact_by_hand", static_cast<int32_t>(contacts.size()));
  // Goes on even without new contacts, since the text of a duplicate has to disappear.
  return Insert(field, text, contacts);
}

bool ContactEdit::State::ConvertAll(Field* field) {
  const WeakFlag alive = GetWeakFlag();
  const std::vector<Range> texts = field->chips.GetTexts();
  // From the last text to the first: a conversion changes the positions behind it, while the
  // ranges before it stay right. Each one sends events, so the flag is asked before the next.
  for (auto text = texts.rbegin(); text != texts.rend() && !alive.expired(); ++text) Convert(field, *text);
  // Tells whether there was typed text, not whether it brought anybody new.
  return !texts.empty();
}

// While somebody types.

// Of the typed text. An address that is begun behind a blank tells whether the words before it are its name.
std::optional<Range> ContactEdit::State::FindFinished(const Field& field, Range text) {
  const std::string typed = field.chips.GetText(text);
  // With Blank::kParts a blank ends the text here. In the other modes this takes a comma, a
  // semicolon or the like.
  if (HasSeparator(typed, field.blank == Blank::kParts)) return text;
  if (field.blank != Blank::kMayName) return std::nullopt;
  if (typed.ends_with(' ')) {
    const std::vector<PastedAddress> people = ParseAddressList(typed);
    return !people.empty() && IsValidAddress(people.back().address) ? std::optional(text) : std::nullopt;
  }
  // For "Bob eve@" the '@' is at 7 and the blank at 3. "Bob" is no name of "eve", so he is
  // finished and only "eve@" remains text. A bracket or quote before the '@' means that the name
  // belongs to the address, so that waits.
  const size_t at = typed.find('@'), blank = typed.rfind(' ', at);
  if (at == std::string::npos || blank == std::string::npos || typed.find_first_of("<\"") < at) return std::nullopt;
  const std::string_view name = Trim(std::string_view(typed).substr(0, blank));
  if (name.empty() || IsNameOfUser(name, std::string_view(typed).substr(blank + 1, at - blank - 1)))
    return std::nullopt;
  // The sizes of strings are bytes but positions in the edit are not, so the end is found by
  // growing the tail until it has the bytes of "eve@". "Bob " goes with its blank, by which
  // Convert knows a possible name.
  int end = text.to;
  while (field.chips.GetText({end, text.to}).size() < typed.size() - blank - 1) --end;
  return Range{text.from, end};
}

void ContactEdit::State::DidChangeText(Field* field) {
  const Range selection = GetSelection(*field);
  const auto text = field->chips.GetTextAt(selection.to);
  // During an undo nothing is converted, or text that came back with its separator would become a
  // chip again at once.
  if (const auto finished = text && !undoing ? FindFinished(*field, *text) : std::nullopt) {
    Convert(field, *finished);  // which is a change of its own
    return;
  }
  // The caret stands in no text, so the next one begins with the usual meaning of a blank.
  if (!text) field->blank = Blank::kParts;
  const WeakFlag alive = GetWeakFlag();
  const int count = field->chips.GetCount();
  // A chip was removed, perhaps one of the name, so the count can no longer be relied on.
  if (count < field->count) field->name_chips = 0;
  // The new count is stored before the delegate hears of it, so a change made from there compares
  // with the right number. It is stored in quiet mode, too.
  if (std::exchange(field->count, count) != count && delegate && !quiet) {
    delegate->OnContactCountChanged(count, field->chips.edit());
  }
  if (!alive.expired()) UpdateProposals(field);
}

void ContactEdit::State::UpdateProposals(Field* field) {
  RichEdit* const edit = field->chips.edit();
  const Range selection = GetSelection(*field);
  const auto text = field->chips.GetTextAt(selection.to);
  // The list belongs to a text with the caret in it, in the edit that has the focus.
  if (!field->proposes || !edit->IsFocused() || !text) return proposals.Hide();
  constexpr int kLineHeight = 24;
  const WindowId handle = window->GetHandle();
  // Taken from the start of the text, not from the caret, so the list does not wander with each
  // letter.
  const Point corner = platform::ToScreen(handle, edit->PosFromChar(text->from));
  const Rect line{corner.x, corner.y, corner.x + 1, corner.y + window->ScaleInt(kLineHeight)};
  std::set<std::string> present;
  for (const ContactEditRecord& contact : field->chips.GetContacts()) present.insert(contact.address);
  proposals.Update(handle, std::string(Trim(field->chips.GetText(*text))), line, std::move(present));
}

// The caret was led out of a typed text: that is finished.
void ContactEdit::State::DidMoveCaret(Field* field) {
  const Range selection = GetSelection(*field);
  // A selection is no place to leave a text from, and an edit that loses the focus converts its
  // text in its own handler.
  if (selection.from != selection.to || !field->chips.edit()->IsFocused()) return;
  const std::vector<Range> texts = field->chips.GetTexts();
  const WeakFlag alive = GetWeakFlag();
  for (auto text = texts.rbegin(); text != texts.rend() && !alive.expired(); ++text) {
    // The text at the caret is still being written. The others go from last to first, as in
    // ConvertAll.
    if (!text->Touches(selection.to)) Convert(field, *text);
  }
  // The selection is read again, because the conversions have moved the caret.
  if (!alive.expired() && !field->chips.GetTextAt(GetSelection(*field).to)) proposals.Hide();
}

void ContactEdit::State::DidChoose(const MatchChoice& choice) {
  Field* const field = GetFocused();
  // The choice replaces the text at the caret. If the focus or the caret has left it, there is
  // nothing to replace and the choice is dropped.
  const auto text = field ? field->chips.GetTextAt(GetSelection(*field).to) : std::nullopt;
  if (!text) return;
  std::vector<ContactEditRecord> contacts = field->chips.GetContacts(), chosen;
  const auto add = [&](const std::string& name, const std::string& address) {
    // Searches those present and those just chosen, so a group adds only the members that are
    // missing.
    if (Holds(contacts, address)) return;
    chosen.push_back(MakeRecord(field, name, address, !name.empty()));
    contacts.push_back(chosen.back());
  };
  if (choice.group) {
    const auto members = cache::GetContactsCache()->GetGroupContacts(choice.group->Uid, true);
    for (const auto& [name, address] : members) add(name, address);
  } else {
    add(choice.contact.Name, choice.contact.Email);
  }
  field->blank = Blank::kParts;
  qx::Statistics::IncreaseCount("op_writemail_add_contact_by_hand");
  // If everybody was there already, nothing is added, but the typed text still goes.
  Insert(field, *text, chosen);
}

void ContactEdit::State::DidDeleteRecent(const std::string& address) {
  DeleteRecentContact(address);
  if (delegate) delegate->OnRecentContactDeleted(address);
}

void ContactEdit::State::GoOn(int key) {
  Field* const field = GetFocused();
  if (field && key == platform::kKeySpace) {
    // The blank that was held as part of a name now ends it: FindFinished takes "Bob " as finished
    // once the mode is kParts.
    field->blank = Blank::kParts;
    DidChangeText(field);
  } else if (field) {
    // Sent as events of the edit, so that its handlers convert the text just as after a real key.
    window->SendEvent(field->chips.edit(), key == platform::kKeyTab ? kEventTab : kEventReturn);
  }
}

// Keys. The edit itself knows nothing of addresses, so what concerns the clipboard is done here.

bool ContactEdit::State::OnKey(const platform::KeyEvent& event) {
  Field* const field = GetFocused();
  if (!field || !event.down) return false;
  // The first Anna must not get the mail while somebody types the name of the second one.
  if (event.key == platform::kKeySpace && proposals.TakesBlank()) {
    // A text that was a chip keeps its mode. The blank itself still goes to the edit.
    if (field->blank == Blank::kParts) field->blank = Blank::kMayName;
    return false;
  }
  // The proposals come before the clipboard keys, so an open list can take a key for itself.
  if (proposals.OnKey(event)) return true;
  const platform::Modifiers& held = event.modifiers;
  if (held.alt) return false;
  // Each command has a letter with Ctrl and a second key that needs either Ctrl or Shift, not
  // both. For Cut, `with_ctrl` is false, which gives Ctrl+X and Shift+Delete; for Copy it is true,
  // which gives Ctrl+C and Ctrl+Insert.
  const auto is = [&](int letter, int other, bool with_ctrl) {
    return (held.ctrl && !held.shift && event.key == letter) ||
           (event.key == other && held.ctrl == with_ctrl && held.shift != with_ctrl);
  };
  if (is('C', platform::kKeyInsert, true)) return Copy(field);
  if (is('X', platform::kKeyDelete, false)) return Cut(field);
  if (is('V', platform::kKeyInsert, false)) return Paste(field);
  if (held.ctrl && event.key == 'Z') return Undo(field, held.shift);
  if (held.ctrl && event.key == 'Y') return Undo(field, true);
  return false;
}

// False, as of the next two: it is mere text, which is the edit's.
bool ContactEdit::State::Copy(Field* field) {
  const Range selection = GetSelection(*field);
  const auto is_chip = [&](int position) { return field->chips.GetContact(position) != nullptr; };
  // One chip in the selection is enough to take over the whole of it, with the text between. An
  // empty selection leaves the clipboard as it is.
  for (int position = selection.from; position < selection.to; ++position) {
    if (!is_chip(position)) continue;
    platform::SetClipboard({.text = field->chips.FormatRange(selection)});
    return true;
  }
  return false;
}

bool ContactEdit::State::Cut(Field* field) {
  if (field->chips.edit()->IsReadOnly() || !Copy(field)) return false;
  field->chips.edit()->ReplaceSel("", true);
  return true;
}

bool ContactEdit::State::Paste(Field* field) {
  if (field->chips.edit()->IsReadOnly()) return false;
  const std::vector<PastedAddress> pasted = ParseAddressList(platform::GetClipboard().GetText());
  const Range selection = GetSelection(*field);
  if (pasted.empty()) return false;
  const bool is_word = pasted.size() == 1 && !IsValidAddress(pasted[0].address);
  // The edit inserts this itself: "berg" pasted behind "anna" continues the word instead of making
  // a chip.
  if (is_word && field->chips.GetTextAt(selection.to)) return false;  // a piece of what is being typed
  std::vector<ContactEditRecord> added;
  std::set<std::string> present;
  // Those inside the selection are about to be replaced, so they do not count as present. Copying
  // a chip and pasting it over itself keeps it.
  for (const ContactEditRecord& contact : field->chips.GetContactsOutside(selection)) present.insert(contact.address);
  for (const PastedAddress& one : pasted) {
    if (present.contains(one.address)) continue;
    added.push_back(MakeRecord(field, one.name, one.address, !one.name.empty()));
  }
  // If all of them were present, the selection goes without a replacement. True is returned even
  // so, or the edit would paste the bare text as well.
  Insert(field, selection, added);
  return true;
}

bool ContactEdit::State::Undo(Field* field, bool redo) {
  if (field->chips.edit()->IsReadOnly()) return false;
  const WeakFlag alive = GetWeakFlag();
  // Has to be set before the engine runs, since DidChangeText may be called from within the undo.
  undoing = true;
  platform::TextEngine* const text = field->chips.edit()->GetTextServices();
  redo ? text->Redo() : text->Undo();
  if (!alive.expired()) undoing = false;
  return true;
}

// Pointer.

bool ContactEdit::State::OnPointer(const platform::PointerEvent& event) {
  if (event.type != platform::PointerEvent::kDoubleClick || event.button != platform::Button::kLeft) return false;
  Field* const field = Find(window->FindControlAtPoint(event.position));
  // In a read-only edit no chip counts as hit, so it cannot be turned into text.
  const int chip = field && !field->chips.edit()->IsReadOnly() ? field->chips.FindChipAt(event.position) : -1;
  if (chip < 0) return false;
  EditChip(field, chip);
  return true;
}

// It becomes text again, until the caret leaves it. Other text is finished already, by the first click.
void ContactEdit::State::EditChip(Field* field, int position) {
  const WeakFlag alive = GetWeakFlag();
  const ContactEditRecord* const contact = field->chips.GetContact(position);
  if (!contact) return;
  // Copied first, because selecting and replacing send events, after which the record is not to be
  // relied on.
  const std::string address = contact->address;
  // Set before the text comes in, whose change leads to FindFinished: a broken "Bob Li" would
  // otherwise be parted at its blank at once.
  field->blank = Blank::kBelongs;
  field->chips.edit()->SetSel(position, position + 1);
  if (!alive.expired()) field->chips.edit()->ReplaceSel(address, true);
}

void ContactEdit::State::SelectChip(Field* field, Point point) {
  const int chip = field->chips.FindChipAt(point);
  const Range selection = GetSelection(*field);
  // A chip inside the selection leaves that as it is, so a menu opened there acts on all that is
  // selected.
  if (chip >= 0 && (chip < selection.from || chip >= selection.to)) field->chips.edit()->SetSel(chip, chip + 1);
}

void ContactEdit::State::UpdateTip(Field* field, Point point) {
  constexpr int64_t kDelayMs = 500, kShownMs = 10'000;
  RichEdit* const edit = field->chips.edit();
  int chip = field->chips.FindChipAt(point);
  // What the delegate lays over the edit hides the chip below it, so that gets no tip.
  if (delegate && chip >= 0 && delegate->IsPointOnOverlay(edit, point)) chip = -1;
  // While the pointer stays on one chip, its moves do not restart the delay.
  if (std::exchange(field->tip_chip, chip) == chip) return;
  edit->SetToolTipText("");
  window->UpdateToolTip(edit);
  tip_timer.Stop();
  const ContactEditRecord* const contact = field->chips.GetContact(chip);
  if (!contact) return;
  edit->SetToolTipText(contact->address);
  // The tip appears after half a second and goes ten seconds later by emptying its text. As
  // tip_chip is kept, it comes back only after the pointer has left this chip.
  tip_timer.Start(kDelayMs, [this, edit] {
    window->UpdateToolTip(edit);
    tip_timer.Start(kShownMs, [this, edit] {
      edit->SetToolTipText("");
      window->UpdateToolTip(edit);
    });
  });
}

// Menu.

void ContactEdit::State::ShowMenu(Field* field, Point point) {
  RichEdit* const edit = field->chips.edit();
  const ContactEditRecord* const chip = field->chips.GetContact(field->chips.FindChipAt(point));
  const bool on_chip = chip != nullptr;
  const Range selection = GetSelection(*field);
  auto* const menu = new MenuEx;
  if (!menu->Init("contact_ole_menu.xml", platform::ToScreen(window->GetHandle(), point))) return;
  const auto hide = [menu](const char* name) { menu->FindControl(name)->SetVisible(false); };
  const bool read_only = edit->IsReadOnly();
  if (selection.from == selection.to || read_only) hide("cut");
  if (selection.from == selection.to) hide("copy");
  if (!on_chip || read_only) hide("delete");
  if (read_only) hide("paste");
  entity::ContactView contact;
  // A broken address can be neither looked up nor added, so the contact's entry stays out of its
  // menu.
  if (chip && chip->valid) {
    const bool known = cache::FindContact(chip->address, &contact);
    // Filled from the chip, so that the same command opens the window for a new contact.
    if (!known) contact = {.AccountId = GetShownAccount(), .Name = chip->name, .email = chip->address};
    menu->FindControl("splitline_one")->SetVisible(true);
    menu->FindControl("view_contact")->SetVisible(true);
    menu->FindControl<Label>("label_view_contact")
        ->SetTextId(known ? "STRID_MAIL_WRITE_CONTACT_VIEW_CONTACT" : "STRID_MAIL_WRITE_ADD_CONTACT");
  }
  if (delegate) delegate->SetContactMenuShowing(true);
  // The menu takes the focus. The selection must survive that and stay visible, as the commands
  // work on it; the close handler below sets both back.
  edit->SetDeselectOnKillFocus(false);
  edit->SetNoHideSel(true);
  menu->SetCallback(ToWeakCallback([this, field, contact](const std::string& command, const std::string&) {
    if (command != "view_contact") return RunMenuCommand(field, command);
    GetWindowHooks().show_contact(contact, false,
                                  ToWeakCallback([this, field, old = contact.email](const entity::ContactView& stored) {
                                    RenameChip(field, old, {.name = stored.Name, .address = stored.email});
                                  }));
  }));
  menu->AttachWindowClose(ToWeakCallback([this, edit](const EventArgs&) {
    edit->SetDeselectOnKillFocus(true);
    edit->SetNoHideSel(false);
    // If the edit did not get the focus back, its selection is cleared now, since it was not when
    // the focus went.
    if (!edit->IsFocused()) edit->SetSelNone();
    if (delegate) delegate->SetContactMenuShowing(false);
    return true;
  }));
  menu->AdjustPosition();
}

// The recipient is called as the contact is now.
void ContactEdit::State::RenameChip(Field* field, const std::string& address, const ContactEditRecord& contact) {
  // Searched by address, because positions may have changed while the contact's window was open.
  // The first one found is replaced, and the loop ends there, as the insertion changes the text it
  // runs over.
  for (int position = 0; position < field->chips.edit()->GetTextLength(); ++position) {
    const ContactEditRecord* const chip = field->chips.GetContact(position);
    if (!chip || chip->address != address) continue;
    Insert(field, {position, position + 1}, {MakeRecord(field, contact.name, contact.address, true)});
    return;
  }
}

void ContactEdit::State::RunMenuCommand(Field* field, const std::string& command) {
  RichEdit* const edit = field->chips.edit();
  // Read before the focus returns and set again after it, in case taking the focus changes the
  // selection.
  const Range selection = GetSelection(*field);
  const WeakFlag alive = GetWeakFlag();
  edit->SetFocus();
  if (alive.expired()) return;
  edit->SetSel(selection.from, selection.to);
  // Each command is tried on the chips first. False means mere text, for which the edit has its
  // own way.
  if (command == "cut" && !Cut(field)) {
    edit->GetTextServices()->Cut();
  } else if (command == "copy" && !Copy(field)) {
    edit->Copy();
  } else if (command == "paste" && !Paste(field)) {
    edit->Paste();
  } else if (command == "delete") {
    edit->ReplaceSel("", true);
  } else if (command == "select_all") {
    edit->SetSelAll();
  }
}

// For windows.

ContactEdit::ContactEdit(ContactEditDelegate* delegate) : state_(std::make_unique<State>(delegate)) {}
// Stands here because the unique_ptr can only delete a State whose type is complete.
ContactEdit::~ContactEdit() = default;

void ContactEdit::Attach(RichEdit* edit, bool proposes) {
  if (proposes) qx::GroupFactory::EnsureGroupAndContact();
  State* const state = state_.get();
  // The first edit brings the window, and the filter is added once for all of them. Edits attached
  // later therefore have to be in the same window.
  if (!state->window) {
    state->window = edit->GetWindow();
    state->window->AddMessageFilter(state);  // before the edit's own, which comes with the focus
  }
  auto& field = state->fields[edit];
  // The handlers below keep a pointer to this Field, so an edit is to be attached once.
  field = std::make_unique<Field>(edit);
  field->proposes = proposes;
  const auto attach = [&](EventType type, void (*handle)(State*, Field*, const EventArgs&)) {
    // The handlers are kept by the edit, which may outlive the State; the flag is checked before
    // either pointer is used.
    edit->AttachEvent(type, [state, its = field.get(), handle, alive = state->GetWeakFlag()](const EventArgs& args) {
      if (!alive.expired()) handle(state, its, args);
      return true;
    });
  };
  attach(kEventTextChange, [](State* s, Field* f, const EventArgs&) { s->DidChangeText(f); });
  attach(kEventReturn, [](State* s, Field* f, const EventArgs&) { s->ConvertAll(f); });
  attach(kEventTab, [](State* s, Field* f, const EventArgs&) { s->ConvertAll(f); });
  attach(kEventKillFocus, [](State* s, Field* f, const EventArgs&) {
    const WeakFlag alive = s->GetWeakFlag();
    s->ConvertAll(f);
    if (!alive.expired()) s->proposals.Hide();
  });
  attach(kEventButtonUp, [](State* s, Field* f, const EventArgs& args) {
    const Range selection = State::GetSelection(*f);
    // After a mere click the chip below it is selected. A selection drawn with the mouse is left
    // alone.
    if (selection.from == selection.to) s->SelectChip(f, args.mouse_point);
  });
  attach(kEventMouseMove, [](State* s, Field* f, const EventArgs& args) { s->UpdateTip(f, args.mouse_point); });
  // A point outside the edit lies on no chip, so the tip is taken away.
  attach(kEventMouseLeave, [](State* s, Field* f, const EventArgs&) { s->UpdateTip(f, {-1, -1}); });
  attach(kEventMenu, [](State* s, Field* f, const EventArgs& args) { s->ShowMenu(f, args.mouse_point); });
  edit->SetAttribute("menu", "true");
  edit->SetAttribute("wanttab", "false");
  edit->SetAttribute("wantreturnmsg", "true");
  // A press of the right button keeps what is selected, or selects the chip below it.
  edit->AttachEvent(kEventRButtonDown, state->ToWeakCallback([state, its = field.get()](const EventArgs& args) {
    state->SelectChip(its, args.mouse_point);
    return its->chips.FindChipAt(args.mouse_point) < 0;
  }));
  edit->SetSelChangeCallback(state->ToWeakCallback([state, its = field.get()](platform::TextEngine*) {
    // Posted, so that no chip is inserted while the engine is still busy with its selection. The
    // caret is read when the task runs, not here.
    shared::PostTaskToMain(state->ToWeakCallback([state, its] { state->DidMoveCaret(its); }));
  }));
}

bool ContactEdit::AddContact(RichEdit* edit, const std::string& name, const std::string& address, bool use_given_name,
                             bool quiet) {
  Field* const field = state_->Find(edit);
  if (!field || address.empty() || Holds(field->chips.GetContacts(), address)) return false;
  const WeakFlag alive = GetWeakFlag();
  // Behind the selection, which is not replaced.
  const int end = State::GetSelection(*field).to;
  qx::Statistics::IncreaseCount("op_writemail_add_contact_by_click");
  state_->quiet = quiet;
  // An empty name does not count as given, or it would wipe out the one remembered for the
  // address.
  state_->Insert(field, {end, end}, {state_->MakeRecord(field, name, address, use_given_name && !name.empty())});
  // The insertion may have destroyed this object, and state_ with it.
  if (!alive.expired()) state_->quiet = false;
  return true;
}

void ContactEdit::AddContacts(RichEdit* edit, const std::vector<ContactEditRecord>& contacts) {
  Field* const field = state_->Find(edit);
  if (!field) return;
  std::set<std::string> present;
  for (const ContactEditRecord& contact : field->chips.GetContacts()) present.insert(contact.address);
  std::vector<ContactEditRecord> added;
  for (const ContactEditRecord& contact : contacts) {
    // The set takes in each address as it passes, so it stops both those present and repeats
    // within the list.
    if (contact.address.empty() || !present.insert(contact.address).second) continue;
    const std::string& name = contact.display_name.empty() ? contact.name : contact.display_name;
    // A name that merely repeats the address is handed on as an empty one, which lets MakeRecord
    // look up the contact's name.
    added.push_back(state_->MakeRecord(field, name == contact.address ? "" : name, contact.address, !name.empty()));
  }
  const int end = State::GetSelection(*field).to;
  // All at once, so that one undo removes them and the delegate hears of a single change.
  if (!added.empty()) state_->Insert(field, {end, end}, added);
}

std::vector<ContactEditRecord> ContactEdit::GetContacts(const RichEdit* edit) const {
  const Field* const field = state_->Find(edit);
  return field ? field->chips.GetContacts() : std::vector<ContactEditRecord>();
}

std::vector<std::string> ContactEdit::GetTypedTexts(const RichEdit* edit) const {
  std::vector<std::string> texts;
  const Field* const field = state_->Find(edit);
  if (!field) return texts;
  for (const Range& range : field->chips.GetTexts()) {
    // Texts of blanks alone are left out, as nobody is named there.
    if (std::string text(Trim(field->chips.GetText(range))); !text.empty()) texts.push_back(std::move(text));
  }
  return texts;
}

int ContactEdit::GetContactCount(const RichEdit* edit) const {
  const Field* const field = state_->Find(edit);
  return field ? field->chips.GetCount() : 0;
}

int ContactEdit::GetContactsWidth(const RichEdit* edit) const {
  const Field* const field = state_->Find(edit);
  return field ? field->chips.GetWidth() : 0;
}

bool ContactEdit::SelectBroken(RichEdit* edit) {
  const Field* const field = state_->Find(edit);
  // Stops at the first broken chip. An edit that was not attached has none, and the result is
  // false.
  for (int position = 0; field && position < edit->GetTextLength(); ++position) {
    const ContactEditRecord* const person = field->chips.GetContact(position);
    if (!person || person->valid) continue;
    edit->SetFocusByKey();
    edit->SetSel(position, position + 1);
    if (edit->GetWindow()->PlaceNow()) edit->ScrollIntoView();  // the row was folded
    return true;
  }
  return false;
}

bool ContactEdit::ConvertTypedText(RichEdit* edit) {
  Field* const field = state_->Find(edit);
  return field && state_->ConvertAll(field);
}

void ContactEdit::ClearText(RichEdit* edit) {
  // Chips are part of the text, so they go with it.
  edit->SetText("");
}

}  // namespace ui
