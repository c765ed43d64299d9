#pragma once

#include <memory>

namespace platform {

// Runs the tasks of the calling thread and, on the UI thread, its window events. On the stack; loops nest.
class RunLoop {
 public:
  RunLoop();
  ~RunLoop();
  RunLoop(const RunLoop&) = delete;
  void Run();
  void Quit();                         // any thread, also before Run. Ends as soon as this loop is the innermost
  static void QuitAll(int exit_code);  // UI: every running loop ends, and later ones return at once
  static int exit_code();

 private:
  struct State;
  const std::shared_ptr<State> state_;  // outlives the loop in a Quit of another thread
};

// Gives the thread that makes it a task runner without windows: engine tests and tools without a display.
class PlainLoop {
 public:
  PlainLoop();
  ~PlainLoop();  // what still waits is destroyed unrun

 private:
  class Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace platform
