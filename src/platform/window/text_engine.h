#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "platform/window/canvas.h"
#include "platform/window/events.h"
#include "platform/window/font.h"
#include "platform/window/geometry.h"

namespace platform {

class TextEngineClient {
 public:
  virtual ~TextEngineClient() = default;
  virtual void OnTextChanged() {}
  virtual void OnSelectionChanged() {}
  virtual void OnCaretMoved(const Rect& caret) {}
  virtual void OnContentSize(Size size) {}
  virtual void OnInvalidate(const Rect& rect) {}
  virtual void DrawObject(int id, Canvas* canvas, const Rect& rect, bool selected) {}
};

// Text that is edited without a window. Positions count UTF-16 units; an object is one; a line end is "\n".
class TextEngine {
 public:
  explicit TextEngine(TextEngineClient* client);
  ~TextEngine();
  void SetFont(const FontPtr& font);
  void SetColor(uint32_t color);
  void SetSelectionColors(uint32_t text, uint32_t ground);
  void SetAlign(uint32_t flags);  // kTextCenter, kTextRight
  void SetMultiLine(bool on);
  void SetWrap(bool on);
  void SetReadOnly(bool on);
  void SetPasswordCharacter(const std::string& character);  // "": shown. With one: nothing is copied or cut
  void SetMaxLength(int units);

  void SetWidth(int width);
  Size GetNaturalSize(int width);  // 0: as wide as the longest line

  std::string GetText() const;  // objects are left out
  std::string GetRange(int from, int to) const;
  int length() const;
  void SetText(const std::string& text);                 // forgets undo; cut at the limit
  void GetSelection(int* from, int* to) const;           // equal: the caret
  void SetSelection(int from, int to);                   // to -1: the end
  void Replace(const std::string& text, bool undoable);  // the selection
  void SetRangeColor(int from, int to, uint32_t color);
  void InsertObject(int id, Size size);                 // in place of the selection
  int GetObject(int position) const;                    // its id; 0 none
  std::vector<std::pair<int, int>> GetObjects() const;  // position and id, in order
  int GetPositionAt(Point point) const;
  Rect GetCharacterRect(int position) const;
  int line_count() const;
  std::string GetLine(int line) const;

  void Copy();
  void Cut();
  void Paste();  // plain text
  void Undo();
  void Redo();

  // True: taken. Points are relative to the text.
  bool OnPointer(const PointerEvent& event);
  bool OnKey(const KeyEvent& event);
  bool OnText(const TextEvent& event);
  bool OnComposition(const CompositionEvent& event);
  void Paint(Canvas* canvas, const Rect& view, Point scroll);  // without caret and ground
};

}  // namespace platform
