#pragma once

class QFont;
class QString;
class QTextLayout;

namespace platform {

class Font;

// Chinese fonts have the marks “ ” ‘ ’ § × · … as wide as a Chinese letter, which tears Western words apart ("It’ s").
// Those that belong to other letters come from a font of our own then. Web pages do the same (letters.css).
void AddNarrowMarks();  // once, before a font is made
bool HasWideMarks(const QFont& font);
bool IsNarrowMarks(const QString& face);

// Gives the marks of the text their font, by the formats of its layout; other formats stay.
void FormatMarks(const QString& text, const Font& font, QTextLayout* layout);
bool AreMarksFormatted(const QString& text, const Font& font, const QTextLayout& layout);  // nothing would change

}  // namespace platform
