#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/window/canvas.h"
#include "platform/window/events.h"
#include "platform/window/font.h"
#include "platform/window/geometry.h"

class QString;

namespace platform {

// Hears of a change when it is complete. Each function may use the engine, and may destroy it.
class TextEngineClient {
 public:
  virtual ~TextEngineClient() = default;
  virtual void OnTextChanged() {}
  virtual void OnSelectionChanged() {}
  virtual void OnCaretMoved(const Rect& caret) {}  // one pixel wide
  virtual void OnContentSize(Size size) {}
  virtual void OnInvalidate(const Rect& rect) {}
  virtual void DrawObject(int id, Canvas* canvas, const Rect& rect, bool selected) {}
};

// Text that is edited without a window. Positions count UTF-16 units; an object is one; a line end is "\n". Rectangles
// and points are relative to the text. UI thread.
class TextEngine {
 public:
  explicit TextEngine(TextEngineClient* client);
  ~TextEngine();

  // Looks and rules.
  void SetFont(const FontPtr& font);
  void SetColor(uint32_t color);
  void SetSelectionColors(uint32_t text, uint32_t ground);
  void SetAlign(uint32_t flags);                            // kTextCenter, kTextRight
  void SetMultiLine(bool on);                               // off at first: line ends become blanks
  void SetWrap(bool on);                                    // of several lines
  void SetReadOnly(bool on);                                // for the user
  void SetPasswordCharacter(const std::string& character);  // "": shown. With one: nothing is copied or cut
  void SetMaxLength(int units);                             // 0 or less: 32,767, as at first

  void SetWidth(int width);        // 0: endless
  Size GetNaturalSize(int width);  // 0: as wide as the longest line

  std::string GetText() const;  // objects are left out
  std::string GetRange(int from, int to) const;
  int length() const;
  void SetText(const std::string& text);                 // forgets undo; cut at the limit
  void GetSelection(int* from, int* to) const;           // equal: the caret
  void SetSelection(int from, int to);                   // to -1: the end
  void Replace(const std::string& text, bool undoable);  // the selection. Not undoable: forgets undo
  void SetRangeColor(int from, int to, uint32_t color);
  void InsertObject(int id, Size size) { InsertObjects({{id, size}}); }
  void InsertObjects(const std::vector<std::pair<int, Size>>& objects);  // in place of the selection; no id is 0
  int GetObject(int position) const;                                     // its id; 0 none
  std::vector<std::pair<int, int>> GetObjects() const;                   // position and id, in order
  int GetPositionAt(Point point) const;
  Rect GetCharacterRect(int position) const;
  int line_count() const;
  std::string GetLine(int line) const;

  void Copy();
  void Cut();
  void Paste();  // plain text
  void Undo();
  void Redo();

  // True: taken.
  bool OnPointer(const PointerEvent& event);
  bool OnKey(const KeyEvent& event);
  bool OnText(const TextEvent& event);
  bool OnComposition(const CompositionEvent& event);
  void Paint(Canvas* canvas, const Rect& view, Point scroll);  // without caret and ground

 private:
  struct State;
  enum Change { kSelection, kLook, kText };

  bool Insert(QString text);
  bool Correct(const QString& text, int from, int replaced);
  bool RemoveSelected();
  void ShowComposition(const QString& text, int caret);
  bool MoveByKey(const KeyEvent& event);
  bool DeleteByKey(const KeyEvent& event);
  bool CommandByKey(const KeyEvent& event);

  // Tells the client what is new. It may destroy the engine, so this is the last that a function does.
  void Notify(Change change);

  const std::unique_ptr<State> state_;
};

}  // namespace platform
