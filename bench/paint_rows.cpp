// How long a full window of mail takes to paint: tool bar, folders and 14 rows of the mail list, 1,600 x 1,000 pixels.
// The same texts and pictures painted with plain QPainter calls stand beside it.
// Links: platform_window platform_system Qt6::Gui
#include <QImage>
#include <QPainter>
#include <cstdlib>
#include <string>
#include <vector>

#include "bench/support.h"
#include "platform/base/exit_manager.h"
#include "platform/window/canvas.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/qt_canvas.h"

namespace {

using platform::FontPtr;
using platform::FontSpec;
using platform::ImagePtr;
using platform::Rect;

// The rows start at y = 60 and are 66 pixels high, so the last of the 14 reaches down to 60 + 14 *
// 66 = 984 and still lies within the 1,000 pixels.
constexpr int kWidth = 1600, kHeight = 1000, kRowHeight = 66, kRows = 14, kRounds = 100;
constexpr double kWindowLimit = 0.008, kRowLimit = 0.001;  // seconds
constexpr uint32_t kText = 0xFF1B2626, kQuiet = 0xFF5F6D6D, kAccent = 0xFF0B7069;
constexpr uint32_t kLeft = platform::kTextSingleLine | platform::kTextVCenter | platform::kTextEllipsis,
                   kRight = platform::kTextSingleLine | platform::kTextVCenter | platform::kTextRight;

// Both encodings are made once, ahead of the timing: WithCanvas reads the UTF-8 text, WithPainter
// the UTF-16 one. So neither way pays for a conversion of the text while it is measured.
struct Text {
  std::string utf8;
  QString utf16;
  explicit Text(const std::string& text) : utf8(text), utf16(QString::fromStdString(text)) {}
};

struct Row {
  Text sender, subject, summary, time;
};

struct Content {
  std::vector<Row> rows;
  std::vector<Text> folders, tools;
  ImagePtr portrait, icon;
};

ImagePtr MakePicture(int side, uint32_t color) {
  // The image is changeable only here. The canvas is a temporary that is gone at the end of the
  // next statement, before the picture is handed out as an ImagePtr.
  const std::shared_ptr<platform::Image> image = platform::Image::Make(side, side);
  platform::Canvas(image).FillRoundRect({0, 0, side, side}, {side, side}, color);
  return image;
}

Content MakeContent() {
  Content content;
  for (int i = 0; i < kRows; ++i) {
    const std::string number = std::to_string(i);
    // 10 + i keeps the minutes at two digits, 12:10 to 12:23, so all times have the same number of
    // characters.
    content.rows.push_back({Text("Ada Example " + number), Text("会议安排 Minutes of meeting " + number),
                            Text("你好，附件是上次会议的记录。 Please find the notes attached, number " + number),
                            Text("12:" + std::to_string(10 + i))});
  }
  for (int i = 0; i < 24; ++i) content.folders.emplace_back("文件夹 Folder " + std::to_string(i));
  for (const char* name : {"Reply", "Reply all", "Forward", "Delete", "Move", "Mark", "More"}) {
    content.tools.emplace_back(name);
  }
  content.portrait = MakePicture(32, kAccent);
  content.icon = MakePicture(16, kQuiet);
  return content;
}

// The two ways to paint.
class WithCanvas {
 public:
  explicit WithCanvas(QImage* target) : canvas_(target) {}
  void Fill(const Rect& rect, uint32_t color) { canvas_.FillRect(rect, color); }
  void Draw(const Rect& rect, const Text& text, const FontPtr& font, uint32_t color, uint32_t flags) {
    canvas_.DrawText(rect, text.utf8, font, color, flags);
  }
  void Draw(int x, int y, const ImagePtr& image) {
    canvas_.DrawImage(image, {0, 0, image->width(), image->height()}, {x, y, x + image->width(), y + image->height()});
  }

 private:
  platform::Canvas canvas_;
};

// Offers the same Fill and two Draw methods as WithCanvas. The templates below rely on nothing but
// these signatures, so a change to one class has to be made in the other as well.
class WithPainter {
 public:
  explicit WithPainter(QImage* target) : painter_(target) {}
  void Fill(const Rect& rect, uint32_t color) { painter_.fillRect(ToQRect(rect), QColor::fromRgba(color)); }
  void Draw(const Rect& rect, const Text& text, const FontPtr& font, uint32_t color, uint32_t flags) {
    painter_.setFont(platform::ToQFont(*font));
    painter_.setPen(QColor::fromRgba(color));
    // Of the flags only this one is looked at; single line and vertical centring are fixed in the
    // call below.
    const bool right = flags & platform::kTextRight;
    // The font has to be set before this, as the metrics are those of the painter's current font.
    // Only texts on the left are shortened, which matches kLeft and kRight: just the first carries
    // the ellipsis flag.
    const QString shown =
        right ? text.utf16 : painter_.fontMetrics().elidedText(text.utf16, Qt::ElideRight, rect.width());
    painter_.drawText(ToQRect(rect), Qt::TextSingleLine | Qt::AlignVCenter | (right ? Qt::AlignRight : Qt::AlignLeft),
                      shown);
  }
  void Draw(int x, int y, const ImagePtr& image) { painter_.drawImage(x, y, platform::ToQImage(*image)); }

 private:
  // Rect holds its right and bottom edges, while QRect takes a width and a height: {284, 60, 594,
  // 126} becomes 310 by 66 pixels at 284, 60.
  static QRect ToQRect(const Rect& rect) { return {rect.left, rect.top, rect.width(), rect.height()}; }
  QPainter painter_;
};

template <class Way>
void PaintRow(Way& way, const Content& content, int index) {
  const Row& row = content.rows[index];
  const int x = 284, right = 594, y = 60 + index * kRowHeight;
  // Row 2 gets a white ground and the others that of the list. Together with the bold senders of
  // rows 0 to 4, a window holds rows of different looks.
  way.Fill({x, y, right, y + kRowHeight}, index == 2 ? 0xFFFFFFFF : 0xFFF7F9F9);
  way.Draw(x + 20, y + 8, content.portrait);
  way.Draw({x + 62, y + 4, right - 60, y + 25}, row.sender, platform::GetFont({.pixels = 14, .bold = index < 5}), kText,
           kLeft);
  way.Draw({right - 56, y + 4, right - 8, y + 25}, row.time, platform::GetFont({.pixels = 12}), kQuiet, kRight);
  way.Draw({x + 62, y + 25, right - 28, y + 44}, row.subject, platform::GetFont({.pixels = 13}), kText, kLeft);
  way.Draw(right - 24, y + 26, content.icon);
  way.Draw({x + 62, y + 44, right - 8, y + 62}, row.summary, platform::GetFont({.pixels = 12}), kQuiet, kLeft);
}

template <class Way>
void PaintAll(Way& way, const Content& content) {
  // These four areas meet without a gap at 54, 284 and 594 and their colours are opaque. They have
  // to come first: they cover what the round before left in the image, which nothing else clears.
  way.Fill({0, 0, 54, kHeight}, 0xFFDDE5E4);
  way.Fill({54, 0, 284, kHeight}, 0xFFEBF0EF);
  way.Fill({284, 0, 594, kHeight}, 0xFFF7F9F9);
  way.Fill({594, 0, kWidth, kHeight}, 0xFFFFFFFF);
  int x = 610;
  for (const Text& tool : content.tools) {
    way.Draw(x, 22, content.icon);
    way.Draw({x + 22, 14, x + 90, 46}, tool, platform::GetFont({.pixels = 13}), kText, kLeft);
    x += 100;
  }
  // 24 folders of 32 pixels end at 60 + 768 = 828, within the window.
  int y = 60;
  for (const Text& folder : content.folders) {
    way.Draw(74, y + 8, content.icon);
    way.Draw({98, y, 240, y + 32}, folder, platform::GetFont({.pixels = 13}), kText, kLeft);
    way.Draw({240, y, 276, y + 32}, content.rows[0].time, platform::GetFont({.pixels = 12}), kQuiet, kRight);
    y += 32;
  }
  for (int i = 0; i < kRows; ++i) PaintRow(way, content, i);
}

template <class Way>
void PaintWindow(QImage* target, const Content& content) {
  // The canvas or painter is made and destroyed in each call, so its setup and its end count in
  // the measured time.
  Way way(target);
  PaintAll(way, content);
}

template <class Way>
void PaintOneRow(QImage* target, const Content& content) {
  Way way(target);
  // Row 7 begins at 60 + 7 * 66 = 522; its sender is not bold and its ground is not white.
  PaintRow(way, content, 7);
}

}  // namespace

int main(int argc, char** argv) {
  // Qt reads this when its application object is made, so it comes before everything else here.
  // The 1 replaces a value from the caller's environment, and no display is needed.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  platform::ExitManager exit_manager;
  platform::DesktopLoop loop;
  const Content content = MakeContent();
  // copy() gives the second image pixels of its own, so the two ways never paint into the same
  // memory.
  QImage ours(kWidth, kHeight, QImage::Format_ARGB32_Premultiplied), plain = ours.copy();
  const bench::Times window = bench::Compare(
      kRounds, [&] { PaintWindow<WithCanvas>(&ours, content); }, [&] { PaintWindow<WithPainter>(&plain, content); });
  const bench::Times row = bench::Compare(
      kRounds, [&] { PaintOneRow<WithCanvas>(&ours, content); }, [&] { PaintOneRow<WithPainter>(&plain, content); });
  // The image was last painted on by the single row, which lies over the full window at the same
  // place.
  if (argc > 1) ours.save(QString::fromLocal8Bit(argv[1]));  // to look at
  printf("Limits: %.0f ms for a window, %.0f ms for a row\n", kWindowLimit * 1e3, kRowLimit * 1e3);
  bench::Report("one row", 1, row, 1e6, "us");
  bench::Report("full repaint", 1, window, 1e3, "ms");
  // Only the canvas has to keep the limits; the times of QPainter are there to compare. The exit
  // code tells a calling script whether both were kept.
  return window.ours <= kWindowLimit && row.ours <= kRowLimit ? 0 : 1;
}
