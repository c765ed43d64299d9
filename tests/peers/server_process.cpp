#include "tests/peers/server_process.h"

#include <netinet/in.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "tests/support/test_support.h"

namespace test {
namespace {

// Without a connection, for which a server would start processes that nobody needs.
bool IsListening(uint16_t port) {
  char wanted[8];
  snprintf(wanted, sizeof wanted, ":%04X", port);
  std::ifstream sockets("/proc/net/tcp");  // "   0: 0100007F:3A98 00000000:0000 0A ...", the listening ones first
  std::string line;
  for (std::getline(sockets, line); std::getline(sockets, line);) {
    const size_t local = line.find(':', line.find(':') + 1);
    const size_t state = line.find(' ', line.find(':', local + 1)) + 1;
    if (line.compare(state, 3, "0A ") != 0) return false;
    if (line.compare(local, strlen(wanted), wanted) == 0) return true;
  }
  return false;
}

}  // namespace

uint16_t FindFreePort() {
  // Below those that connections and servers of tests get by themselves.
  constexpr int kFirst = 15'000, kCount = 15'000;
  for (uint64_t port = kFirst + platform::Random64() % kCount;; port = kFirst + (port + 1 - kFirst) % kCount) {
    // A name that one process can hold, until it ends.
    const int claim = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un name{.sun_family = AF_UNIX};
    const int size =
        snprintf(name.sun_path + 1, sizeof(name.sun_path) - 1, "quorvane-test-port-%d", static_cast<int>(port));
    const socklen_t length = offsetof(sockaddr_un, sun_path) + 1 + size;
    const int bound = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(bound, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const bool free = bind(claim, reinterpret_cast<const sockaddr*>(&name), length) == 0 &&
                      bind(bound, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
    close(bound);
    if (free) return static_cast<uint16_t>(port);
    close(claim);
  }
}

std::string FindPeer(const std::string& name) {
  std::filesystem::path folder = DataFile("");
  while (!std::filesystem::exists(folder / "peers" / name) && folder.has_relative_path()) folder = folder.parent_path();
  return folder / "peers" / name;
}

ServerProcess::ServerProcess(const std::vector<std::string>& arguments) {
  std::vector<char*> words;
  for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
  words.push_back(nullptr);
  const std::string server = "/usr/sbin/" + arguments[0];  // which is not in an ordinary user's path
  prctl(PR_SET_CHILD_SUBREAPER, 1);                        // what it leaves behind is ours to end
  process_ = vfork();  // fork would copy a large test, and have it copy each page that it writes to afterwards
  if (process_ != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  setpgid(0, 0);
  execvp(words[0], words.data());
  words[0] = const_cast<char*>(server.c_str());  // some start themselves anew by this name
  execv(words[0], words.data());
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
    if (IsListening(port)) return true;
  }
  return false;
}

}  // namespace test
