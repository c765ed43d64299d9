/*
 * Joins an edit for typing and a TimeChooser for picking into one time field. Typed text and
 * picked slots both end in SetTime, which rewrites the edit, and TellTime then passes the value
 * on. Activate focuses the edit and opens the list; as a message filter of the window the box sees
 * keys before the edit does, and leads the list or closes it. list_ is emptied when closing
 * begins, open_ is reset in DidCloseChooser, and until then no second list opens.
 */
#include "ui/fields/time_box.h"

#include <charconv>
#include <optional>

#include "shared/thread_manager.h"
#include "ui/fields/time_chooser.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/toast/toast_window.h"

namespace ui {
namespace {

std::optional<int> ReadNumberBelow(std::string_view text, int limit) {
  text = Trim(text);
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The number must fill the whole text, so "7x" and an empty piece fail, as does one too large
  // for an int.
  if (error != std::errc() || end != text.data() + text.size() || number < 0 || number >= limit) return std::nullopt;
  return number;
}

// "19:30", "19.30", "1930" and "19"; and with a half of the day before it, in which "15:00" means the same as "3:00".
std::optional<std::pair<int, int>> ReadTime(std::string text) {
  for (const char* const colon : {"：", ".", "。"}) ReplaceAll(colon, ":", &text);
  const bool morning = text.starts_with("上午"), afternoon = text.starts_with("下午");
  // Both words take six bytes in UTF-8, so one size serves for either.
  if (morning || afternoon) text.erase(0, std::string_view("上午").size());
  std::vector<std::string> pieces = SplitString(text, ":");
  if (pieces.size() == 1) {
    std::string& hour = pieces.front() = Trim(pieces.front());
    // Without a colon, three or four digits end in the minutes: "930" becomes 9 and 30.
    const bool has_minutes = hour.size() == 3 || hour.size() == 4;
    pieces.push_back(has_minutes ? hour.substr(hour.size() - 2) : "0");
    // push_back may have moved the strings, so the reference hour must not be used here.
    if (has_minutes) pieces.front().resize(pieces.front().size() - 2);
  }
  if (pieces.size() != 2) return std::nullopt;
  std::optional<int> hour = ReadNumberBelow(pieces[0], 24);
  const std::optional<int> minute = ReadNumberBelow(pieces[1], 60);
  if (!hour || !minute) return std::nullopt;
  // Twelve is the odd one: "上午12:10" is 00:10, while "下午12:10" stays 12:10 and "下午3:00" becomes
  // 15:00.
  if (morning && *hour == 12) hour = 0;
  if (afternoon && *hour < 12) *hour += 12;
  return std::pair(*hour, *minute);
}

}  // namespace

TimeBox::~TimeBox() {
  // Otherwise the window would go on calling a box that no longer exists.
  if (window_) window_->RemoveMessageFilter(this);
  CloseList();
}

void TimeBox::DoInit() {
  BuildFrom("calendar/time_box.xml");
  edit_ = dynamic_cast<RichEdit*>(FindSubControl("re_time"));
  if (!edit_) return;
  window_->AddMessageFilter(this);  // before the edit's, which leaves no key
  edit_->SetMouseEnabled(false);
  edit_->AttachSetFocus([this](const EventArgs&) {
    // With the focus, the pointer goes to the edit instead of the box; OnEditKillFocus turns this
    // round again.
    SetMouseEnabled(false);
    edit_->SetMouseEnabled(true);
    return true;
  });
  edit_->AttachKillFocus([this](const EventArgs&) {
    OnEditKillFocus();
    return true;
  });
  edit_->AttachReturn([this](const EventArgs&) {
    TakeTypedTime();
    edit_->SetSelAll();
    TellTime();
    return true;
  });
  SetTime(all_day_, hour_, minute_);
}

// The value.

void TimeBox::SetTime(bool all_day, int hour, int minute) {
  all_day_ = all_day;
  hour_ = hour;
  minute_ = minute;
  if (edit_) edit_->SetText(GetTimeText(all_day, hour, minute));
}

void TimeBox::GetTime(bool* all_day, int* hour, int* minute) const {
  *all_day = all_day_;
  *hour = hour_;
  *minute = minute_;
}

// With copies: the callback may destroy the box.
void TimeBox::TellTime() const {
  if (const TimeChangedCallback callback = time_changed_) callback(std::string(GetName()), all_day_, hour_, minute_);
}

// Typing.

// What is no time leaves all as it was.
void TimeBox::TakeTypedTime() {
  const std::string text(Trim(edit_->GetText()));
  if (text == GetStringById("STRID_CAL_ALL_DAY")) return SetTime(true, hour_, minute_);
  if (const auto time = ReadTime(text)) return SetTime(false, time->first, time->second);
  // Puts the text of the old value back. An emptied edit is restored without a message.
  SetTime(all_day_, hour_, minute_);
  if (!text.empty()) ShowToast(window_->GetHandle(), ToastWindow::kIconError, "STRID_CAL_NO_TIME");
}

void TimeBox::OnEditKillFocus() {
  CloseList();
  // Compared before TakeTypedTime rewrites the edit; afterwards the difference would be gone.
  const bool typed = edit_->GetText() != GetTimeText(all_day_, hour_, minute_);
  TakeTypedTime();
  edit_->SetMouseEnabled(false);
  SetMouseEnabled(IsEnabled());
  if (typed) TellTime();
}

// The list, which has no focus: what happens in the window is for it, or closes it.

bool TimeBox::HasOpenList(const Window& window) {
  const Control* const focus = window.GetFocusControl();
  // The edit holds the focus while the list is open, so the box is found as its parent.
  const auto* const box = focus ? dynamic_cast<const TimeBox*>(focus->GetParent()) : nullptr;
  return box && box->list_;
}

bool TimeBox::OnPointer(const platform::PointerEvent& event) {
  using platform::PointerEvent;
  if (event.type == PointerEvent::kDown || event.type == PointerEvent::kDoubleClick) CloseList();
  return false;
}

bool TimeBox::OnWheel(const platform::WheelEvent&) {
  CloseList();
  return false;
}

bool TimeBox::OnText(const platform::TextEvent&) {
  CloseList();
  return false;
}

bool TimeBox::OnKey(const platform::KeyEvent& event) {
  if (!event.down || !(edit_->IsFocused() || IsFocused())) return false;
  if (!list_) {
    if (event.key != platform::kKeyDown) return false;
    TakeTypedTime();  // the list opens there
    Activate();
    return true;
  }
  switch (event.key) {
    // A modifier pressed alone leaves the list open; the key that follows decides.
    case platform::kKeyShift:
    case platform::kKeyCtrl:
    case platform::kKeyAlt:
    case platform::kKeyCapsLock:
    case platform::kKeyNumLock:
      return false;
    case platform::kKeyEscape:
      CloseList();
      return true;
    case platform::kKeyDown:
    case platform::kKeyUp:
    case platform::kKeyPageDown:
    case platform::kKeyPageUp:
    case platform::kKeyHome:
    case platform::kKeyEnd:
      // With a modifier these keys are meant for the edit, so the list closes and the key goes on.
      if (event.modifiers != platform::Modifiers()) break;
      led_ = true;
      return list_->OnKey(event);
    case platform::kKeyReturn:
    case platform::kKeySpace:
      if (event.modifiers != platform::Modifiers()) break;
      // Once the keys have led to a row, the list takes the key. Before that the shown time stands
      // and the list just closes, but not upon the repeats of a key still held down.
      if (led_) return list_->OnKey(event);
      if (!event.repeated) CloseList();  // the time need not be one of the half hours
      return true;
    default:
      break;
  }
  CloseList();
  return false;
}

bool TimeBox::Activate() {
  if (open_ || !edit_ || !IsActivatable()) return false;
  const WeakFlag alive = GetWeakFlag();
  edit_->SetFocus();
  // Handlers that run upon the focus may destroy the box, so alive is asked before a member is
  // touched.
  if (alive.expired() || !NotifyDropDown(true)) return true;
  edit_->SetSelAll();
  open_ = true;
  led_ = false;
  SetState(kStatePushed);
  // 19:30 is slot 39. 19:45 has no row, so -1 marks none, but the list still opens at slot 38,
  // which is 19:00.
  const int slot = minute_ % 30 == 0 ? hour_ * 2 + minute_ / 30 : -1;
  auto* const chooser = new TimeChooser({.all_day_option = all_day_option_,
                                         .first_slot = first_slot_,
                                         .selected_slot = all_day_ ? kAllDaySlot : slot,
                                         .scroll_slot = all_day_ ? all_day_scroll_slot_ : hour_ * 2},
                                        ToWeakCallback([this](int picked) { DidPick(picked); }));
  list_ = chooser;
  chooser->AttachWindowClose([closed = ToWeakCallback([this] { DidCloseChooser(); })](const EventArgs&) {
    // Posted, so that the box is reset after the close event and not within it.
    shared::PostTaskToMain(closed);
    return true;
  });
  // Without this, open_ would stay set after a failure and block each later Activate.
  if (!chooser->ShowAt(window_->GetHandle(), GetScreenPos(), open_below_)) DidCloseChooser();
  return true;
}

void TimeBox::CloseList() {
  // list_ is emptied before Close, so a call that comes back here while the list closes finds
  // nothing to close.
  if (const WeakReference<TimeChooser> list = std::exchange(list_, {})) list->Close(1);
}

void TimeBox::DidPick(int slot) {
  list_ = {};
  const WeakFlag alive = GetWeakFlag();
  // Slot 39 gives 19 and 30. "All day" keeps the hour and minute, which tell Activate nothing
  // until hours are shown again.
  slot == kAllDaySlot ? SetTime(true, hour_, minute_) : SetTime(false, slot / 2, slot % 2 * 30);
  edit_->SetFocus();
  if (alive.expired()) return;
  edit_->SetSelAll();
  TellTime();
}

void TimeBox::DidCloseChooser() {
  list_ = {};
  open_ = false;
  if (IsEnabled()) SetState(kStateNormal);
  NotifyDropDown(false);
}

}  // namespace ui
