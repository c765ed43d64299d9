// Turns drawings into pictures. Each line of the input: "still", "turn" or "grow", the drawing, the picture.
// Pictures that move are animated WebP, whatever their name ends in: unlike GIF it has soft edges.
#include <QBuffer>
#include <QFile>
#include <QGuiApplication>
#include <QImage>
#include <QImageWriter>
#include <QPainter>
#include <QSvgRenderer>
#include <QtEndian>
#include <iostream>
#include <string>
#include <vector>

namespace {

// A turn takes 12 * 70 = 840 ms; growing takes 7 * 70 + 800 = 1290 ms.
constexpr int kTurnFrames = 12, kGrowFrames = 8, kDelayMs = 70, kLastDelayMs = 800;

// The painter applies the last step first: the centre moves to the origin, is scaled and turned
// there, and moves back. So the drawing stays in its place.
QImage Draw(QSvgRenderer* drawing, double degrees, double scale) {
  const QSize size = drawing->defaultSize();
  QImage image(size, QImage::Format_ARGB32_Premultiplied);
  // A new QImage holds whatever was in its memory.
  image.fill(Qt::transparent);
  QPainter painter(&image);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(size.width() / 2.0, size.height() / 2.0);
  painter.rotate(degrees);
  painter.scale(scale, scale);
  painter.translate(-size.width() / 2.0, -size.height() / 2.0);
  drawing->render(&painter, QRectF(QPointF(), size));
  return image;
}

// The lowest bytes come first, whatever the machine's own order: Number(300, 3) is 2C 01 00. A
// value must fit into `bytes`, as the rest is cut off.
QByteArray Number(quint32 value, int bytes) {
  const quint32 little = qToLittleEndian(value);
  return QByteArray(reinterpret_cast<const char*>(&little), bytes);
}

// RIFF wants chunks of even length, but the padding is not part of the size: 5 bytes of data are
// announced as 5 and take 6.
QByteArray Chunk(const char* name, const QByteArray& data) {
  return QByteArray(name, 4) + Number(data.size(), 4) + data + QByteArray(data.size() % 2, '\0');
}

// The picture's own chunk, without the file around it.
QByteArray EncodeFrame(const QImage& image) {
  QBuffer buffer;
  QImageWriter writer(&buffer, "webp");
  writer.setQuality(100);  // lossless
  if (!writer.write(image)) return {};
  const QByteArray& file = buffer.data();
  // Skips the RIFF header and whatever else comes before the lossless picture. Without such a
  // chunk the result is empty, which callers take as a failure.
  const qsizetype begin = file.indexOf("VP8L");
  return begin < 0 ? QByteArray() : file.mid(begin);
}

// Needs at least one frame, a delay for each, and the same size for all, since the size of the
// first is written for every one.
QByteArray EncodeAnimation(const std::vector<QImage>& frames, const std::vector<int>& delays) {
  // WebP stores width and height less one: 32 pixels are written as 31.
  const QByteArray size = Number(frames[0].width() - 1, 3) + Number(frames[0].height() - 1, 3);
  // 0x10 for alpha and 0x02 for animation. The second flag turns blending off: otherwise the frame
  // before would show through the transparent parts of the next.
  constexpr int kAlphaAndAnimation = 0x12, kReplaceBelow = 0x02;
  // The two zeros of ANIM are a transparent background and a loop without end.
  QByteArray chunks = Chunk("VP8X", Number(kAlphaAndAnimation, 4) + size) + Chunk("ANIM", Number(0, 4) + Number(0, 2));
  for (size_t i = 0; i < frames.size(); ++i) {
    const QByteArray frame = EncodeFrame(frames[i]);
    if (frame.isEmpty()) return {};
    chunks += Chunk("ANMF", Number(0, 3) + Number(0, 3) + size + Number(delays[i], 3) + Number(kReplaceBelow, 1) + frame);
  }
  return Chunk("RIFF", "WEBP" + chunks);
}

QByteArray Make(const std::string& motion, QSvgRenderer* drawing) {
  if (motion == "still") {
    QBuffer buffer;
    Draw(drawing, 0, 1).save(&buffer, "png");
    return buffer.data();
  }
  const bool turns = motion == "turn";
  std::vector<QImage> frames;
  std::vector<int> delays;
  for (int i = 0; i < (turns ? kTurnFrames : kGrowFrames); ++i) {
    // Turning goes from 0 to 330 degrees in steps of 30; 360 would show the first frame twice.
    // Growing goes from 0.6 to exactly 1, as its divisor is one less than the number of frames.
    frames.push_back(turns ? Draw(drawing, 360.0 * i / kTurnFrames, 1) : Draw(drawing, 0, 0.6 + 0.4 * i / (kGrowFrames - 1)));
    delays.push_back(kDelayMs);
  }
  // The full size stays for a while before it starts again.
  if (!turns) delays.back() = kLastDelayMs;
  return EncodeAnimation(frames, delays);
}

}  // namespace

int main(int argc, char** argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  QGuiApplication application(argc, argv);
  std::string motion, source, target;
  while (std::getline(std::cin, motion, '\t') && std::getline(std::cin, source, '\t') && std::getline(std::cin, target)) {
    QSvgRenderer drawing(QString::fromStdString(source));
    const QByteArray picture = drawing.isValid() ? Make(motion, &drawing) : QByteArray();
    QFile file(QString::fromStdString(target));
    // An empty picture is noticed before the file is opened, so a drawing that fails does not
    // empty an existing picture. The first failure ends the run.
    if (picture.isEmpty() || !file.open(QFile::WriteOnly) || file.write(picture) != picture.size()) {
      std::cerr << "Cannot make " << target << "\n";
      return 1;
    }
  }
  return 0;
}
