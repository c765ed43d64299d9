/*
 * Turns input on a contact row into click and menu events of its window, and gives a cut name a
 * tip.
 */
#include "ui/utils/contact_list_row.h"

#include "ui/framework/render.h"
#include "ui/framework/window.h"

namespace ui {

bool ContactListRow::Activate() {
  return IsActivatable() && GetWindow()->SendEvent(this, kEventClick);
}

void ContactListRow::HandleMessage(const EventArgs& args) {
  if (args.type == kEventMouseEnter) {
    const Label* const label = GetNameLabel();
    const int width =
        MeasureText(label->GetText(), GetWindow()->GetFont(label->GetFont()), platform::kTextSingleLine).width;
    // Measured whenever the mouse enters, as the width may have changed; "" removes a tip that is
    // no longer needed.
    SetToolTipText(width > label->GetWidth() ? label->GetText() : "");
  }
  if (args.type == kEventContextMenu) {
    GetWindow()->SendEvent(this, kEventMenu);
  } else {
    OptionBox::HandleMessage(args);
  }
}

}  // namespace ui
