#pragma once

#include <cstdint>
#include <string>

#include "platform/window/geometry.h"

namespace platform {

class OfferedData;

using WindowId = uint32_t;  // 0: none. Never given twice, so an old number does no harm

struct Modifiers {
  bool ctrl = false, shift = false, alt = false;
  friend bool operator==(const Modifiers&, const Modifiers&) = default;
};

// Letters and digits are their upper-case ASCII codes. The same numbers as keyCode in web pages and in stored
// shortcuts; keys without a name here, such as 190 for the full stop, have those of keyCode too.
enum Key : int {
  kKeyBackspace = 8,
  kKeyTab = 9,
  kKeyReturn = 13,
  kKeyShift = 16,
  kKeyCtrl = 17,
  kKeyAlt = 18,
  kKeyCapsLock = 20,
  kKeyEscape = 27,
  kKeySpace = 32,
  kKeyPageUp = 33,
  kKeyPageDown = 34,
  kKeyEnd = 35,
  kKeyHome = 36,
  kKeyLeft = 37,
  kKeyUp = 38,
  kKeyRight = 39,
  kKeyDown = 40,
  kKeyInsert = 45,
  kKeyDelete = 46,
  kKeyMenu = 93,
  kKeyNumpad0 = 96,
  kKeyF1 = 112,
  kKeyF12 = 123,
  kKeyNumLock = 144,
  kKeyProcess = 229  // taken by the input method
};

struct KeyEvent {
  bool down = true;
  int key = 0;
  Modifiers modifiers;
  bool repeated = false;
};

// Typed, or the result of a composition.
struct TextEvent {
  std::string text;
  // What an input method corrects with it: so many UTF-16 units, from there, counted from the caret.
  int replaced_from = 0, replaced = 0;
};

// What an input method looks at to correct it.
struct TextAround {
  std::string before, selected, behind;
};

// What the input method shows so far.
struct CompositionEvent {
  std::string text;  // "": ended
  int caret = 0;     // UTF-16 units
};

enum class Button { kNone, kLeft, kRight, kMiddle };

// What a place of the window is for.
enum class HitArea {
  kClient = 1,
  kCaption = 2,
  kLeft = 10,
  kRight,
  kTop,
  kTopLeft,
  kTopRight,
  kBottom,
  kBottomLeft,
  kBottomRight
};

struct PointerEvent {
  enum Type { kMove, kDown, kUp, kDoubleClick, kLeave } type = kMove;  // kDoubleClick in place of the second kDown
  Button button = Button::kNone;                                       // that went down or up
  bool left_held = false, right_held = false;
  Point position, screen;  // position: in the window
  Modifiers modifiers;
  HitArea area = HitArea::kClient;
};

struct WheelEvent {
  int delta = 0;  // 120 a notch, above 0 away from the user; touch pads send small ones
  Point position, screen;
  Modifiers modifiers;
};

// A finger drags the content.
struct PanEvent {
  Point position, movement;  // movement since the event before; 0, 0 at the start
};

enum class DropEffect { kNone = 0, kCopy = 1, kMove = 2 };

struct DragEvent {
  const OfferedData* data = nullptr;
  Point position, screen;
  Modifiers modifiers;
};

enum class WindowState { kNormal, kMinimized, kMaximized };

}  // namespace platform
