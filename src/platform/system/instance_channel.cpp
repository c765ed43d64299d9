#include "platform/system/instance_channel.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "platform/base/weak.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// On the wire: the length in 4 bytes and the text; back comes one byte, the answer.
constexpr uint32_t kLongestText = 1 << 20;
constexpr int64_t kSendMs = 5000, kReceiveMs = 2000, kKilledMs = 60'000;
// The sticky bit keeps who tidies up old files away from them.
constexpr mode_t kMode = 01600;

class Descriptor {
 public:
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  ~Descriptor() {
    if (number_ >= 0) close(number_);
  }
  int get() const { return number_; }
  bool is_open() const { return number_ >= 0; }

 private:
  int number_;
};

std::string PathFor(const std::string& name, std::string_view extension) {
  return JoinPath(GetKnownFolder(KnownFolder::kRuntime), name + std::string(extension));
}

std::optional<sockaddr_un> SocketAddress(const std::string& name) {
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  const std::string path = PathFor(name, ".socket");
  if (path.size() >= sizeof address.sun_path) {
    LOG(ERROR) << "Too long for a socket: " << path;
    return {};
  }
  path.copy(address.sun_path, path.size());
  return address;
}

// Of the open file, not of the process: it also holds between two channels of one process, and looking at it does not
// take it.
struct flock WholeFile() {
  struct flock lock = {};
  lock.l_type = F_WRLCK;
  lock.l_whence = SEEK_SET;
  return lock;
}

bool IsHeld(const std::string& name) {
  const Descriptor file(open(PathFor(name, ".lock").c_str(), O_RDONLY | O_CLOEXEC));
  struct flock lock = WholeFile();
  return file.is_open() && fcntl(file.get(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

bool IsOurUser(int socket) {
  ucred peer = {};
  socklen_t size = sizeof peer;
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid()) return true;
  LOG(ERROR) << "Refused a process of user " << peer.uid;
  return false;
}

// False: not within the time, or `stop` became readable.
bool WaitFor(int socket, short events, int64_t end, int stop) {
  for (;;) {
    pollfd waited[] = {{socket, events, 0}, {stop, POLLIN, 0}};
    const int64_t left = std::clamp<int64_t>(end - TicksMs(), 0, INT32_MAX);
    const int count = poll(waited, 2, static_cast<int>(left));
    if (count > 0) return waited[1].revents == 0;
    // One poll lasts 24 days at most; a client may run longer.
    if (count == 0 ? TicksMs() >= end : errno != EINTR) return false;
  }
}

bool SendAll(int socket, std::string_view data, int64_t end) {
  while (!data.empty()) {
    const ssize_t count = send(socket, data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count > 0) {
      data.remove_prefix(static_cast<size_t>(count));
    } else if ((errno != EAGAIN && errno != EINTR) || !WaitFor(socket, POLLOUT, end, -1)) {
      return false;
    }
  }
  return true;
}

bool ReceiveAll(int socket, void* data, size_t size, int64_t end, int stop) {
  for (size_t done = 0; done < size;) {
    if (!WaitFor(socket, POLLIN, end, stop)) return false;
    const ssize_t count = recv(socket, static_cast<char*>(data) + done, size - done, MSG_DONTWAIT);
    if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) return false;
    if (count > 0) done += static_cast<size_t>(count);
  }
  return true;
}

std::optional<std::string> ReceiveText(int socket, int stop) {
  const int64_t end = TicksMs() + kReceiveMs;
  uint32_t length = 0;
  if (!ReceiveAll(socket, &length, sizeof length, end, stop) || length > kLongestText) return {};
  std::string text(length, '\0');
  if (!ReceiveAll(socket, text.data(), length, end, stop)) return {};
  return text;
}

// A copy that lives reads at once, however busy its windows are. One that was killed holds its files until the system
// has tidied it up, which a busy disk delays; then the line breaks.
void WaitForReader(int socket) {
  const int64_t end = TicksMs() + kKilledMs;
  for (int unread = 0; ioctl(socket, TIOCOUTQ, &unread) == 0 && unread > 0 && TicksMs() < end;) {
    if (WaitFor(socket, POLLIN, TicksMs() + 20, -1)) return;
  }
}

// None: nobody took it. end: moved by the time in which nobody read it.
std::optional<bool> Ask(const sockaddr_un& address, std::string_view text, int64_t* end) {
  const Descriptor peer(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (connect(peer.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return {};
  if (!IsOurUser(peer.get())) return false;
  const uint32_t length = static_cast<uint32_t>(text.size());
  std::string message(reinterpret_cast<const char*>(&length), sizeof length);
  char answer = 0;
  if (!SendAll(peer.get(), message.append(text), *end)) return {};
  const int64_t sent = TicksMs();
  WaitForReader(peer.get());
  *end += TicksMs() - sent;
  if (!ReceiveAll(peer.get(), &answer, 1, *end, -1)) return {};
  return answer == 1;
}

}  // namespace

// Waits for senders on a thread of its own and has `received` called on the one that made it.
class InstanceChannel::Receiver {
 public:
  Receiver(Descriptor lock, Descriptor listener, std::function<bool(const std::string&)> received)
      : lock_(std::move(lock)),
        listener_(std::move(listener)),
        stop_(eventfd(0, EFD_CLOEXEC)),
        home_(TaskRunner::Current()),
        received_(std::make_shared<std::function<bool(const std::string&)>>(std::move(received))),
        thread_([this, alive = alive_.token()] { Run(alive); }) {}

  ~Receiver() {
    eventfd_write(stop_.get(), 1);
    thread_.join();
  }

 private:
  void Run(const std::weak_ptr<const void>& alive) {
    while (WaitFor(listener_.get(), POLLIN, INT64_MAX, stop_.get())) {
      Descriptor peer(accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
      if (!peer.is_open() || !IsOurUser(peer.get())) continue;
      std::optional<std::string> text = ReceiveText(peer.get(), stop_.get());
      if (!text) continue;
      // A connection that closes without an answer tells the sender to try again, or to start when we have gone.
      home_->Post([alive, received = received_, text = std::move(*text), peer = std::move(peer)] {
        if (alive.expired()) return;
        const char answer = (*received)(text) ? 1 : 0;
        SendAll(peer.get(), {&answer, 1}, TicksMs());
      });
    }
  }

  const Descriptor lock_, listener_, stop_;
  const std::shared_ptr<TaskRunner> home_;
  const std::shared_ptr<std::function<bool(const std::string&)>> received_;  // lives while it runs
  WeakBinder alive_;
  std::thread thread_;
};

InstanceChannel::InstanceChannel() = default;
InstanceChannel::~InstanceChannel() = default;

std::optional<bool> InstanceChannel::Send(const std::string& name, std::string_view text) {
  const std::optional<sockaddr_un> address = SocketAddress(name);
  if (!address || !IsHeld(name)) return {};
  if (text.size() > kLongestText) {
    LOG(ERROR) << "Too long for the running copy: " << text.size() << " bytes";
    return false;
  }
  int64_t end = TicksMs() + kSendMs;
  do {
    if (const std::optional<bool> answer = Ask(*address, text, &end)) return answer;
    if (!IsHeld(name)) return {};
    poll(nullptr, 0, 20);  // it starts and does not listen yet, or it ends
  } while (TicksMs() < end);
  LOG(ERROR) << "The running copy gives no answer.";
  return false;
}

bool InstanceChannel::Listen(const std::string& name, std::function<bool(const std::string& text)> received) {
  const std::optional<sockaddr_un> address = SocketAddress(name);
  const std::string lock_path = PathFor(name, ".lock");
  Descriptor lock(open(lock_path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, kMode));
  if (!address || !lock.is_open()) {
    PLOG(ERROR) << "Open " << lock_path;
    return false;
  }
  fchmod(lock.get(), kMode);
  struct flock whole = WholeFile();
  if (fcntl(lock.get(), F_OFD_SETLK, &whole) != 0) {
    if (errno != EAGAIN && errno != EACCES) PLOG(ERROR) << "Lock " << lock_path;
    return false;
  }
  Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  fchmod(listener.get(), kMode);  // the file gets this mode when it is made
  unlink(address->sun_path);      // of a copy that crashed
  if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&*address), sizeof *address) != 0 ||
      listen(listener.get(), SOMAXCONN) != 0) {
    PLOG(ERROR) << "Listen at " << address->sun_path;
    return false;
  }
  receiver_ = std::make_unique<Receiver>(std::move(lock), std::move(listener), std::move(received));
  return true;
}

}  // namespace platform
