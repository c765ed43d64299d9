#pragma once

#include <functional>
#include <memory>

#include "platform/base/loop.h"
#include "platform/base/task_queue.h"

namespace platform {

// The loop of the UI thread: tasks and window events by turns. Tasks run in slices; between two of them windows get
// their events, so a long queue holds up neither keys nor paints.
//
// Loops that Qt opens by itself (a drag, a print dialog) run tasks as well, as long as the innermost loop of ours is to
// go on.
class QtLoop final : public QObject, public Loop {
 public:
  QtLoop();
  ~QtLoop() override;
  static QtLoop* Get();  // null: there is none

  void RunUntil(const std::function<bool()>& done) override;
  // Runs tasks and events until none is due, at most for some seconds.
  void Settle();
  // The display is gone, and Qt's own loops would end the process. Those that begin from now on do without.
  void LeaveQt() { left_qt_ = true; }
  // Until the button is released, or the loop around it is to end.
  Qt::DropAction RunDrag(QDrag* drag, Qt::DropActions actions);

 private:
  struct Level {
    const std::function<bool()>& done;
    QEventLoop* loop;
    Level* outer;
    bool dragging = false;
  };
  void customEvent(QEvent* event) override;
  void timerEvent(QTimerEvent* event) override;
  bool MustStop() const;
  void RunSlice();
  void Arm();

  const std::shared_ptr<TaskQueue> queue_;
  QBasicTimer timer_;       // for what is due later, and for the rest after a slice
  Level* level_ = nullptr;  // the innermost loop of ours
  bool left_qt_ = false;
  int slices_ = 0;  // that had something to do
};

}  // namespace platform
