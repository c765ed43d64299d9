// From the start of the process to the first painted window: the client against a bare Qt window.
// Links: platform_files Qt6::Widgets
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QtWidgets>
#include <fstream>
#include <sstream>

#include "bench/support.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"

namespace {

constexpr char kPainted[] = "First window painted after ";

class BareWindow final : public QWidget {
  void paintEvent(QPaintEvent*) override {
    QPainter(this).drawText(rect(), Qt::AlignCenter, QStringLiteral("Quorvane"));
    printf("%s%lld ms\n", kPainted, static_cast<long long>(platform::NowMs() - platform::ProcessStartMs()));
    fflush(stdout);
    _exit(0);
  }
};

int RunBareWindow(int argc, char** argv) {
  QApplication application(argc, argv);
  BareWindow window;
  window.resize(720, 480);
  window.show();
  return application.exec();
}

// Starts a program and waits until `file` tells when its window was painted.
double StartAndRead(const std::string& program, const char* argument, const std::string& file) {
  unlink(file.c_str());
  const pid_t process = fork();
  if (process == 0) {
    if (argument && !freopen(file.c_str(), "w", stdout)) _exit(1);
    execl(program.c_str(), program.c_str(), argument, nullptr);
    _exit(127);
  }
  for (int i = 0; i < 3000; ++i, usleep(10000)) {
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    const size_t found = text.str().find(kPainted);
    if (found == std::string::npos) continue;
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
    return atof(text.str().c_str() + found + strlen(kPainted)) / 1000;
  }
  kill(process, SIGKILL);
  fprintf(stderr, "%s has painted nothing in 30 seconds\n", program.c_str());
  exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return RunBareWindow(argc, argv);
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  if (getuid() == 0) setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
  const std::string home = platform::CreateTemporaryFolder("/tmp", "quorvane-bench-");
  setenv("XDG_DATA_HOME", home.c_str(), 1);
  setenv("XDG_RUNTIME_DIR", home.c_str(), 1);
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kProgram);
  std::vector<double> ours, bare;
  for (int i = 0; i < 9; ++i) {
    ours.push_back(StartAndRead(folder + "/quorvane", nullptr, home + "/Brellin/Quorvane/logs/app.log"));
    bare.push_back(StartAndRead(platform::GetProgramFile(), "bare", home + "/bare.txt"));
  }
  platform::DeletePath(home, true);
  bench::Report("start", 2.0, {bench::Median(ours), bench::Median(bare)}, 1000, "ms");
}
