#include "tests/peers/server_process.h"

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/time.h"
#include "tests/peers/server.h"

namespace test {

uint16_t FindFreePort() {
  return Server([](Peer&) {}).port();
}

ServerProcess::ServerProcess(const std::vector<std::string>& arguments) {
  std::vector<char*> words;
  for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
  words.push_back(nullptr);
  prctl(PR_SET_CHILD_SUBREAPER, 1);  // what it leaves behind is ours to end
  process_ = fork();
  if (process_ != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  setpgid(0, 0);
  execvp(words[0], words.data());
  _exit(127);
}

ServerProcess::~ServerProcess() {
  if (process_ < 0) return;
  kill(process_, SIGTERM);
  for (const int64_t end = platform::TicksMs() + 5000; platform::TicksMs() < end; usleep(2000)) {
    if (waitpid(process_, nullptr, WNOHANG) != 0) break;
  }
  Kill();  // what is left
}

void ServerProcess::Kill() {
  if (process_ < 0) return;
  kill(-process_, SIGKILL);
  while (waitpid(-process_, nullptr, 0) > 0) {
  }
  process_ = -1;
}

bool ServerProcess::WaitForPort(uint16_t port, int ms) {
  for (int64_t end = platform::TicksMs() + ms; platform::TicksMs() < end; usleep(5000)) {
    if (const int connected = ConnectToLoopback(port); connected >= 0) {
      close(connected);
      return true;
    }
  }
  return false;
}

}  // namespace test
