#pragma once

#include <memory>

class QFont;
class QImage;

namespace platform {

// What the files of this folder know about pictures, fonts and canvases beyond their headers. A canvas without a target
// paints where its painter begins.
class Font;
class Image;

QImage ToQImage(const Image& image);  // shares the pixels
// Shares the pixels of a premultiplied or opaque 32-bit picture, converts others. Null for a null picture.
std::shared_ptr<Image> FromQImage(const QImage& image);

const QFont& ToQFont(const Font& font);
int GetAscent(const Font& font);      // from the top of a line to its base line
bool HasWideMarks(const Font& font);  // see narrow_marks.h

}  // namespace platform
