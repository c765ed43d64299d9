#pragma once

#include <QtWidgets>
#include <algorithm>
#include <functional>
#include <string>

#include "bench/sight.h"
#include "library/entry.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/library.h"

namespace bench {

inline constexpr char kMailsStand[] = "The mails stand after ", kTextStands[] = "The text stands after ",
                      kFewRead[] = "Mails read: 20, after ", kManyRead[] = "Mails read: 200, after ";

// Somebody before the client: he looks at its window, clicks on the first mail as soon as the list stands there, and
// then reads one mail after the other with the arrow key. He says when he saw what.
class ClientUser {
 public:
  // Runs the client in this process, as its launcher does.
  [[noreturn]] static void RunClient() {
    qAddPreRoutine([] {
      auto* const user = new ClientUser;
      user->look_.callOnTimeout([user] { user->Look(); });
      user->look_.start(kLookMs);
    });
    const std::string library =
        platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kProgram), "libquorvane.so");
    const auto entry = reinterpret_cast<decltype(&QXEntry)>(platform::LoadFunction(library, "QXEntry"));
    const QXEntryParams params = {.log_flag_a = 1, .log_flag_b = 1, .reserved = {}, .sandbox_info = nullptr};
    platform::EndProcess(entry ? entry(0, &params) : 1);
  }

 private:
  static constexpr int kLookMs = 5;
  // Where things are in the main window as it is first shown.
  static constexpr QRect kNames{346, 50, 100, 640}, kText{900, 60, 1, 720};
  static constexpr int kRowHeight = 80;
  static constexpr QPoint kFirstRow{440, 90};

  void Look() {
    if (!window_) window_ = FindWindow();
    if (!window_) return;
    if (read_ == 0 && !clicked_) {
      if (!SeesMails()) return;
      Say(kMailsStand);
      clicked_ = true;
      return Click();
    }
    const int64_t now = platform::TicksMs();
    if (const QRgb mark = FindMark(See(window_, kText)); mark != 0 && mark != last_mark_) {
      last_mark_ = mark;
      if (++read_ == 1) Say(kTextStands);
      if (read_ == kFew) Say(kFewRead);
      if (read_ == kMany) Say(kManyRead);
      if (read_ == kMany) return look_.stop();
      press_at_ = read_ == kFew ? now + kRestMs : now;  // he rests, so that somebody can measure
    }
    if (read_ == 0 || now < press_at_) return;
    press_at_ = now + kPatienceMs;  // a list that is still loading its next page took no key
    PressDown();
  }

  static QWindow* FindWindow() {
    for (QWidget* const widget : QApplication::topLevelWidgets()) {
      if (widget->isVisible() && widget->width() > 1000 && widget->windowHandle()) return widget->windowHandle();
    }
    return nullptr;
  }
  bool SeesMails() const {
    const QImage names = See(window_, kNames);
    const auto has_ink = [&](int row) {
      for (int y = row * kRowHeight; y < (row + 1) * kRowHeight; ++y) {
        for (int x = 0; x < names.width(); ++x) {
          if (qGray(names.pixel(x, y)) < 100) return true;
        }
      }
      return false;
    };
    for (int row = 0; row < kNames.height() / kRowHeight; ++row) {
      if (names.height() < kNames.height() || !has_ink(row)) return false;
    }
    return true;
  }

  void Click() const {
    const QPointF place = kFirstRow, global = window_->mapToGlobal(place);
    for (const auto& [type, held] : {std::pair{QEvent::MouseMove, Qt::NoButton},
                                     {QEvent::MouseButtonPress, Qt::LeftButton},
                                     {QEvent::MouseButtonRelease, Qt::NoButton}}) {
      const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
      QMouseEvent event(type, place, global, button, held, Qt::NoModifier);
      QCoreApplication::sendEvent(window_, &event);
    }
  }
  void PressDown() const {
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
      QKeyEvent event(type, Qt::Key_Down, Qt::NoModifier);
      QCoreApplication::sendEvent(window_, &event);
    }
  }

  static void Say(const char* what) {
    printf("%s%lld ms\n", what, static_cast<long long>(platform::NowMs() - platform::ProcessStartMs()));
    fflush(stdout);
  }

  static constexpr int kFew = 20, kMany = 200, kRestMs = 25'000, kPatienceMs = 1000;
  QTimer look_;
  QWindow* window_ = nullptr;
  bool clicked_ = false;
  int read_ = 0;
  int64_t press_at_ = 0;
  QRgb last_mark_ = 0;
};

}  // namespace bench
