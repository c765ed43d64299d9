#pragma once

#include "platform/window/events.h"

class QWidget;

namespace platform {

// What `platform/web` needs to make a view a child of a window:
//
// - The view is a plain child widget, placed with setGeometry; the window paints around it. The window sees none of its
//   events: neither keys nor clicks nor wheel turns that the view leaves over. To the window, the pointer leaves when
//   it enters the view.
// - While the view (or a widget in it) has the focus, OnFocus(false) has told the window so; OnActivate counts both.
// - A disabled window keeps all input from its views, too, and leaves their looks alone.
QWidget* GetWidget(WindowId id);  // null: there is no such window

// A destroyed window waits for the loop to free its widget and what is in it. This does it at once, for the end of the
// browser engine, whose views go before their profiles.
void DeleteDestroyedWindows();

}  // namespace platform
