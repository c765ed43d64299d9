/*
 * Turns files into Images and back. For decoding, Source picks the reader from the first bytes and
 * checks the size against the limit before any pixel is decoded; DecodeImage then reads all
 * frames, DecodeSmallImage one reduced frame. DrawSvg renders a drawing into a new Image, and
 * EncodeImage writes one out, with GIF going to EncodeGif.
 */
#include <QBuffer>
#include <QImageReader>
#include <QImageWriter>
#include <QPainter>
#include <QSvgRenderer>

#include "platform/base/log.h"
#include "platform/window/canvas.h"
#include "platform/window/gif_writer.h"
#include "platform/window/image.h"
#include "platform/window/qt_canvas.h"
#include "platform/window/small_image.h"

namespace platform {
namespace {

// The readers are chosen here, by content: what else the machine could decode is no business of a foreign file.
const char* FindFormat(std::string_view data) {
  if (data.starts_with("\x89PNG\r\n\x1A\n")) return "png";
  if (data.starts_with("\xFF\xD8\xFF")) return "jpeg";
  if (data.starts_with("GIF87a") || data.starts_with("GIF89a")) return "gif";
  // The length is tested before substr, which throws when it starts beyond the end.
  if (data.starts_with("RIFF") && data.size() >= 12 && data.substr(8, 4) == "WEBP") return "webp";
  if (data.starts_with("BM")) return "bmp";
  return nullptr;
}

// As browsers do it: files that ask for no pause at all were made for slow machines.
int GetDelay(const QImageReader& reader) {
  const int delay = reader.nextImageDelay();
  // A pause of 10 ms becomes 100, one of 20 stays.
  return delay <= 10 ? 100 : delay;
}

// Opens a picture, and knows how large it is before it is decoded.
class Source {
 public:
  // The bytes are not copied, so `data` must outlive the Source. The members are declared in the
  // order they depend on each other: the reader goes before its buffer, and the buffer before the
  // bytes.
  Source(std::string_view data, int64_t most_pixels)
      : bytes_(QByteArray::fromRawData(data.data(), static_cast<qsizetype>(data.size()))), buffer_(&bytes_) {
    const char* const format = FindFormat(data);
    if (!format) return;
    buffer_.open(QIODevice::ReadOnly);
    reader_.setDevice(&buffer_);
    reader_.setFormat(format);
    // Without this the reader could try other formats when the chosen one fails.
    reader_.setAutoDetectImageFormat(false);
    reader_.setAutoTransform(true);
    const QSize size = reader_.size();
    pixels_ = int64_t(size.width()) * size.height();
    // An unreadable size is -1 x -1, whose product of 1 would pass the limit, so isEmpty has to be
    // asked too.
    is_readable_ = !size.isEmpty() && pixels_ <= most_pixels;
    if (is_readable_) return;
    LOG(WARNING) << "Picture not decoded: " << format << ", " << size.width() << " x " << size.height();
  }

  bool is_readable() const { return is_readable_; }
  int64_t pixels() const { return pixels_; }
  QImageReader& reader() { return reader_; }

  ImagePtr Read() {  // the next frame; null: there is none
    QImage frame = reader_.read();
    if (frame.isNull()) return nullptr;
    // Already in the format FromQImage wants, so the conversion there needs no second buffer.
    frame.convertTo(frame.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);  // in place
    return FromQImage(frame);
  }

 private:
  QByteArray bytes_;
  QBuffer buffer_;
  QImageReader reader_;
  int64_t pixels_ = 0;
  bool is_readable_ = false;
};

}  // namespace

Animation DecodeImage(std::string_view data, int64_t most_pixels) {
  Animation result;
  Source source(data, most_pixels);
  if (!source.is_readable()) return result;
  QImageReader& reader = source.reader();
  for (ImagePtr image = source.Read(); image; image = source.Read()) {
    // Counts the frame just read as well. With frames of 10 million pixels and a limit of 50
    // million, five fit and the sixth leaves only the first. That one is there, as Source has
    // checked it alone against the limit.
    if (source.pixels() * static_cast<int64_t>(result.frames.size() + 1) > most_pixels) {
      result.frames.resize(1);
      result.delays_ms.resize(1);
      break;
    }
    result.frames.push_back(image);
    result.delays_ms.push_back(GetDelay(reader));
    // A still format has no next frame, so reading ends without a failed attempt.
    if (!reader.supportsAnimation()) break;
  }
  if (result.frames.empty()) LOG(WARNING) << "Picture not decoded: " << reader.errorString().toStdString();
  return result;
}

ImagePtr DecodeSmallImage(std::string_view data, int edge, int64_t most_pixels) {
  Source source(data, most_pixels);
  if (!source.is_readable()) return nullptr;
  const QSize size = source.reader().size();
  if (std::max(size.width(), size.height()) > edge) {
    // Set before reading, so that the reader may decode at the smaller size. For an edge of 100,
    // 5000 x 10 scales to 100 x 0, and expandedTo makes it 100 x 1. Smaller pictures are not
    // enlarged.
    source.reader().setScaledSize(size.scaled(edge, edge, Qt::KeepAspectRatio).expandedTo({1, 1}));
  }
  return source.Read();
}

ImagePtr DrawSvg(std::string_view text, double scale) {
  QSvgRenderer drawing(QByteArray(text.data(), static_cast<qsizetype>(text.size())));
  // An invalid drawing gets QSizeF(), which is -1 x -1, so Image::Make refuses it like any empty
  // size and one test below covers both.
  const QSizeF size = drawing.isValid() ? drawing.defaultSize() * scale : QSizeF();
  const std::shared_ptr<Image> image = Image::Make(qRound(size.width()), qRound(size.height()));
  if (!image) {
    LOG(ERROR) << "Drawing without a size, or none at all";
    return nullptr;
  }
  drawing.render(Canvas(image).painter());
  return image;
}

std::string EncodeImage(const Image& image, ImageType type, uint32_t ground) {
  QImage picture = ToQImage(image);
  if (type != ImageType::kPng && picture.hasAlphaChannel()) {
    QImage opaque(picture.size(), QImage::Format_RGB32);
    // The alpha of `ground` is overruled, so the ground is solid whatever the caller gives.
    opaque.fill(ground | 0xFF000000);
    // The painter is a temporary and has finished by the end of this line, before `opaque` is
    // shared with `picture`.
    QPainter(&opaque).drawImage(0, 0, picture);
    picture = opaque;
  }
  // Must come before the table, which has no entry for GIF: at() would throw.
  if (type == ImageType::kGif) return EncodeGif(picture);
  static const std::map<ImageType, const char*> formats = {
      {ImageType::kBmp, "bmp"}, {ImageType::kPng, "png"}, {ImageType::kJpeg, "jpeg"}, {ImageType::kTiff, "tiff"}};
  QByteArray bytes;
  QBuffer buffer(&bytes);
  buffer.open(QIODevice::WriteOnly);
  QImageWriter writer(&buffer, formats.at(type));
  if (type == ImageType::kJpeg) writer.setQuality(90);
  if (!writer.write(picture)) {
    LOG(ERROR) << "Picture not encoded: " << writer.errorString().toStdString();
    return {};
  }
  return bytes.toStdString();
}

}  // namespace platform
