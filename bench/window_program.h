#pragma once

#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QtWidgets>
#include <string>

#include "bench/client_user.h"
#include "bench/support.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"

// Programs whose first window is waited for: the client, and what it is compared to.
namespace bench {

inline constexpr char kPainted[] = "First window painted after ";

class BareWindow final : public QWidget {
  void paintEvent(QPaintEvent*) override {
    QPainter(this).drawText(rect(), Qt::AlignCenter, QStringLiteral("Quorvane"));
    printf("%s%lld ms\n", kPainted, static_cast<long long>(platform::NowMs() - platform::ProcessStartMs()));
    fflush(stdout);
  }
};

// What a measurement does when it is started with an argument.
inline int RunArgument(int argc, char** argv) {
  if (strcmp(argv[1], "--user") == 0) ClientUser::RunClient();
  QApplication application(argc, argv);
  BareWindow window;
  window.resize(720, 480);
  window.show();
  return application.exec();
}

// Runs from the start until it is destroyed.
class WindowProgram {
 public:
  // `file` tells what happens there: the program's log, or its output when it has an argument.
  WindowProgram(const std::string& program, const char* argument, const std::string& file) : file_(file) {
    unlink(file.c_str());
    process_ = fork();
    if (process_ == 0) {
      if (argument && !freopen(file.c_str(), "w", stdout)) _exit(1);
      execl(program.c_str(), program.c_str(), argument, nullptr);
      _exit(127);
    }
  }
  ~WindowProgram() {
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }
  WindowProgram(const WindowProgram&) = delete;

  // Seconds from the start until `event`, for which it waits.
  double Await(const std::string& event) const {
    constexpr int kPatience = 120, kLookMs = 10;  // seconds
    for (int i = 0; i < kPatience * 1000 / kLookMs; ++i, usleep(kLookMs * 1000)) {
      const std::string text = platform::ReadFile(file_, 1 << 24).value_or("");
      const size_t found = text.find(event);
      if (found != text.npos) return atof(text.c_str() + found + event.size()) / 1000;
    }
    kill(process_, SIGKILL);
    Expect(false, event);
    return 0;
  }
  int process() const { return process_; }

 private:
  const std::string file_;
  pid_t process_ = 0;
};

inline std::string GetClientProgram() {
  return platform::GetKnownFolder(platform::KnownFolder::kProgram) + "/quorvane";
}

}  // namespace bench
