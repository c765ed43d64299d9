/*
 * Gives scripted servers their connections. Server accepts on one thread and starts another for
 * each client, which wraps the socket in a Peer, runs the script and closes the socket. Peer reads
 * and writes alike with or without TLS and keeps what it received beyond a line for the next read.
 * lock_ guards the open sockets, the threads and the sign that the server is ending.
 */
#include "tests/peers/server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

namespace test {
namespace {

sockaddr_in Loopback(uint16_t port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

}  // namespace

Peer::Peer(int socket) : socket_(socket) {
  const timeval limit = {20, 0};
  setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
  setsockopt(socket_, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof(limit));
  const int on = 1;
  // Without this a short write could wait until the client has acknowledged the one before.
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
}

Peer::~Peer() {
  if (!tls_) return;
  SSL_shutdown(tls_);
  SSL_free(tls_);
}

bool Peer::StartTls(const Certificate& certificate) {
  SSL_CTX* context = SSL_CTX_new(TLS_server_method());
  SSL_CTX_use_certificate_chain_file(context, certificate.file.c_str());
  SSL_CTX_use_PrivateKey_file(context, certificate.key_file.c_str(), SSL_FILETYPE_PEM);
  SSL* tls = SSL_new(context);
  // tls holds its own reference to the context.
  SSL_CTX_free(context);
  SSL_set_fd(tls, socket_);
  if (SSL_accept(tls) == 1) {
    // Set only after a successful handshake; otherwise the Peer goes on in the clear.
    tls_ = tls;
    return true;
  }
  SSL_free(tls);
  return false;
}

std::string Peer::Receive(size_t size) {
  size = std::min<size_t>(size, 65536);
  std::string data(size, '\0');
  const ssize_t count =
      tls_ ? SSL_read(tls_, data.data(), static_cast<int>(size)) : recv(socket_, data.data(), size, 0);
  // The end, an error and the time limit all come out as "".
  data.resize(std::max<ssize_t>(0, count));
  return data;
}

std::string Peer::Read(size_t size) {
  // Buffered bytes are returned without waiting for more, so the result may be shorter than size;
  // ReadExactly repeats for that reason.
  if (buffer_.empty()) return Receive(size);
  std::string data = buffer_.substr(0, size);
  buffer_.erase(0, size);
  return data;
}

std::string Peer::ReadExactly(size_t size) {
  std::string data;
  while (data.size() < size) {
    const std::string more = Read(size - data.size());
    if (more.empty()) break;
    data += more;
  }
  return data;
}

std::string Peer::ReadLine() {
  size_t end;
  while ((end = buffer_.find('\n')) == std::string::npos) {
    const std::string more = Receive(65536);
    // A last line without a line break is returned as it is.
    if (more.empty()) return TakeBuffered();
    buffer_ += more;
  }
  // With "EHLO x\r\nMAIL" buffered, end is 7: the line becomes "EHLO x", and "MAIL" stays for the
  // next read.
  std::string line = buffer_.substr(0, end);
  buffer_.erase(0, end + 1);
  if (line.ends_with('\r')) line.pop_back();
  return line;
}

bool Peer::Write(std::string_view data) {
  while (!data.empty()) {
    // Keeps the size within the int that SSL_write takes.
    const size_t size = std::min<size_t>(data.size(), 1 << 20);
    const ssize_t count =
        tls_ ? SSL_write(tls_, data.data(), static_cast<int>(size)) : send(socket_, data.data(), size, MSG_NOSIGNAL);
    if (count <= 0) return false;
    data.remove_prefix(count);
  }
  return true;
}

void Peer::Reset() {
  // Lingering for 0 seconds makes the later close send a reset instead of an orderly end.
  const linger at_once = {1, 0};
  setsockopt(socket_, SOL_SOCKET, SO_LINGER, &at_once, sizeof(at_once));
}

Server::Server(std::function<void(Peer&)> talk) : talk_(std::move(talk)) {
  listening_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // Port 0 lets the system choose one; getsockname then tells which.
  sockaddr_in address = Loopback(0);
  socklen_t size = sizeof(address);
  const auto any = reinterpret_cast<sockaddr*>(&address);
  if (bind(listening_, any, size) != 0 || listen(listening_, 1000) != 0 || getsockname(listening_, any, &size) != 0) {
    abort();
  }
  port_ = ntohs(address.sin_port);
  accepting_ = std::thread(&Server::Accept, this);
}

Server::~Server() {
  {
    std::lock_guard guard(lock_);
    ending_ = true;
    for (int socket : open_) shutdown(socket, SHUT_RDWR);
  }
  shutdown(listening_, SHUT_RDWR);  // wakes accept
  // After this threads_ no longer grows and can be walked without the lock. Holding it would block
  // forever, as each Talk takes it before it ends.
  accepting_.join();
  for (std::thread& thread : threads_) thread.join();
  close(listening_);
}

void Server::Accept() {
  for (;;) {
    const int socket = accept4(listening_, nullptr, nullptr, SOCK_CLOEXEC);
    std::lock_guard guard(lock_);
    // A connection that slips in while the server ends is closed here, since the destructor has
    // already cut the others.
    if (socket < 0 || ending_) {
      if (socket >= 0) close(socket);
      return;
    }
    ++connections_;
    open_.push_back(socket);
    threads_.emplace_back(&Server::Talk, this, socket);
  }
}

void Server::Talk(int socket) {
  {
    Peer peer(socket);
    talk_(peer);
  }
  std::lock_guard guard(lock_);
  // Removed and closed under one lock, or the destructor could shut down a number that the system
  // has given to something else.
  std::erase(open_, socket);
  close(socket);
}

int ConnectToLoopback(uint16_t port) {
  const int connected = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address = Loopback(port);
  if (connect(connected, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) return connected;
  close(connected);
  return -1;
}

}  // namespace test
