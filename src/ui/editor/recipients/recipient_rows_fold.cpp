/*
 * Shrinks the recipient rows to one line each and opens them again when one gets the focus. Fold
 * leads to FoldAtOnce, which limits the heights and sets buttons and numbers; Unfold takes that
 * back. Handlers and timers may fire late, so they look at `folded_` again before they change
 * anything. Where a row has buttons, they and the number take turns by opposite alpha values.
 */
#include "platform/window/screen.h"
#include "shared/thread_manager.h"
#include "ui/editor/recipients/recipient_rows.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {

void RecipientRows::InitFolding() {
  const auto add = [this](RichEdit* edit, const char* row, const char* buttons, const char* count, const char* text) {
    rows_.push_back({edit, window_->FindControl<Box>(row), window_->FindControl<Box>(buttons),
                     window_->FindControl(count), window_->FindControl(text)});
  };
  // The two rows with buttons must stay first, as IsHovered asks for them by index. Cc and Bcc
  // have none, and one label is both their number and its text.
  add(to_, "box_rcvr_edit", "hbox_recv_btns", "box_number_recv", "label_number_rcvr");
  add(each_, "box_show_one_rcpt", "hbox_show_one_btns", "box_number_show_one", "label_number_show_one");
  add(cc_, "box_cc_edit", "", "label_number_cc", "label_number_cc");
  add(bcc_, "box_bcc_edit", "", "label_number_bcc", "label_number_bcc");
  for (const Row& row : rows_) {
    row.edit->AttachResize([this](const EventArgs&) {
      // Posted, as ShowCounts changes what is visible and could cause another resize within this
      // one. The weak callback drops the task if the rows are gone by then.
      if (folded_) shared::PostTaskToMain(ToWeakCallback([this] { ShowCounts(); }));
      return true;
    });
    if (!row.buttons) continue;
    for (const EventType type : {kEventMouseEnter, kEventMouseLeave}) {
      row.row->AttachBubbledEvent(type, [this](const EventArgs&) {
        OnHover();
        return true;
      });
    }
    // The keys lead to them as well.
    for (const EventType type : {kEventSetFocus, kEventKillFocus}) {
      row.buttons->AttachBubbledEvent(type, [this, type](const EventArgs&) {
        // When the focus leaves the buttons, they stay as long as the pointer is there.
        if (folded_) ShowButtons(type == kEventSetFocus || IsHovered(), true);
        return true;
      });
    }
  }
}

void RecipientRows::Unfold() {
  constexpr int kNoLimit = 9999;
  // Stopped even if nothing is folded, else a pending timer could still fold the rows.
  newcomers_.Stop();
  if (!std::exchange(folded_, false)) return;
  for (const Row& row : rows_) {
    row.edit->SetMaxHeight(kNoLimit);
    row.count->SetVisible(false);
  }
  ShowButtons(true, false);
}

// Whoever comes in while they are folded should be seen for a moment.
void RecipientRows::UnfoldContactEdit(RichEdit*) {
  constexpr int64_t kSeenMs = 2000;
  if (!folded_) return;
  // Unfold stops the timer, so it has to be started afterwards. Whoever comes in during these two
  // seconds does not prolong them, as the rows are no longer folded.
  Unfold();
  newcomers_.Start(kSeenMs, [this] { FoldAtOnce(); });
}

void RecipientRows::Fold() {
  // A running timer folds by itself; folding now would cut short the time for newcomers.
  if (!newcomers_.IsRunning()) FoldAtOnce();
}

void RecipientRows::FoldAtOnce() {
  constexpr int kLine = 24;
  constexpr int64_t kPatienceMs = 100;
  // With the focus or a menu here it gives up without another try; with the left button held it
  // tries again every 100 ms.
  if (HasFocus() || menu_shown_) return;
  // What is below would move away from under the pointer.
  if (platform::IsHeld(platform::Button::kLeft)) return newcomers_.Start(kPatienceMs, [this] { FoldAtOnce(); });
  newcomers_.Stop();
  HideEmptyRows();
  if (std::exchange(folded_, true)) return;
  for (const Row& row : rows_) row.edit->SetMaxHeight(kLine);
  ShowButtons(IsHovered(), false);
  ShowCounts();
}

void RecipientRows::ShowCounts() {
  if (!folded_) return;
  for (const Row& row : rows_) {
    int room = row.edit->GetWidth();
    if (room == 0) continue;  // it was not placed yet
    // The number of Cc or Bcc takes its width from the edit, so that is added back. With an edit
    // of 230 beside a number of 60 and a margin of 10 the room is 300: contacts of 280 fit once
    // the number is hidden.
    if (!row.buttons && row.count->IsVisible()) room += row.count->GetWidth() + row.count->GetMargin().left;
    const bool fits = contacts_.GetContactsWidth(row.edit) <= room;
    if (!fits) {
      const int count = contacts_.GetContactCount(row.edit);
      row.count_text->SetAttribute("text", FormatString(GetStringById("STRID_MAIL_WRITE_CONTACT_NUMBER"), count));
    }
    row.count->SetVisible(!fits);
  }
}

// The buttons of a folded row are there when the pointer rests on it, in the place of the number.

bool RecipientRows::IsHovered() const {
  for (const Control* control = window_->GetHoverControl(); control; control = control->GetParent()) {
    if (control == rows_[0].row || control == rows_[1].row) return true;
  }
  return false;
}

void RecipientRows::OnHover() {
  constexpr int64_t kEnterMs = 100, kLeaveMs = 80;
  if (!folded_) return;
  const bool hovered = IsHovered();
  if (hovered) EnableButtons(true);  // who knows their place need not wait
  // The pointer is asked for again when the time is up, so a short trip out of the row and back
  // does not hide the buttons.
  hover_.Start(hovered ? kEnterMs : kLeaveMs, [this] {
    if (folded_) ShowButtons(IsHovered(), true);
  });
}

void RecipientRows::EnableButtons(bool enabled) {
  for (const Row& row : rows_) {
    for (int i = 0; row.buttons && i < row.buttons->GetCount(); ++i) {
      row.buttons->GetItemAt(i)->SetMouseEnabled(enabled);
    }
  }
}

void RecipientRows::ShowButtons(bool shown, bool fades) {
  constexpr int kOpaque = 255, kStep = 20;
  const bool changes = std::exchange(buttons_shown_, shown) != shown;
  // A fade to the same state would start over from the other end. Without fading the values are
  // set anyway, which also ends a fade that is under way.
  if (!changes && fades) return;
  EnableButtons(shown);
  fade_.Stop();
  if (!fades) return SetButtonsAlpha(shown ? kOpaque : 0);
  // The value runs upwards in both directions: when hiding, 100 gives the buttons 155 and the
  // number 100.
  fade_.Start(
      0, kOpaque, [=, this](int value) { SetButtonsAlpha(shown ? value : kOpaque - value); }, kStep);
}

void RecipientRows::SetButtonsAlpha(int alpha) {
  for (const Row& row : rows_) {
    // The number of a row without buttons is left opaque, as nothing takes its place.
    if (!row.buttons) continue;
    row.buttons->SetAlpha(alpha);
    row.count->SetAlpha(255 - alpha);
  }
}

}  // namespace ui
