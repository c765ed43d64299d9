#pragma once

#include <string>

class QImage;

namespace platform {

// Qt reads GIF but does not write it. One opaque picture, reduced to 256 colours; "": too large for the format.
std::string EncodeGif(const QImage& picture);

}  // namespace platform
