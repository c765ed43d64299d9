/*
 * Offers blocking TCP and TLS streams whose waits can be cancelled from outside. The sockets
 * themselves are non-blocking: an operation is tried first, and if it would block, WaitForSocket
 * polls the socket beside the events of the Canceller until a deadline. Connect looks up the host,
 * races its addresses and returns a stream; after StartTls, Read, Write and WaitReadable go
 * through RunTls instead of RunPlain. They leave their outcome in error_, while broken_ marks a
 * stream that takes no more writes and gets no TLS goodbye.
 */
#include "platform/sockets/blocking_stream.h"

#include <errno.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "platform/sockets/dns.h"
#include "platform/sockets/trust.h"

namespace platform {
namespace {

using Result = BlockingStream::Result;

// An address that does not answer holds up the next one no longer.
constexpr int64_t kNextAddressMs = 250;
// Of one read or write; the time-out counts anew after each.
constexpr size_t kMostAtOnce = 64 * 1024;

const char* Describe(Result result) {
  switch (result) {
    case Result::Ok:
      return "no error";
    case Result::NoAddress:
      return "no address";
    case Result::Refused:
      return "refused or unreachable";
    case Result::TimedOut:
      return "timed out";
    case Result::Cancelled:
      return "cancelled";
    case Result::Closed:
      return "closed by the peer";
    case Result::BadCertificate:
      return "bad certificate";
    case Result::TlsFailed:
      return "TLS failed";
    case Result::NoTls:
      return "answered in the clear";
    case Result::OldTls:
      return "its TLS is too old";
  }
  return "";
}

// Waits until one of `events` shows on `socket`, the deadline passes or `cancel_event` fires.
// Or until `wake_event` fires, which counts as the deadline; -1: there is none.
Result WaitForSocket(int socket, int events, int cancel_event, int64_t deadline, int wake_event = -1) {
  for (;;) {
    // poll skips negative descriptors, so a wake_event of -1 needs no case of its own. Cancelling
    // is checked first and wins over data that is ready. Errors and hang-ups on the socket count
    // as Ok too, for the next call on it to find.
    pollfd all[] = {{cancel_event, POLLIN, 0}, {socket, static_cast<short>(events), 0}, {wake_event, POLLIN, 0}};
    const int ready = poll(all, 3, static_cast<int>(std::max<int64_t>(0, deadline - TicksMs())));
    if (all[0].revents) return Result::Cancelled;
    if (all[1].revents) return Result::Ok;
    if (all[2].revents) {
      // Reading sets the event back to zero, so several wakes before this count as one.
      eventfd_t count;
      eventfd_read(wake_event, &count);
      return Result::TimedOut;
    }
    if (ready == 0 && TicksMs() >= deadline) return Result::TimedOut;
  }
}

// A look-up that nobody may wait for any more: the helper thread keeps it alive.
struct LookUp {
  const int done = eventfd(0, EFD_CLOEXEC);
  std::vector<HostAddress> addresses;
  ~LookUp() { close(done); }
};

Result FindAddresses(const std::string& host, int cancel_event, int64_t deadline, std::vector<HostAddress>* addresses) {
  if (IsIpAddress(host)) {
    addresses->push_back({host, host.find(':') != std::string::npos});
    return Result::Ok;
  }
  auto look_up = std::make_shared<LookUp>();
  // The look-up may block, so a worker does it while this thread waits below and can still be
  // cancelled. The task shares ownership of LookUp: if this function gives up early, the
  // descriptor stays open until the worker has written to it. The addresses must be stored before
  // the event is written, since the waiting thread reads them right after it.
  const bool posted = WorkerPool::Post([look_up, host] {
    look_up->addresses = LookUpHost(host);
    eventfd_write(look_up->done, 1);
  });
  if (!posted) return Result::Cancelled;  // the program is ending
  if (Result result = WaitForSocket(look_up->done, POLLIN, cancel_event, deadline); result != Result::Ok) return result;
  eventfd_t count;
  eventfd_read(look_up->done, &count);
  *addresses = std::move(look_up->addresses);
  return addresses->empty() ? Result::NoAddress : Result::Ok;
}

// A socket that is connecting, or -1.
int BeginConnect(const HostAddress& address, uint16_t port) {
  // With both numeric flags getaddrinfo only converts text and asks no name server, so it does not
  // hold up the caller.
  addrinfo hints = {.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (getaddrinfo(address.text.c_str(), std::to_string(port).c_str(), &hints, &found) != 0) return -1;
  int connecting = socket(found->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  // EINPROGRESS is the usual start of a non-blocking connect; the outcome shows later, when the
  // socket becomes writable.
  if (connecting >= 0 && connect(connecting, found->ai_addr, found->ai_addrlen) != 0 && errno != EINPROGRESS) {
    close(connecting);
    connecting = -1;
  }
  freeaddrinfo(found);
  return connecting;
}

// The first address that answers. The next one is tried when the last has failed, or beside it after a short while.
Result ConnectToAny(const std::vector<HostAddress>& addresses, uint16_t port, int cancel_event, int64_t deadline,
                    int* connected) {
  // Slot 0 is the cancel event throughout, so a size of 1 means that no attempt is running.
  std::vector<pollfd> pending = {{cancel_event, POLLIN, 0}};
  size_t next = 0;
  int64_t next_due = 0;
  Result result = Result::Refused;
  while (*connected < 0) {
    const int64_t now = TicksMs();
    // If nobody answers, three addresses are begun at about 0, 250 and 500 ms. If the first is
    // refused after 40 ms, pending is back to size 1 and the second begins at once.
    if (next < addresses.size() && (pending.size() == 1 || now >= next_due)) {
      const int socket = BeginConnect(addresses[next++], port);
      if (socket < 0) continue;
      pending.push_back({socket, POLLOUT, 0});
      next_due = now + kNextAddressMs;
    }
    if (pending.size() == 1) break;
    const int64_t until = next < addresses.size() ? std::min(next_due, deadline) : deadline;
    poll(pending.data(), pending.size(), static_cast<int>(std::max<int64_t>(0, until - now)));
    if (pending[0].revents) {
      result = Result::Cancelled;
      break;
    }
    // Runs backwards so that erasing an entry does not move those still to be looked at, and stops
    // before slot 0.
    for (size_t i = pending.size(); --i > 0 && *connected < 0;) {
      if (!pending[i].revents) continue;
      int error = 0;
      socklen_t size = sizeof(error);
      // An event says only that the attempt is decided; SO_ERROR says how.
      getsockopt(pending[i].fd, SOL_SOCKET, SO_ERROR, &error, &size);
      if (error == 0) {
        *connected = pending[i].fd;
      } else {
        close(pending[i].fd);
      }
      // The winner leaves the list as well, or the loop at the end would close it with the losers.
      pending.erase(pending.begin() + i);
    }
    if (*connected < 0 && TicksMs() >= deadline) {
      result = Result::TimedOut;
      break;
    }
  }
  for (size_t i = 1; i < pending.size(); ++i) close(pending[i].fd);
  return *connected < 0 ? result : Result::Ok;
}

// X509_V_OK falls under kOther too, so the result means something only together with
// Result::BadCertificate.
BlockingStream::CertificateFault GetCertificateFault(long verified) {
  using enum BlockingStream::CertificateFault;
  switch (verified) {
    case X509_V_ERR_CERT_HAS_EXPIRED:
    case X509_V_ERR_CERT_NOT_YET_VALID:
      return kExpired;
    case X509_V_ERR_HOSTNAME_MISMATCH:
    case X509_V_ERR_IP_ADDRESS_MISMATCH:
      return kOtherName;
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
      return kUnknownIssuer;
    default:
      return kOther;
  }
}

// TCP_NODELAY sends small writes without waiting to fill a packet. The keep-alive numbers add up
// to 60 s of silence plus 4 probes 15 s apart, which makes 120 s.
void SetUpSocket(int socket) {
  const auto set = [socket](int level, int name, int value) { setsockopt(socket, level, name, &value, sizeof(value)); };
  set(IPPROTO_TCP, TCP_NODELAY, 1);
  // Who waits for news for half an hour learns within two minutes that the peer is gone.
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, 60);
  set(IPPROTO_TCP, TCP_KEEPINTVL, 15);
  set(IPPROTO_TCP, TCP_KEEPCNT, 4);
}

}  // namespace

Canceller::Canceller()
    : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)), wake_event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Canceller::~Canceller() {
  close(event_);
  close(wake_event_);
}

// The event keeps its count until a wait reads it, so a wake that comes while nobody waits ends
// the next WaitReadable that has to wait.
void Canceller::Wake() {
  eventfd_write(wake_event_, 1);
}

// The flag stops calls that have yet to begin, the event ends those that are waiting. Nothing here
// reads the event back, so it stays set and a cancelled stream remains cancelled.
void Canceller::Cancel() {
  cancelled_ = true;
  eventfd_write(event_, 1);
}

std::unique_ptr<BlockingStream> BlockingStream::Connect(const std::string& host, uint16_t port, int seconds,
                                                        std::shared_ptr<Canceller> canceller, Result* result) {
  // One deadline covers the look-up and all attempts to connect; the same number of seconds then
  // becomes the stream's time-out.
  const int64_t deadline = TicksMs() + seconds * int64_t{1000};
  std::vector<HostAddress> addresses;
  int connected = -1;
  *result = FindAddresses(host, canceller->event_, deadline, &addresses);
  if (*result == Result::Ok) *result = ConnectToAny(addresses, port, canceller->event_, deadline, &connected);
  if (*result != Result::Ok) {
    if (*result != Result::Cancelled) LOG(WARNING) << "Connect to " << host << ":" << port << ": " << Describe(*result);
    return nullptr;
  }
  SetUpSocket(connected);
  return std::unique_ptr<BlockingStream>(new BlockingStream(connected, seconds, std::move(canceller)));
}

BlockingStream::BlockingStream(int socket, int seconds, std::shared_ptr<Canceller> canceller)
    : socket_(socket), canceller_(std::move(canceller)) {
  SetTimeout(seconds);
}

BlockingStream::~BlockingStream() {
  if (tls_) {
    // OpenSSL forbids SSL_shutdown after a fatal error. The single call sends the goodbye and does
    // not wait for the peer's.
    if (!broken_) SSL_shutdown(tls_);
    SSL_free(tls_);
  }
  // SSL_set_fd leaves the descriptor with its caller, so SSL_free does not close it.
  close(socket_);
}

void BlockingStream::SetTimeout(int seconds) {
  timeout_ms_ = seconds * int64_t{1000};
}

BlockingStream::Result BlockingStream::StartTls(const std::string& host) {
  tls_ = SSL_new(ClientTlsContext());
  SSL_set_fd(tls_, socket_);
  // What is set here is what the certificate is compared with. Server name indication carries host
  // names only, so an IP address is not sent.
  if (IsIpAddress(host)) {
    X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls_), host.c_str());
  } else {
    SSL_set_hostflags(tls_, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    SSL_set1_host(tls_, host.c_str());
    SSL_set_tlsext_host_name(tls_, host.c_str());
  }
  if (RunTls([this] { return SSL_connect(tls_); }, TicksMs() + timeout_ms_) > 0) return error_;
  broken_ = true;
  const long verified = SSL_get_verify_result(tls_);
  if (error_ == Result::TlsFailed && verified != X509_V_OK) error_ = Result::BadCertificate;
  if (error_ == Result::TlsFailed) {
    // RunTls empties the error queue before each try, so the oldest entry stems from this
    // handshake. A peer that does not speak TLS typically shows up as a wrong version number.
    const int reason = ERR_GET_REASON(ERR_peek_error());
    if (reason == SSL_R_WRONG_VERSION_NUMBER) error_ = Result::NoTls;
    if (reason == SSL_R_UNSUPPORTED_PROTOCOL || reason == SSL_R_TLSV1_ALERT_PROTOCOL_VERSION) error_ = Result::OldTls;
  }
  certificate_fault_ = GetCertificateFault(verified);
  if (error_ != Result::Cancelled) {
    LOG(WARNING) << "TLS with " << host << ": " << Describe(error_)
                 << (error_ == Result::BadCertificate ? std::string(", ") + X509_verify_cert_error_string(verified)
                                                      : "");
  }
  return error_;
}

ptrdiff_t BlockingStream::Read(char* buffer, size_t size) {
  const int64_t deadline = TicksMs() + timeout_ms_;
  if (tls_)
    return RunTls([&] { return SSL_read(tls_, buffer, static_cast<int>(std::min(size, kMostAtOnce))); }, deadline);
  return RunPlain([&] { return recv(socket_, buffer, size, 0); }, POLLIN, deadline);
}

// True means that everything was handed over, not that it has arrived. 200 KB go out in at least
// four pieces, each with a fresh deadline, so a slow peer that keeps taking data does not time
// out.
bool BlockingStream::Write(std::string_view data) {
  if (!Continue()) return false;
  if (broken_) {  // what follows half a message would be taken for its rest
    error_ = Result::Closed;
    return false;
  }
  while (!data.empty()) {
    const int64_t deadline = TicksMs() + timeout_ms_;
    const size_t size = std::min(data.size(), kMostAtOnce);
    // After a wait OpenSSL wants SSL_write repeated with the same arguments; data and size
    // therefore change only once a piece is through.
    const ptrdiff_t sent =
        tls_ ? RunTls([&] { return SSL_write(tls_, data.data(), static_cast<int>(size)); }, deadline)
             : RunPlain([&] { return send(socket_, data.data(), size, MSG_NOSIGNAL); }, POLLOUT, deadline);
    if (sent <= 0) {
      broken_ = true;
      return false;
    }
    data.remove_prefix(sent);
  }
  return true;
}

bool BlockingStream::WaitReadable(int seconds) {
  const int64_t deadline = TicksMs() + seconds * int64_t{1000};
  char byte;
  // Set for this wait alone, so that Wake does not cut short a Read or Write.
  wake_event_ = canceller_->wake_event_;
  // Looking at a byte, and not at the socket: TLS also sends records that hold nothing to read.
  const ptrdiff_t seen = tls_ ? RunTls([&] { return SSL_peek(tls_, &byte, 1); }, deadline)
                              : RunPlain([&] { return recv(socket_, &byte, 1, MSG_PEEK); }, POLLIN, deadline);
  wake_event_ = -1;
  // True also when the peer has closed or the connection has failed, so that the caller goes on to
  // Read and learns of it there. The byte was only peeked at and is still to be read.
  return seen >= 0 || (error_ != Result::TimedOut && error_ != Result::Cancelled);
}

template <class Call>
ptrdiff_t BlockingStream::RunPlain(Call call, int events, int64_t deadline) {
  // Tries before it waits, so data that is already there costs no poll. The result is a positive
  // count, 0 once the peer has closed, or -1 with the reason in error_.
  for (;;) {
    if (!Continue()) return -1;
    const ptrdiff_t count = call();
    if (count > 0) return count;
    if (count < 0 && errno == EINTR) continue;
    if (count == 0 || (errno != EAGAIN && errno != EWOULDBLOCK)) {
      error_ = Result::Closed;
      return count;
    }
    if ((error_ = WaitForSocket(socket_, events, canceller_->event_, deadline, wake_event_)) != Result::Ok) return -1;
  }
}

template <class Call>
ptrdiff_t BlockingStream::RunTls(Call call, int64_t deadline) {
  for (;;) {
    if (!Continue()) return -1;
    // SSL_get_error also looks at this thread's error queue, where a leftover from elsewhere would
    // make a mere wait look like a failure.
    ERR_clear_error();
    const int count = call();
    if (count > 0) return count;
    // The direction comes from OpenSSL and not from the caller, since a read may have to send
    // first and a write may have to receive.
    int events = POLLIN;
    switch (SSL_get_error(tls_, count)) {
      case SSL_ERROR_WANT_READ:
        break;
      case SSL_ERROR_WANT_WRITE:
        events = POLLOUT;
        break;
      // The peer said goodbye in the TLS way, so the stream is not broken and the destructor may
      // answer.
      case SSL_ERROR_ZERO_RETURN:
        error_ = Result::Closed;
        return 0;
      case SSL_ERROR_SYSCALL:
        error_ = Result::Closed;
        broken_ = true;
        return -1;
      default:
        error_ = Result::TlsFailed;
        broken_ = true;
        return -1;
    }
    if ((error_ = WaitForSocket(socket_, events, canceller_->event_, deadline, wake_event_)) != Result::Ok) return -1;
  }
}

bool BlockingStream::Continue() {
  // Sets error_ anew at the start of each try, so the outcome of an earlier call does not linger.
  error_ = canceller_->cancelled() ? Result::Cancelled : Result::Ok;
  return error_ == Result::Ok;
}

}  // namespace platform
