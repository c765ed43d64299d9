#pragma once

#include <functional>
#include <string>

#include "platform/window/events.h"
#include "platform/window/offered_data.h"

// Events that travel the way of real ones, and a picture of the result. Each returns when tasks and windows rest.
namespace platform::testing {

void Settle();  // only waits for that
void Move(WindowId id, Point position);
void Click(WindowId id, Point position, Button button = Button::kLeft, Modifiers modifiers = {});
void DoubleClick(WindowId id, Point position);
void TripleClick(WindowId id, Point position);
void Hold(WindowId id, Point position, const std::function<void()>& meanwhile);  // a pressed button, then released
void Drag(WindowId id, Point from, Point to);
void Pan(WindowId id, Point from, Point to);                         // with a finger
void DragOver(WindowId id, Point position, const DataObject& data);  // in and out again
DropEffect Drop(WindowId id, Point position, const DataObject& data);
void Wheel(WindowId id, Point position, int delta);
void Press(int key, Modifiers modifiers = {});  // to what has the focus
void Type(const std::string& text);
void Correct(int from, int length, const std::string& text);        // what an input method does to typed text
void Compose(const std::string& steps, const std::string& result);  // one character of `steps` after the other
bool TakesCompositions();                                           // else an input method leaves the keys as they are
int CountRefusals(const std::function<void()>& meanwhile);          // how often an input method hears that it does not
void Close(WindowId id);                                            // as the desktop asks for it
ImagePtr Grab(WindowId id);                                         // with the views in it
void SetDpi(int dpi);                                               // open windows hear OnScale

}  // namespace platform::testing
