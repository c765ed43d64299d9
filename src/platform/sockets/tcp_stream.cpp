#include "platform/sockets/tcp_stream.h"

#include <uv.h>

#include <set>
#include <vector>

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/base/uv_loop.h"

namespace platform {
namespace {

constexpr size_t kReadBytes = 64 * 1024;

}  // namespace

// What libuv works with. It outlives its stream until the handle is closed.
struct TcpStream::Connection : std::enable_shared_from_this<Connection> {
  struct Connecting {
    uv_connect_t request;
    Done done;
  };
  struct Writing {
    uv_write_t request;
    std::string data;
    Done done;
  };

  static std::shared_ptr<Connection> Open();
  static Connection* Of(void* handle) { return static_cast<Connection*>(static_cast<uv_handle_t*>(handle)->data); }
  uv_stream_t* stream() { return reinterpret_cast<uv_stream_t*>(&tcp); }

  void Close();
  void Answer(const Done& done, int code);  // not after Close
  void AnswerSoon(Done done, int code);
  void Receive(std::string_view data, int code);

  uv_tcp_t tcp;
  std::function<void(std::string_view data, const std::string& error)> received;
  std::vector<char> buffer;
  std::shared_ptr<Connection> self;  // until libuv has let go of the handle
  bool closed = false;

  // Those of this thread: its loop closes them when it ends.
  static thread_local std::set<Connection*> all;
  static thread_local bool watches_end;
};

thread_local std::set<TcpStream::Connection*> TcpStream::Connection::all;
thread_local bool TcpStream::Connection::watches_end = false;

std::shared_ptr<TcpStream::Connection> TcpStream::Connection::Open() {
  auto connection = std::make_shared<Connection>();
  uv_tcp_init(UvLoop::CurrentHandle(), &connection->tcp);
  connection->tcp.data = connection.get();
  connection->self = connection;
  all.insert(connection.get());
  if (!std::exchange(watches_end, true)) {
    UvLoop::AtEnd([] {
      while (!all.empty()) (*all.begin())->Close();
      watches_end = false;
    });
  }
  return connection;
}

void TcpStream::Connection::Close() {
  if (std::exchange(closed, true)) return;
  all.erase(this);
  uv_close(reinterpret_cast<uv_handle_t*>(&tcp), [](uv_handle_t* handle) { Of(handle)->self.reset(); });
}

void TcpStream::Connection::Answer(const Done& done, int code) {
  if (!closed && done) done(code == 0 ? "" : uv_strerror(code));
}

void TcpStream::Connection::AnswerSoon(Done done, int code) {
  TaskRunner::Current()->Post([self = shared_from_this(), done = std::move(done), code] { self->Answer(done, code); });
}

void TcpStream::Connection::Receive(std::string_view data, int code) {
  if (closed || !received) return;
  const auto call = received;  // it may close the stream
  call(data, code == 0 ? "" : uv_strerror(code));
}

TcpStream::TcpStream() = default;

TcpStream::~TcpStream() {
  Close();
}

void TcpStream::Connect(const std::string& address, uint16_t port, Done done) {
  Close();
  connection_ = Connection::Open();
  sockaddr_storage target;
  int code = uv_ip4_addr(address.c_str(), port, reinterpret_cast<sockaddr_in*>(&target));
  if (code != 0) code = uv_ip6_addr(address.c_str(), port, reinterpret_cast<sockaddr_in6*>(&target));
  if (code != 0) return connection_->AnswerSoon(std::move(done), code);
  uv_tcp_nodelay(&connection_->tcp, 1);
  uv_tcp_keepalive(&connection_->tcp, 1, 60);
  auto* connecting = new Connection::Connecting{{}, done};
  connecting->request.data = connecting;
  code = uv_tcp_connect(
      &connecting->request, &connection_->tcp, reinterpret_cast<sockaddr*>(&target),
      [](uv_connect_t* request, int status) {
        const std::unique_ptr<Connection::Connecting> ended(static_cast<Connection::Connecting*>(request->data));
        Connection::Of(request->handle)->Answer(ended->done, status);
      });
  if (code == 0) return;
  delete connecting;
  connection_->AnswerSoon(std::move(done), code);
}

void TcpStream::StartReading(std::function<void(std::string_view data, const std::string& error)> received) {
  if (!connection_) return;
  connection_->received = std::move(received);
  connection_->buffer.resize(kReadBytes);
  const int code = uv_read_start(
      connection_->stream(),
      [](uv_handle_t* handle, size_t, uv_buf_t* buffer) {
        *buffer = uv_buf_init(Connection::Of(handle)->buffer.data(), kReadBytes);
      },
      [](uv_stream_t* stream, ssize_t count, const uv_buf_t* buffer) {
        if (count == 0) return;  // nothing there after all
        if (count < 0) uv_read_stop(stream);
        const std::string_view data(buffer->base, std::max<ssize_t>(0, count));
        Connection::Of(stream)->Receive(data, count < 0 && count != UV_EOF ? static_cast<int>(count) : 0);
      });
  if (code == 0 || code == UV_EALREADY) return;
  TaskRunner::Current()->Post([connection = connection_, code] { connection->Receive({}, code); });
}

void TcpStream::Write(std::string data, Done done) {
  if (!connection_) return;
  const auto piece_of = [](std::string& bytes) {
    return uv_buf_init(bytes.data(), static_cast<unsigned>(bytes.size()));
  };
  const uv_buf_t whole = piece_of(data);
  const int written = uv_try_write(connection_->stream(), &whole, 1);  // nothing while others wait
  if (written > 0 && static_cast<size_t>(written) == data.size()) return connection_->AnswerSoon(std::move(done), 0);
  if (written > 0) data.erase(0, written);
  auto* writing = new Connection::Writing{{}, std::move(data), done};
  writing->request.data = writing;
  const uv_buf_t piece = piece_of(writing->data);
  const int code = uv_write(&writing->request, connection_->stream(), &piece, 1, [](uv_write_t* request, int status) {
    const std::unique_ptr<Connection::Writing> ended(static_cast<Connection::Writing*>(request->data));
    Connection::Of(request->handle)->Answer(ended->done, status);
  });
  if (code == 0) return;
  delete writing;
  connection_->AnswerSoon(std::move(done), code);
}

void TcpStream::Close() {
  if (connection_) connection_->Close();
  connection_.reset();
}

}  // namespace platform
