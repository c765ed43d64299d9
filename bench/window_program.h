#pragma once

#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QtWidgets>
#include <string>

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
inline int RunBareWindow(int argc, char** argv) {
  QApplication application(argc, argv);
  BareWindow window;
  window.resize(720, 480);
  window.show();
  return application.exec();
}

// Runs from the start until it is destroyed; the window is painted when the constructor returns.
class WindowProgram {
 public:
  // `file` tells when it was painted: the program's log, or its output when it has an argument.
  WindowProgram(const std::string& program, const char* argument, const std::string& file) {
    unlink(file.c_str());
    process_ = fork();
    if (process_ == 0) {
      if (argument && !freopen(file.c_str(), "w", stdout)) _exit(1);
      execl(program.c_str(), program.c_str(), argument, nullptr);
      _exit(127);
    }
    for (int i = 0; i < 3000; ++i, usleep(10000)) {
      const std::string text = platform::ReadFile(file, 1 << 24).value_or("");
      const size_t found = text.find(kPainted);
      if (found == std::string::npos) continue;
      start_seconds_ = atof(text.c_str() + found + strlen(kPainted)) / 1000;
      return;
    }
    kill(process_, SIGKILL);
    fprintf(stderr, "%s has painted nothing in 30 seconds\n", program.c_str());
    exit(1);
  }
  ~WindowProgram() {
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }
  WindowProgram(const WindowProgram&) = delete;

  double start_seconds() const { return start_seconds_; }
  int process() const { return process_; }

 private:
  pid_t process_ = 0;
  double start_seconds_ = 0;
};

inline std::string GetClientProgram() {
  return platform::GetKnownFolder(platform::KnownFolder::kProgram) + "/quorvane";
}

}  // namespace bench
