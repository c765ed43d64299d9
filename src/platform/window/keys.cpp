/*
 * Translates keys between Qt's events, the program's own key numbers and X11's codes and symbols,
 * and tells whether a text field has the focus. ToKeyEvent goes inwards through ToKey, which tries
 * keypad, named keys, character and at last the place. ToQtKey, GetScanCode and GetKeySymbol
 * search the same constant tables from the number.
 */
#include "platform/window/keys.h"

namespace platform {
namespace {

struct Named {
  int key;
  int qt;
  uint32_t symbol;
};
// The order counts where a number stands twice: a search by number takes the first row, so kKeyTab
// turns back into Key_Tab, not Key_Backtab.
constexpr Named kNamed[] = {
    {kKeyBackspace, Qt::Key_Backspace, 0xFF08},
    {kKeyTab, Qt::Key_Tab, 0xFF09},
    {kKeyTab, Qt::Key_Backtab, 0xFF09},
    {kKeyReturn, Qt::Key_Return, 0xFF0D},
    {kKeyReturn, Qt::Key_Enter, 0xFF0D},
    {kKeyShift, Qt::Key_Shift, 0xFFE1},
    {kKeyCtrl, Qt::Key_Control, 0xFFE3},
    {kKeyAlt, Qt::Key_Alt, 0xFFE9},
    {19, Qt::Key_Pause, 0xFF13},
    {kKeyCapsLock, Qt::Key_CapsLock, 0xFFE5},
    {kKeyEscape, Qt::Key_Escape, 0xFF1B},
    {kKeySpace, Qt::Key_Space, 0x20},
    {kKeyPageUp, Qt::Key_PageUp, 0xFF55},
    {kKeyPageDown, Qt::Key_PageDown, 0xFF56},
    {kKeyEnd, Qt::Key_End, 0xFF57},
    {kKeyHome, Qt::Key_Home, 0xFF50},
    {kKeyLeft, Qt::Key_Left, 0xFF51},
    {kKeyUp, Qt::Key_Up, 0xFF52},
    {kKeyRight, Qt::Key_Right, 0xFF53},
    {kKeyDown, Qt::Key_Down, 0xFF54},
    {44, Qt::Key_Print, 0xFF61},
    {kKeyInsert, Qt::Key_Insert, 0xFF63},
    {kKeyDelete, Qt::Key_Delete, 0xFFFF},
    {91, Qt::Key_Meta, 0xFFEB},
    {kKeyMenu, Qt::Key_Menu, 0xFF67},
    {kKeyNumLock, Qt::Key_NumLock, 0xFF7F},
    {145, Qt::Key_ScrollLock, 0xFF14},
};

// The main block of a US keyboard, from the left, as X11 numbers its places. A blank is no key of these rows.
struct Row {
  uint32_t first;
  std::string_view plain, shifted;
};
// Both strings of a row must be equally long, since an index found in one is used in the other. C
// has index 3 in the last row, so its place is 51 + 3 = 54.
constexpr Row kRows[] = {
    {10, "1234567890-=", "!@#$%^&*()_+"},
    {24, "QWERTYUIOP[]", "QWERTYUIOP{}"},
    {38, "ASDFGHJKL;'`", "ASDFGHJKL:\"~"},
    {51, "\\ZXCVBNM,./", "|ZXCVBNM<>?"},
};

int KeyOfCharacter(char plain) {
  constexpr std::pair<char, int> kPunctuation[] = {{';', 186},  {'=', 187}, {',', 188}, {'-', 189},
                                                   {'.', 190},  {'/', 191}, {'`', 192}, {'[', 219},
                                                   {'\\', 220}, {']', 221}, {'\'', 222}};
  for (const auto& [character, key] : kPunctuation) {
    if (character == plain) return key;
  }
  return plain;
}

int KeyAtPlace(uint32_t scan_code) {
  for (const Row& row : kRows) {
    if (scan_code >= row.first && scan_code < row.first + row.plain.size()) {
      return KeyOfCharacter(row.plain[scan_code - row.first]);
    }
  }
  return 0;
}

int KeyOfSymbol(int symbol) {
  for (const Row& row : kRows) {
    for (const std::string_view characters : {row.plain, row.shifted}) {
      // '?' has index 10 in the last shifted row, where the plain one has '/', so it gives 191.
      if (const size_t i = characters.find(char(symbol)); i != characters.npos) return KeyOfCharacter(row.plain[i]);
    }
  }
  return 0;
}

int ToKey(const QKeyEvent& event) {
  const int qt = event.key();
  const uint32_t place = event.nativeScanCode();
  // Qt gives keypad digits the same values as those of the main block, so this must come before
  // the other tests.
  if (event.modifiers() & Qt::KeypadModifier) {
    if (qt >= Qt::Key_0 && qt <= Qt::Key_9) return kKeyNumpad0 + qt - Qt::Key_0;
    if (qt >= '*' && qt <= '/') return 106 + qt - '*';
  }
  for (const Named& named : kNamed) {
    if (named.qt == qt) return named.key;
  }
  if (qt >= Qt::Key_F1 && qt <= Qt::Key_F24) return kKeyF1 + qt - Qt::Key_F1;
  // The letter goes before the place: A on a French keyboard lies at 24, where the US one has Q,
  // and stays A.
  if (qt >= 'A' && qt <= 'Z') return qt;
  const bool digit_row = place >= 10 && place < 20;  // French ones are typed with Shift
  // A German '-' at place 61 goes by its character and gives 189, not the 191 of the US '/'. A
  // Russian letter is above 0x80 and goes by its place.
  if (qt < 0x80 && !digit_row) return KeyOfSymbol(qt);
  return KeyAtPlace(place);
}

}  // namespace

Modifiers ToModifiers(int qt_flags) {
  return {(qt_flags & Qt::ControlModifier) != 0, (qt_flags & Qt::ShiftModifier) != 0,
          (qt_flags & Qt::AltModifier) != 0};
}

KeyEvent ToKeyEvent(const QKeyEvent& event, bool down) {
  KeyEvent result = {down, ToKey(event), ToModifiers(event.modifiers()), event.isAutoRepeat()};
  // Some displays count the key itself as held before it is down, others after.
  if (result.key == kKeyCtrl) result.modifiers.ctrl = down;
  if (result.key == kKeyShift) result.modifiers.shift = down;
  if (result.key == kKeyAlt) result.modifiers.alt = down;
  return result;
}

int ToQtKey(int key) {
  for (const Named& named : kNamed) {
    if (named.key == key) return named.qt;
  }
  if (key >= kKeyF1 && key < kKeyF1 + 24) return Qt::Key_F1 + key - kKeyF1;
  if (key >= kKeyNumpad0 && key < kKeyNumpad0 + 10) return Qt::Key_0 + key - kKeyNumpad0;
  for (const Row& row : kRows) {
    for (const char character : row.plain) {
      if (KeyOfCharacter(character) == key) return character;
    }
  }
  return 0;
}

uint32_t GetScanCode(int key) {
  for (const Row& row : kRows) {
    for (size_t i = 0; i < row.plain.size(); ++i) {
      if (KeyOfCharacter(row.plain[i]) == key) return row.first + i;
    }
  }
  return 0;
}

uint32_t GetKeySymbol(int key) {
  for (const Named& named : kNamed) {
    if (named.key == key) return named.symbol;
  }
  if (key >= kKeyF1 && key < kKeyF1 + 24) return 0xFFBE + key - kKeyF1;
  if (key >= kKeyNumpad0 && key < kKeyNumpad0 + 10) return 0xFFB0 + key - kKeyNumpad0;
  // Only characters of the main block or 0 are left here. X11 numbers them as ASCII does, and
  // letters become small: 65 gives 97, 187 gives 61.
  const int qt = ToQtKey(key);
  return qt >= 'A' && qt <= 'Z' ? qt - 'A' + 'a' : qt;
}

bool IsTextFieldFocused() {
  QInputMethodQueryEvent query(Qt::ImEnabled);
  QObject* const focused = QGuiApplication::focusObject();
  // sendEvent returns after the handler has run, so the answer can be read at once. Without a
  // focused object the result is false.
  return focused && QCoreApplication::sendEvent(focused, &query) && query.value(Qt::ImEnabled).toBool();
}

}  // namespace platform
