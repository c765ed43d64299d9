#include "platform/window/text_rows.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextLayout>
#include <algorithm>
#include <climits>
#include <cmath>

#include "platform/window/narrow_marks.h"
#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

// Room offered to a line when the width is 0. LayOut then shrinks the line to its natural width.
constexpr double kEndless = 1'000'000;
// Both are stored in the character format of an object, so they stay with its character when the
// document moves or restores it.
constexpr int kObjectId = QTextFormat::UserProperty + 1, kObjectSize = QTextFormat::UserProperty + 2;

// A layout counts the text of the input method, which is no part of the document.
int ToLayout(const QTextBlock& block, int position, int shift) {
  // With 3 composed units at 5 in a block that starts at 100, position 103 gives 3 and 106 gives
  // 9. Position 105 is where the composition stands: shift 2 gives 7, inside it, and a huge shift
  // gives 8, just behind it.
  const QTextLayout& layout = *block.layout();
  const int inside = position - block.position(), composed = layout.preeditAreaPosition();
  if (layout.preeditAreaText().isEmpty() || inside < composed) return inside;
  const int length = static_cast<int>(layout.preeditAreaText().size());
  return inside + (inside == composed ? std::min(shift, length) : length);
}

// Without objects: they show by themselves that they are selected.
QList<QTextLayout::FormatRange> GetSelectedText(const QTextBlock& block, const TextRows::SelectedRange& selection) {
  QList<QTextLayout::FormatRange> ranges;
  QTextLayout::FormatRange range;
  range.format.setForeground(QColor::fromRgba(selection.text_color));
  const QString text = block.text();
  const int end = std::min(selection.to - block.position(), static_cast<int>(text.size()));
  // Each turn takes the letters up to the next object and steps over it. With an object at 2 and a
  // selection from 1 to 5, the ranges are 1 to 2 and 3 to 5. Where an object stands at i the
  // length is 0 and no range is added.
  for (int i = std::max(selection.from - block.position(), 0); i < end; i = range.start + range.length + 1) {
    range.start = i;
    const qsizetype object = text.indexOf(QChar::ObjectReplacementCharacter, i);
    range.length = (object < 0 ? end : std::min(end, static_cast<int>(object))) - i;
    if (range.length > 0) ranges.push_back(range);
  }
  return ranges;
}

// The way back from ToLayout. With 3 composed units at 5, the layout places 5 to 8 all give 5, and
// 9 gives 6.
int ToDocument(const QTextBlock& block, int inside) {
  const QTextLayout& layout = *block.layout();
  const int composed = layout.preeditAreaPosition(), length = static_cast<int>(layout.preeditAreaText().size());
  if (length && inside > composed) inside = std::max(composed, inside - length);
  return block.position() + inside;
}

// In each of its lines the end of such a word would be looked for again.
bool HasEndlessWord(const QString& text) {
  constexpr int kEndlessWord = 10'000;
  int length = 0;
  // A blank sets the count back to 0, so only an unbroken run of 10,001 units is found, not a long
  // text of short words.
  return std::ranges::any_of(text, [&](QChar c) { return (length = c.isSpace() ? 0 : length + 1) > kEndlessWord; });
}

// Newer versions of Qt take objects for letters unless somebody is named who handles them. The layout itself does.
class ObjectHandler final : public QObject, public QTextObjectInterface {
  Q_OBJECT
  Q_INTERFACES(QTextObjectInterface)

 public:
  // Empty, because resizeInlineObject sets the size of an object.
  QSizeF intrinsicSize(QTextDocument*, int, const QTextFormat&) override { return {}; }
  void drawObject(QPainter*, const QRectF&, QTextDocument*, int, const QTextFormat&) override {}
};

}  // namespace

// Holds the rows as a cache over the lines that Qt keeps in each block. A block without lines is
// one that has to be laid out, and is_current_ tells whether rows_ and size_ still fit the
// document.
class TextRows::Layout final : public QAbstractTextDocumentLayout {
 public:
  explicit Layout(QTextDocument* document) : QAbstractTextDocumentLayout(document) {
    // The type must be the one that InsertObject gives its format.
    registerHandler(QTextFormat::UserObject, &object_handler_);
  }

  void SetFont(const FontPtr& font) {
    font_ = font;
    // Letters take the document's font, row heights and marks take font_, so both change together.
    // The font must not be null.
    document()->setDefaultFont(ToQFont(*font));
    Forget();
  }
  void SetWidth(int width) {
    // The same width again keeps the lines, which spares a layout of the whole text.
    if (std::exchange(width_, width) != width) Forget();
  }
  void SetAlign(uint32_t flags) {
    // Centre wins if both flags are set.
    align_ = flags & kTextCenter ? Qt::AlignHCenter : flags & kTextRight ? Qt::AlignRight : Qt::AlignLeft;
    Forget();
  }
  void SetWrap(bool on) {
    if (std::exchange(wrap_, on) != on) Forget();
  }
  int width() const { return width_; }

  void Update();
  const std::vector<Row>& rows() const { return rows_; }
  Size size() const { return size_; }
  QTextLine FindLine(int position, int shift, int* inside, const Row** row);
  void Paint(Canvas* canvas, const Rect& part, uint32_t color, const SelectedRange& selection, const DrawObject& draw);

  // What the document asks of its layout.
  void draw(QPainter*, const PaintContext&) override {}  // Paint does it
  int hitTest(const QPointF&, Qt::HitTestAccuracy) const override { return -1; }
  int pageCount() const override { return 1; }
  QSizeF documentSize() const override { return QSizeF(size_.width, size_.height); }
  QRectF frameBoundingRect(QTextFrame*) const override { return QRectF(QPointF(), documentSize()); }
  // A text cursor calls this before it looks for the line above or below.
  QRectF blockBoundingRect(const QTextBlock& block) const override {
    // Qt declares this function const, but the lines may have been dropped since the last Update,
    // and without them the rectangle would be empty.
    const_cast<Layout*>(this)->Update();
    return block.isValid() ? block.layout()->boundingRect() : QRectF();
  }

 protected:
  void documentChanged(int from, int removed, int added) override;
  void resizeInlineObject(QTextInlineObject item, int position, const QTextFormat& format) override;
  void positionInlineObject(QTextInlineObject, int, const QTextFormat&) override {}
  void drawInlineObject(QPainter* painter, const QRectF& rect, QTextInlineObject, int position,
                        const QTextFormat& format) override;

 private:
  void FormatNewMarks();
  // Reports the whole text as new, so that every block loses its lines.
  void Forget() { documentChanged(0, 0, document()->characterCount()); }
  void LayOut(const QTextBlock& block, QTextOption option) const;
  void AddRows(const QTextBlock& block);
  void PaintGround(Canvas* canvas, const Row& row, const SelectedRange& selection);

  ObjectHandler object_handler_;
  FontPtr font_ = GetFont({});
  int width_ = 0;
  Qt::AlignmentFlag align_ = Qt::AlignLeft;
  bool wrap_ = false;

  bool is_current_ = false;
  // One for each line, sorted by position and from top to bottom; FindLine searches by that order.
  std::vector<Row> rows_;
  // While Update runs, the height is also the top of the next row block.
  Size size_;

  // While Paint runs.
  const DrawObject* draw_object_ = nullptr;
  // Kept for drawInlineObject, which Qt calls without a selection.
  SelectedRange selection_;
};

void TextRows::Layout::documentChanged(int from, int removed, int added) {
  // Rows are dropped as a whole even for a small edit, since everything below may move.
  is_current_ = false;
  const QTextBlock end = document()->findBlock(from + added);
  for (QTextBlock block = document()->findBlock(from); block.isValid(); block = block.next()) {
    block.layout()->clearLayout();
    // Tested after clearing, so the block where the new text ends is included. For one letter
    // added at 4 in "ab\ncd\nef", both ends lie in the second block and only that one is cleared.
    if (block == end) break;
  }
}

// Lays out the blocks that have no lines, new and changed ones; the others only move.
void TextRows::Layout::Update() {
  if (is_current_) return;
  FormatNewMarks();
  // Must come after FormatNewMarks: its edit block ends in documentChanged, which sets this to
  // false again.
  is_current_ = true;
  // AlignAbsolute keeps left at the left in text that is written from right to left.
  QTextOption option(align_ | Qt::AlignAbsolute);
  option.setTextDirection(Qt::LayoutDirectionAuto);  // as each line is written
  option.setWrapMode(wrap_ && width_ ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::NoWrap);
  // Blanks at the end then count in the natural width, so the size grows as they are typed.
  if (!wrap_) option.setFlags(QTextOption::IncludeTrailingSpaces);
  rows_.clear();
  size_ = {};
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    if (block.layout()->lineCount() == 0) LayOut(block, option);
    // Unchanged blocks need this too, as their top and their positions depend on what stands
    // before them.
    AddRows(block);
  }
}

// The font of marks is a format of the layout, not of the document: who undoes or copies does not meet it.
void TextRows::Layout::FormatNewMarks() {
  std::vector<std::pair<QTextLayout*, QString>> changed;
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    QTextLayout* const layout = block.layout();
    // Lines exist only if nothing has changed since the marks were last looked at.
    if (layout->lineCount() > 0) continue;
    QString text = block.text();
    // The composed text is put in its place, because the formats of a layout count it as well.
    if (!layout->preeditAreaText().isEmpty()) text.insert(layout->preeditAreaPosition(), layout->preeditAreaText());
    if (!AreMarksFormatted(text, *font_, *layout)) changed.emplace_back(layout, std::move(text));
  }
  // Without this an empty edit block would be opened at each Update.
  if (changed.empty()) return;
  QTextCursor edit(document());
  edit.beginEditBlock();
  for (const auto& [layout, text] : changed) FormatMarks(text, *font_, layout);
  edit.endEditBlock();  // tells documentChanged, which else would hear of it with the next letter
}

void TextRows::Layout::LayOut(const QTextBlock& block, QTextOption option) const {
  // The option is a copy, so only this block is broken at any letter.
  if (wrap_ && width_ && HasEndlessWord(block.text())) option.setWrapMode(QTextOption::WrapAnywhere);
  QTextLayout* const layout = block.layout();
  layout->setTextOption(option);
  layout->beginLayout();
  for (QTextLine line = layout->createLine(); line.isValid(); line = layout->createLine()) {
    // In a room of 200 a line of 150 keeps the 200, within which it is aligned. An unwrapped line
    // of 230.4 gets 231, and in an endless room a line of 150.4 gets 151.
    line.setLineWidth(width_ ? width_ : kEndless);
    // What is longer than the room starts at its left edge, however it is aligned; and so does all in an endless room.
    if (!width_ || line.naturalTextWidth() > width_) line.setLineWidth(std::ceil(line.naturalTextWidth()));
  }
  layout->endLayout();
}

void TextRows::Layout::AddRows(const QTextBlock& block) {
  QTextLayout* const layout = block.layout();
  const QString text = block.text();
  const int line_height = GetLineHeight(font_);
  // The height so far is that of the blocks above. Lines are placed relative to this point, and
  // Paint relies on it when it draws without an offset.
  layout->setPosition(QPointF(0, size_.height));
  double y = 0;
  for (int i = 0; i < layout->lineCount(); ++i) {
    QTextLine line = layout->lineAt(i);
    const int start = ToDocument(block, line.textStart());
    const int end = ToDocument(block, line.textStart() + line.textLength());
    double ascent = GetAscent(*font_), descent = line_height - ascent;
    // Only objects make a row higher: letters that another font fills in would let the lines jump.
    if (QStringView(text).mid(start - block.position(), end - start).contains(QChar::ObjectReplacementCharacter)) {
      ascent = std::max(ascent, std::ceil(line.ascent()));
      descent = std::max(descent, std::ceil(line.descent()));
    }
    // Qt puts the base line at the line's own ascent. If another font raises that to 18 where ours
    // has 15, the line starts 3 higher and its base line stays in place.
    line.setPosition(QPointF(0, y + ascent - std::round(line.ascent())));
    const int top = size_.height + static_cast<int>(y);
    y += ascent + descent;
    // A wrapped row ends where the next one starts, but the last row of a block ends before its
    // "\n". So "ab\ncd" gives 0 to 2 and 3 to 5, and GetPositionAt tells the two cases apart by
    // this.
    rows_.push_back({start, end, top, size_.height + static_cast<int>(y)});
    size_.width = std::max(size_.width, static_cast<int>(std::ceil(line.naturalTextWidth())));
  }
  size_.height += static_cast<int>(y);
}

void TextRows::Layout::resizeInlineObject(QTextInlineObject item, int, const QTextFormat& format) {
  const QSizeF size = format.property(kObjectSize).toSizeF();
  const int line_height = GetLineHeight(font_);
  // Its middle is that of the line, so that text in it stands on the same base line.
  const double descent = std::floor((size.height() - line_height) / 2) + line_height - GetAscent(*font_);
  // With a line height of 20 and an ascent of 15, an object 30 high gets descent 10 and ascent 20,
  // which is 5 more on either side. One 10 high gets 0 and 10 and leaves the row as it is.
  item.setWidth(size.width());
  item.setDescent(descent);
  item.setAscent(size.height() - descent);
}

void TextRows::Layout::drawInlineObject(QPainter* painter, const QRectF& place, QTextInlineObject, int position,
                                        const QTextFormat& format) {
  const QRect rect = place.toRect();
  // The callback draws in the middle of the layout's own drawing, so its changes to the painter
  // must not reach the letters that follow.
  painter->save();
  (*draw_object_)(format.property(kObjectId).toInt(),
                  {rect.left(), rect.top(), rect.left() + rect.width(), rect.top() + rect.height()},
                  selection_.from <= position && position < selection_.to);
  painter->restore();
}

// The row points into rows_, so it holds only until the next Update that builds them again.
QTextLine TextRows::Layout::FindLine(int position, int shift, int* inside, const Row** row) {
  Update();
  // The count includes the end of the last block: for "abc" it is 4, and 3 is the last place for a
  // caret.
  position = std::clamp(position, 0, document()->characterCount() - 1);
  const QTextBlock block = document()->findBlock(position);
  *inside = ToLayout(block, position, shift);
  const QTextLine line = block.layout()->lineForTextPosition(*inside);
  // Rows are sorted; of several that begin here (an empty one and the next) the line number tells which.
  auto found = std::lower_bound(rows_.begin(), rows_.end(), block.position(),
                                [](const Row& row, int start) { return row.start < start; });
  *row = &*(found + line.lineNumber());
  return line;
}

void TextRows::Layout::Paint(Canvas* canvas, const Rect& part, uint32_t color, const SelectedRange& selection,
                             const DrawObject& draw) {
  Update();
  draw_object_ = &draw;
  selection_ = selection;
  // Grounds come first, as the text is drawn over them.
  for (const Row& row : rows_) {
    if (row.bottom > part.top && row.top < part.bottom) PaintGround(canvas, row, selection);
  }
  const QRectF clip(part.left, part.top, part.width(), part.height());
  for (QTextBlock block = document()->begin(); block.isValid(); block = block.next()) {
    const QTextLayout& layout = *block.layout();
    if (layout.position().y() >= part.bottom) break;
    // A block reaches down to the top of the next one, so this one lies wholly above the part.
    if (block.next().isValid() && block.next().layout()->position().y() <= part.top) continue;
    canvas->painter()->setPen(QColor::fromRgba(color));
    layout.draw(canvas->painter(), QPointF(), GetSelectedText(block, selection), clip);
  }
  // The callback belongs to the caller and is borrowed only for this call.
  draw_object_ = nullptr;
}

// Letter by letter: in a line with both directions of writing a selection has several pieces.
void TextRows::Layout::PaintGround(Canvas* canvas, const Row& row, const SelectedRange& selection) {
  const int from = std::max(row.start, selection.from), to = std::min(row.end, selection.to);
  if (from >= to) return;
  const QTextBlock block = document()->findBlock(row.start);
  const QTextLine line = block.layout()->lineForTextPosition(row.start - block.position());
  const QString text = block.text();
  Rect piece;
  for (int i = from; i < to; ++i) {
    const int inside = i - block.position();
    if (text[inside] == QChar::ObjectReplacementCharacter) continue;
    // In writing from right to left the second edge is the smaller one.
    const int a = qRound(line.cursorToX(inside)), b = qRound(line.cursorToX(inside + 1));
    const Rect letter = {std::min(a, b), row.top, std::max(a, b), row.bottom};
    // Letters that touch are joined into one rectangle: 10 to 18 and 18 to 25 become 10 to 25. If
    // the next is 60 to 68, the first piece is filled and a new one begins.
    if (!piece.empty() && letter.left != piece.right && letter.right != piece.left) {
      canvas->FillRect(std::exchange(piece, {}), selection.ground);
    }
    piece = Unite(piece, letter);
  }
  if (!piece.empty()) canvas->FillRect(piece, selection.ground);
}

TextRows::TextRows(QTextDocument* document) : layout_(new Layout(document)) {
  // The document owns the layout from here on and deletes it, so the rows must not be used after
  // the document is gone.
  document->setDocumentLayout(layout_);
}
void TextRows::SetFont(const FontPtr& font) {
  layout_->SetFont(font);
}
void TextRows::SetWidth(int width) {
  layout_->SetWidth(width);
}
void TextRows::SetAlign(uint32_t flags) {
  layout_->SetAlign(flags);
}
void TextRows::SetWrap(bool on) {
  layout_->SetWrap(on);
}

Size TextRows::GetSize() {
  layout_->Update();
  return layout_->size();
}

Size TextRows::GetSizeAt(int width) {
  const int own = layout_->width();
  layout_->SetWidth(width);
  const Size size = GetSize();
  // Puts the real width back. If it differs, the lines are dropped a second time and the next
  // question lays the text out again.
  layout_->SetWidth(own);
  return size;
}

// The reference shows other rows after the next edit or change of looks, since the same vector is
// filled again.
const std::vector<TextRows::Row>& TextRows::GetRows() {
  layout_->Update();
  return layout_->rows();
}

Rect TextRows::GetCaret(int position, int shift) {
  int inside = 0;
  const Row* row = nullptr;
  const int x = qRound(layout_->FindLine(position, shift, &inside, &row).cursorToX(inside));
  return {x, row->top, x + 1, row->bottom};
}

Rect TextRows::GetCharacter(int position) {
  int inside = 0;
  const Row* row = nullptr;
  // The largest shift goes past the composed text, to the letter of the document that follows it.
  const QTextLine line = layout_->FindLine(position, INT_MAX, &inside, &row);
  const int a = qRound(line.cursorToX(inside));
  // At the end of a row no letter follows, so both edges are equal and the next line makes the
  // rectangle one pixel wide.
  const int b = position < row->end ? qRound(line.cursorToX(inside + 1)) : a;
  return {std::min(a, b), row->top, std::max({a, b, std::min(a, b) + 1}), row->bottom};
}

int TextRows::GetPositionAt(Point point) {
  const std::vector<Row>& rows = GetRows();
  auto row = std::find_if(rows.begin(), rows.end(), [&](const Row& each) { return point.y < each.bottom; });
  // Below the text the last row counts. There is one to step back to, as even an empty document
  // has a block with a line.
  if (row == rows.end()) --row;
  const QTextBlock block = layout_->document()->findBlock(row->start);
  // Goes back to the first row of the block, because Qt numbers lines within their block.
  auto first = row;
  while (first != rows.begin() && (first - 1)->start >= block.position()) --first;
  const QTextLine line = block.layout()->lineAt(static_cast<int>(row - first));
  const int position = ToDocument(block, line.xToCursor(point.x));
  // The end of a line that goes on below is the beginning of the next one.
  const bool goes_on = row + 1 != rows.end() && (row + 1)->start == row->end;
  // With rows 0 to 6 and 6 to 11, a point right of the first row gives 6, where the caret would
  // show in the second row, so 5 is returned. An empty row keeps its position, since one less
  // would lie outside it.
  return goes_on && position == row->end && row->end > row->start ? position - 1 : position;
}

void TextRows::Paint(Canvas* canvas, const Rect& part, uint32_t color, const SelectedRange& selection,
                     const DrawObject& draw) {
  layout_->Paint(canvas, part, color, selection, draw);
}

void TextRows::InsertObject(QTextCursor* cursor, int id, Size size) {
  QTextCharFormat format;
  format.setObjectType(QTextFormat::UserObject);
  format.setProperty(kObjectId, id);
  format.setProperty(kObjectSize, QSizeF(size.width, size.height));
  // Takes the place of what the cursor has selected, as a single unit of text.
  cursor->insertText(QString(QChar::ObjectReplacementCharacter), format);
}

// By fragments: a cursor would look for its place in the line each time, which takes as long as the line.
std::vector<std::pair<int, int>> TextRows::GetObjects(const QTextDocument& document) {
  std::vector<std::pair<int, int>> objects;
  for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
    for (auto piece = block.begin(); !piece.atEnd(); ++piece) {
      // Text without the property gives 0, which is why no object may have that id.
      const int id = piece.fragment().charFormat().property(kObjectId).toInt();
      const QString text = id ? piece.fragment().text() : QString();
      // Equal objects side by side share a format and thus a fragment: two with id 7 from position
      // 4 on give 4 and 5.
      for (int i = 0; i < text.size(); ++i) {
        if (text[i] == QChar::ObjectReplacementCharacter) objects.emplace_back(piece.fragment().position() + i, id);
      }
    }
  }
  return objects;
}

}  // namespace platform

#include "text_rows.moc"
