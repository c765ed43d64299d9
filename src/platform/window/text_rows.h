#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/window/canvas.h"
#include "platform/window/font.h"
#include "platform/window/geometry.h"

class QTextCursor;
class QTextDocument;

namespace platform {

// Where the letters and objects of a document lie: in rows from the top, as high as a line of its font, or as the
// highest object in them. Each question brings the rows up to date first. Positions count UTF-16 units.
class TextRows {
 public:
  struct Row {
    int start = 0, end = 0;  // without its line end
    int top = 0, bottom = 0;
  };
  struct SelectedRange {
    int from = 0, to = 0;
    uint32_t text_color = 0, ground = 0;
  };
  using DrawObject = std::function<void(int id, const Rect& rect, bool selected)>;

  explicit TextRows(QTextDocument* document);  // for as long as the document lives
  void SetFont(const FontPtr& font);
  void SetWidth(int width);  // 0: endless
  void SetAlign(uint32_t flags);
  void SetWrap(bool on);

  Size GetSize();
  Size GetSizeAt(int width);  // as if it had this width
  const std::vector<Row>& GetRows();
  // `shift`: the caret's place in the text of the input method, when that stands at `position`.
  Rect GetCaret(int position, int shift = 0);
  Rect GetCharacter(int position);
  int GetPositionAt(Point point);
  void Paint(Canvas* canvas, const Rect& part, uint32_t color, const SelectedRange& selection, const DrawObject& draw);

  // An object is one character of the document.
  static void InsertObject(QTextCursor* cursor, int id, Size size);
  static std::vector<std::pair<int, int>> GetObjects(const QTextDocument& document);  // position and id, in order

 private:
  class Layout;
  Layout* const layout_;  // the document's
};

}  // namespace platform
