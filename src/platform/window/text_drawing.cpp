/*
 * Lays out UTF-8 text in lines, draws it into a rectangle and measures it. DrawText first cuts
 * very long text, then looks for a kept picture of it. If there is none, ArrangedText makes the
 * lines, shortens and places them, and the result is either kept as a picture or, when it is too
 * large or the painter does not allow it, drawn directly. MeasureText uses the same class but
 * never places the lines, so it gives the size before anything is shortened. Place has to run
 * before box, MakePicture and Draw.
 */
#include <QCoreApplication>
#include <QFontMetrics>
#include <QImage>
#include <QPainter>
#include <QTextLayout>
#include <QThread>
#include <cmath>
#include <ranges>

#include "platform/window/canvas.h"
#include "platform/window/kept_texts.h"
#include "platform/window/narrow_marks.h"
#include "platform/window/qt_canvas.h"

namespace platform {
namespace {

// A line width no text reaches. It does not push text aside, because lines are laid out from the
// left and moved only in Place.
constexpr double kEndless = 1'000'000;
// In pixels for either side. With four bytes for each pixel, one kept picture takes at most 1 MiB.
constexpr int kMostKeptSide = 512;
constexpr QChar kEllipsis(0x2026);

// The text in lines, as they lie in a space whose corner is 0, 0.
class ArrangedText {
 public:
  ArrangedText(std::string_view text, const FontPtr& font, uint32_t flags, Size room)
      : font_(font), flags_(flags), room_(room), layout_(Prepare(text), ToQFont(*font)) {
    // Absolute, because right-to-left text would otherwise go to the far end of an endless line.
    QTextOption option(Qt::AlignLeft | Qt::AlignAbsolute);
    option.setTextDirection(Qt::LayoutDirectionAuto);
    // A width of 0 means no limit: lines then break only where the text itself has an end of line.
    option.setWrapMode(is_single() || !room.width ? QTextOption::ManualWrap
                                                  : QTextOption::WrapAtWordBoundaryOrAnywhere);
    if (is_single()) option.setFlags(QTextOption::IncludeTrailingSpaces);
    layout_.setTextOption(option);
    layout_.setCacheEnabled(true);
    // Has to come before the lines are made, as formats can change the width of letters.
    FormatMarks(layout_.text(), *font, &layout_);
    MakeLines();
  }

  // Rounded up, so that a rectangle of the measured size holds the text: 41.2 becomes 42.
  Size size() const { return {static_cast<int>(std::ceil(widest_)), layout_.lineCount() * GetLineHeight(font_)}; }

  // Leaves out what does not fit, then puts each line where the flags want it.
  void Place() {
    // First, because it can change the number of lines and their widths, on which all places below
    // depend.
    ShortenToRoom();
    const int height = size().height, line_height = GetLineHeight(font_);
    int top = 0;
    if (flags_ & kTextVCenter) top = (room_.height - height) / 2;
    if (flags_ & kTextBottom) top = room_.height - height;
    // Three lines of 16 in a room of 40 would start at (40 - 48) / 2 = -4. Several lines start at
    // 0 instead, so that the first stays readable; a single line may stick out above and below.
    if (!is_single()) top = std::max(top, 0);
    for (int i = 0; i < layout_.lineCount(); ++i) {
      QTextLine line = layout_.lineAt(i);
      const double width = line.naturalTextWidth();
      int left = 0;
      if (flags_ & kTextCenter) left = static_cast<int>(std::floor((room_.width - width) / 2));
      if (flags_ & kTextRight) left = static_cast<int>(std::floor(room_.width - width));
      // Letters that another font fills in are higher; they must not move the base line.
      line.setPosition(QPointF(left, top + i * line_height + GetAscent(*font_) - std::round(line.ascent())));
      box_ |= QRect(left, top + i * line_height, static_cast<int>(std::ceil(width)), line_height);
    }
  }

  // All that may get ink: slanted and accented letters leave their line a little.
  QRect box() const {
    const int margin = GetLineHeight(font_) / 3;
    return box_.adjusted(-margin, -margin, margin, margin);
  }

  void Draw(QPainter* painter, QPoint position, uint32_t color) const {
    painter->setPen(QColor::fromRgba(color));
    layout_.draw(painter, position);
  }

  QImage MakePicture(const QRect& part, uint32_t color) const {
    // An empty part still gets one pixel, since a painter cannot work on an image without size.
    QImage picture(part.size().expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied);
    // A new QImage holds whatever was in its memory.
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    Draw(&painter, -part.topLeft(), color);
    return picture;
  }

 private:
  bool is_single() const { return flags_ & kTextSingleLine; }

  QString Prepare(std::string_view text) const {
    QString result = QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
    const QChar line_end(is_single() ? QChar(QChar::Space) : QChar(QChar::LineSeparator));
    // Pairs go first, or each would give two line ends. "a\r\nb\nc" becomes three lines, or "a b
    // c" when single.
    result.replace(QStringLiteral("\r\n"), QString(line_end));
    for (QChar& c : result) {
      if (c == u'\n' || c == u'\r' || c == QChar::LineSeparator || c == QChar::ParagraphSeparator) c = line_end;
    }
    return result.replace(u'\t', QStringLiteral("    "));
  }

  void MakeLines() {
    // Runs a second time after shortening, so the old width must not survive.
    widest_ = 0;
    layout_.beginLayout();
    for (QTextLine line = layout_.createLine(); line.isValid(); line = layout_.createLine()) {
      line.setLineWidth(is_single() || !room_.width ? kEndless : room_.width);
      widest_ = std::max(widest_, line.naturalTextWidth());
    }
    layout_.endLayout();
  }

  void ShortenToRoom() {
    const bool ellipsis = flags_ & kTextEllipsis;
    const int lines = layout_.lineCount();
    // Whole lines only, but at least one: a room of 50 with lines of 16 holds 3.
    const int fitting = is_single() ? 1 : std::max(1, room_.height / GetLineHeight(font_));
    const bool too_many = lines > fitting && (ellipsis || flags_ & kTextWholeLines);
    // Without the flags that ask for it nothing is cut here, and what is too much is left to the
    // clip.
    if (!too_many && !(ellipsis && widest_ > room_.width)) return;

    const QTextLine last = layout_.lineAt(std::min(lines, fitting) - 1);
    QString text = layout_.text().left(last.textStart());
    QString end = layout_.text().mid(last.textStart(), last.textLength());
    // Otherwise the dots would stand behind the line end, in a line of their own.
    if (end.endsWith(QChar::LineSeparator)) end.chop(1);
    if (ellipsis) {
      end = Elide(last, end, too_many);
      // Shorter now, its first word must not slip back into the line before.
      if (!text.isEmpty() && !text.endsWith(QChar::LineSeparator)) text += QChar::LineSeparator;
    }
    layout_.setText(text + end);
    // The formats belong to positions in the longer text and have to be made again.
    if (!layout_.formats().isEmpty()) {
      if (ellipsis) end.chop(1);  // the dots of a cut look the same everywhere
      FormatMarks(text + end, *font_, &layout_);
    }
    MakeLines();
  }

  // What fits of a line, and dots behind it.
  QString Elide(const QTextLine& line, QString text, bool goes_on) const {
    const QFontMetricsF metrics(ToQFont(*font_));
    if (layout_.formats().isEmpty()) {
      // The line may fit by itself, but more text follows it: "abc" must become "abc…". If it is
      // too wide, elidedText cuts it and adds the dots.
      if (goes_on) text += kEllipsis;
      return metrics.elidedText(text, Qt::ElideRight, room_.width);
    }
    // Metrics know one font alone.
    const double room = room_.width - metrics.horizontalAdvance(kEllipsis);
    const int start = line.textStart();
    const auto ends = std::views::iota(start + 1, start + static_cast<int>(text.size()) + 1);
    // The distance counts without its sign, because in right-to-left text x falls as the position
    // grows.
    const auto fits = [&](int end) { return std::abs(line.cursorToX(end) - line.cursorToX(start)) <= room; };
    // A binary search for the last end that fits. With start 10, five letters and room for three,
    // the ends are 11 to 15 and the result is 13. It then steps back while that place would split
    // a character.
    int end = start + static_cast<int>(std::ranges::partition_point(ends, fits) - ends.begin());
    while (end > start && !layout_.isValidCursorPosition(end)) --end;
    return text.left(end - start) + kEllipsis;
  }

  const FontPtr font_;
  const uint32_t flags_;
  const Size room_;
  QTextLayout layout_;
  double widest_ = 0;
  QRect box_;
};

// Fills any screen. Strangers send more, and a long word takes the square of its length.
constexpr size_t kMostSeen = 20'000;

// Cuts at `end` bytes or a little before. If the first byte left out continues a UTF-8 character,
// the whole character goes: "aé" is 61 C3 A9, and cut at 2 it becomes "a".
std::string_view CutAt(std::string_view text, size_t end) {
  if (text.size() <= end) return text;
  while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
  return text.substr(0, end);
}

// Of a text that is cut anyway only the beginning is looked at, however long a subject somebody sends.
std::string_view CutToWidth(std::string_view text, uint32_t flags, int width) {
  // Only with both flags is the rest certain to be replaced by dots; other text may need its later
  // lines.
  constexpr uint32_t kCut = kTextSingleLine | kTextEllipsis;
  // Up to four bytes for a character, and 64 characters more than the width has points: a width of
  // 100 keeps 656 bytes.
  const size_t most = 4 * static_cast<size_t>(std::max(width, 0) + 64);
  return CutAt(text, (flags & kCut) == kCut ? std::min(most, kMostSeen) : kMostSeen);
}

// Kept pictures are pixels, so they stay sharp only when moved by whole numbers, not when scaled
// or turned. They are used on the application's thread alone.
bool CanUseKept(QPainter* painter) {
  const QTransform& transform = painter->transform();
  return transform.type() <= QTransform::TxTranslate && transform.dx() == std::floor(transform.dx()) &&
         transform.dy() == std::floor(transform.dy()) && QCoreApplication::instance() &&
         QThread::currentThread() == QCoreApplication::instance()->thread();
}

}  // namespace

void Canvas::DrawText(const Rect& rect, std::string_view text, const FontPtr& font, uint32_t color, uint32_t flags) {
  const bool clip = !(flags & kTextNoClip);
  if (text.empty() || (clip && rect.empty()) || color >> 24 == 0) return;
  text = CutToWidth(text, flags, rect.width());
  QPainter* const painter = this->painter();
  const QPoint corner(rect.left, rect.top);
  const Size room = {rect.width(), rect.height()};
  // The colour goes in as opaque and the real alpha is applied while drawing, so a text that fades
  // needs one picture for all its steps.
  const KeptTexts::Key key = {font.get(), color | 0xFF000000, flags, room.width, room.height, text};
  KeptTexts* const kept = CanUseKept(painter) ? KeptTexts::GetInstance() : nullptr;
  if (kept && kept->Draw(painter, corner, color >> 24, key)) return;

  ArrangedText arranged(text, font, flags, room);
  arranged.Place();
  QRect box = arranged.box();
  // What is clipped away is not in the picture, so kept text needs no clip when it is drawn.
  if (clip) box &= QRect(0, 0, room.width, room.height);
  if (kept && box.width() <= kMostKeptSide && box.height() <= kMostKeptSide) {
    kept->Add(key, arranged.MakePicture(box, key.color), box.topLeft());
    kept->Draw(painter, corner, color >> 24, key);
    return;
  }
  if (clip) PushClip(rect);
  arranged.Draw(painter, corner, color);
  if (clip) PopClip();
}

Size MeasureText(std::string_view text, const FontPtr& font, uint32_t flags, int width) {
  // An empty text still has the height of one line.
  if (text.empty()) return {0, GetLineHeight(font)};
  return ArrangedText(CutAt(text, kMostSeen), font, flags, {width, 0}).size();
}

}  // namespace platform
