/*
 * Builds two fonts of narrow marks into the program and lays them over those marks in a text that
 * belong to Western words. AddNarrowMarks registers the fonts; after that FormatMarks computes
 * format ranges with GetFormats, where a MarkReader walks through the text and decides for each
 * mark. AreMarksFormatted computes the same ranges again and compares, so both must go on using
 * one function.
 */
#include "platform/window/narrow_marks.h"

#include <QFontDatabase>
#include <QFontMetrics>
#include <QString>
#include <QTextLayout>
#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/window/qt_canvas.h"

asm(R"(
.section .rodata
.local regular_marks_begin
regular_marks_begin:
.incbin ")" QUORVANE_FONTS R"(/marks-400.ttf"
.local regular_marks_end
regular_marks_end:
.local bold_marks_begin
bold_marks_begin:
.incbin ")" QUORVANE_FONTS R"(/marks-700.ttf"
.local bold_marks_end
bold_marks_end:
.previous
)");

extern "C" {
// C linkage keeps the names as the assembler labels have them.
[[gnu::visibility("hidden")]] extern const char regular_marks_begin[], regular_marks_end[], bold_marks_begin[],
    bold_marks_end[];
}

namespace platform {
namespace {

const QString kFace = QStringLiteral("Quorvane Marks");

bool IsMark(QChar c) {
  switch (c.unicode()) {
    case u'§':
    case u'±':
    case u'¶':
    case u'·':
    case u'×':
    case u'÷':
    case u'‘':
    case u'’':
    case u'“':
    case u'”':
    case u'…':
      return true;
    default:
      return false;
  }
}

enum class Script { kAny, kWestern, kChinese };  // kAny: it stands in texts of all kinds

Script GetScript(const QString& text, qsizetype at) {
  if (at < 0 || at >= text.size()) return Script::kAny;
  const QChar c = text[at];
  // Unicode counts most of this punctuation as common to all scripts and fullwidth letters as
  // Latin, so these ranges are tested before the script.
  if (c >= QChar(0x3000) && c < QChar(0x3040)) return Script::kChinese;   // 、 。 《 》
  if (c >= QChar(0xFF00) && c <= QChar(0xFF60)) return Script::kChinese;  // ， ： （ ）
  const bool is_pair = c.isHighSurrogate() && at + 1 < text.size();
  switch (QChar::script(is_pair ? QChar::surrogateToUcs4(c, text[at + 1]) : c.unicode())) {
    case QChar::Script_Unknown:
    case QChar::Script_Inherited:
    case QChar::Script_Common:
      return Script::kAny;
    case QChar::Script_Han:
    case QChar::Script_Hiragana:
    case QChar::Script_Katakana:
    case QChar::Script_Hangul:
    case QChar::Script_Bopomofo:
      return Script::kChinese;
    default:
      return Script::kWestern;
  }
}

// A mark belongs to the letters before it, at the beginning to those behind it.
class MarkReader {
 public:
  explicit MarkReader(const QString& text) : text_(text) {}

  // Called for each place in order.
  bool IsNarrow(qsizetype at) {
    if (const Script script = GetScript(text_, at); script != Script::kAny) letters_ = script;
    const QChar c = text_[at];
    if (!IsMark(c)) return false;
    // Runs only until the first letters are known, as letters_ never goes back to kAny. In a text
    // without letters the end makes it Western, which also ends the loop.
    for (qsizetype i = at; letters_ == Script::kAny; ++i) {
      letters_ = i < text_.size() ? GetScript(text_, i) : Script::kWestern;
    }
    // A copy, so that the exceptions below hold for this mark and not for those after it.
    Script owner = letters_;
    if ((c == u'‘' || c == u'“') && GetScript(text_, at + 1) == Script::kChinese) owner = Script::kChinese;
    if (c == u'…' && (IsDots(at - 1) || IsDots(at + 1))) owner = Script::kChinese;  // "……"
    // What ends a quotation is as wide as its beginning.
    if (c == u'”' && quotation_ != Script::kAny) owner = std::exchange(quotation_, Script::kAny);
    // Kept once the owner is final: in 中文“word” the opening mark is Chinese, and so the closing
    // one is too, though it follows Western letters.
    if (c == u'“') quotation_ = owner;
    return owner == Script::kWestern;
  }

 private:
  bool IsDots(qsizetype at) const { return at >= 0 && at < text_.size() && text_[at] == u'…'; }

  const QString& text_;
  Script letters_ = Script::kAny, quotation_ = Script::kAny;
};

using Formats = QList<QTextLayout::FormatRange>;

Formats GetFormats(const QString& text, const Font& font, const QTextLayout& layout) {
  Formats formats = layout.formats();
  // Our own ranges are known by their font family. They go before the early return, so that none
  // stay behind when the font or text no longer needs them.
  formats.removeIf(
      [](const QTextLayout::FormatRange& range) { return range.format.hasProperty(QTextFormat::FontFamilies); });
  if (!HasWideMarks(font) || std::ranges::none_of(text, IsMark)) return formats;
  QFont narrow = ToQFont(font);
  narrow.setFamily(kFace);
  QTextCharFormat format;
  format.setFont(narrow);
  MarkReader reader(text);
  int end = -1;  // of the last range
  for (int i = 0; i < static_cast<int>(text.size()); ++i) {
    if (!reader.IsNarrow(i)) continue;
    // Neighbouring marks share a range: narrow ones at 4 and 5 give one range of length 2. As end
    // starts at -1, the first one always opens a range.
    if (end != i) formats.push_back({i, 0, format});
    ++formats.last().length;
    end = i + 1;
  }
  return formats;
}

}  // namespace

void AddNarrowMarks() {
  for (const std::string_view font :
       {std::string_view(regular_marks_begin, regular_marks_end), std::string_view(bold_marks_begin, bold_marks_end)}) {
    // The size comes from the two labels, since font data may contain zero bytes.
    QFontDatabase::addApplicationFontFromData(QByteArray(font.data(), static_cast<qsizetype>(font.size())));
  }
}

bool HasWideMarks(const QFont& font) {
  // At 20 pixels the limit is 16: a mark as wide as a Chinese letter has about 20. The font needs
  // its size in pixels, as pixelSize() is -1 for one set in points.
  return QFontMetricsF(font).horizontalAdvance(u'’') > font.pixelSize() * 0.8;
}

bool IsNarrowMarks(const QString& face) {
  return face == kFace;
}

void FormatMarks(const QString& text, const Font& font, QTextLayout* layout) {
  layout->setFormats(GetFormats(text, font, *layout));
}

bool AreMarksFormatted(const QString& text, const Font& font, const QTextLayout& layout) {
  return layout.formats() == GetFormats(text, font, layout);
}

}  // namespace platform
