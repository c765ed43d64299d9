#include "platform/window/qt_loop.h"

#include <unistd.h>

#include "platform/base/run_loop.h"
#include "platform/base/time.h"

namespace platform {
namespace {

constexpr int kSliceMs = 8;
constexpr int kSettleMs = 5000;
QtLoop* the_loop = nullptr;

}  // namespace

QtLoop::QtLoop()
    : queue_(std::make_shared<TaskQueue>([this] { QCoreApplication::postEvent(this, new QEvent(QEvent::User)); })) {
  the_loop = this;
  queue_->Attach();
  queue_->LogSlowTasks();
}

QtLoop::~QtLoop() {
  queue_->Close();
  queue_->Detach();
  the_loop = nullptr;
}

QtLoop* QtLoop::Get() {
  return the_loop;
}

void QtLoop::RunUntil(const std::function<bool()>& done) {
  if (done()) return;
  QEventLoop loop;
  Level level = {done, &loop, level_};
  level_ = &level;
  Arm();
  if (left_qt_) {
    for (; !done(); usleep(1000)) {
      RunSlice();
      QCoreApplication::sendPostedEvents();
    }
  } else {
    loop.exec();
    if (!done()) RunLoop::QuitAll(1);  // somebody has ended Qt's application
  }
  level_ = level.outer;
  if (level_) Arm();
}

void QtLoop::Settle() {
  const std::function<bool()> never = [this] { return quit_all; };
  QEventLoop loop;
  Level level = {never, &loop, level_};
  level_ = &level;
  Arm();
  const int64_t end = TicksMs() + kSettleMs;
  for (int quiet = 0; quiet < 2 && TicksMs() < end;) {
    const int before = slices_;
    QGuiApplication::sync();
    QCoreApplication::processEvents();
    quiet = slices_ == before ? quiet + 1 : 0;
  }
  level_ = level.outer;
  if (level_) Arm();
}

Qt::DropAction QtLoop::RunDrag(QDrag* drag, Qt::DropActions actions) {
  if (MustStop()) return Qt::IgnoreAction;  // nobody would call it off any more
  Level* const level = level_;
  level->dragging = true;
  const Qt::DropAction action = drag->exec(actions);
  level->dragging = false;
  return action;
}

void QtLoop::customEvent(QEvent*) {
  RunSlice();
}

void QtLoop::timerEvent(QTimerEvent*) {
  RunSlice();
}

bool QtLoop::MustStop() const {
  return !level_ || level_->done();
}

void QtLoop::RunSlice() {
  // Armed first: a task may open a loop of Qt, which has to find the rest.
  timer_.start(0, Qt::PreciseTimer, this);
  ++slices_;
  queue_->RunDue(kSliceMs, [this] { return MustStop(); });
  Arm();
}

void QtLoop::Arm() {
  if (MustStop()) {
    // Nobody wakes this loop until the next Arm, and a task must not open another one that keeps it from returning.
    timer_.stop();
    if (!level_) return;
    level_->loop->quit();
    if (level_->dragging) QDrag::cancel();
    return;
  }
  const auto delay = queue_->NextDelay();
  if (delay) {
    timer_.start(int(std::min<int64_t>(*delay, INT_MAX)), Qt::PreciseTimer, this);
  } else {
    timer_.stop();
  }
}

}  // namespace platform
