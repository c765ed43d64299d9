#pragma once

#include <QtWidgets>
#include <string>

#include "bench/support.h"
#include "platform/base/run_loop.h"

// What somebody sees who looks at a window: the pixels that it has presented, whoever has drawn them. A page that is
// asked about itself can only count frames, which nobody waits for.
namespace bench {

inline QRgb GetMark(int number) {
  return qRgb(200, number % 15 * 16, number / 15 % 15 * 16);
}

// The body of a mail by which its reader knows it: it begins with a bar in a colour of its own.
inline std::string MarkBody(int number, std::string body) {
  const size_t tag = body.find("<body"), place = tag == body.npos ? 0 : body.find('>', tag) + 1;
  return body.insert(
      place, "<div style=\"height:60px;background:" + QColor(GetMark(number)).name().toStdString() + "\"></div>");
}

inline QImage See(const QWindow* window, const QRect& place) {  // nothing is painted for it
  return window->screen()
      ->grabWindow(window->winId(), place.x(), place.y(), place.width(), place.height())
      .toImage()
      .convertToFormat(QImage::Format_RGB32);
}

inline QRgb FindMark(const QImage& column) {  // 0: none is there
  int same = 0;
  for (int y = 1; y < column.height(); ++y) {
    const QRgb colour = column.pixel(0, y);
    same = colour == column.pixel(0, y - 1) && qRed(colour) == 200 ? same + 1 : 0;
    if (same == 20) return colour;
  }
  return 0;
}

// Runs the loop until that mark is seen in the column. It is looked for whenever the loop has nothing else to do, so no
// frame has been presented since.
inline void AwaitMark(const QWindow* window, const QRect& column, int number) {
  constexpr int kPatienceMs = 60'000;
  platform::RunLoop loop;
  QObject eye;
  QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, &eye, [&] {
    if (FindMark(See(window, column)) == GetMark(number)) loop.Quit();
  });
  QTimer::singleShot(kPatienceMs, &eye, [] { Expect(false, "Seeing a mail"); });
  loop.Run();
}

}  // namespace bench
