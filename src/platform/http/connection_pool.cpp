/*
 * Runs curl transfers on a libuv loop without blocking it. Curl tells OnSocket which sockets to
 * watch and OnTimeout how long to wait; libuv then wakes OnReady or the timer, and both lead to
 * Act. Act lets curl go on, collects the transfers that have ended and calls their callbacks.
 * `running_` holds a callback for each transfer between Run and its end or Stop. There are no
 * locks: all calls belong on the loop's thread.
 */
#include "platform/http/connection_pool.h"

#include <curl/curl.h>
#include <uv.h>

#include "platform/base/uv_loop.h"

namespace platform::http {
namespace {

// Kept open for the next request.
constexpr long kMostIdle = 64;

// libuv uses a handle until its close callback has run, on a later turn of the loop, so memory is
// freed there and not at once.
template <class Handle>
void Close(Handle* handle) {
  uv_close(reinterpret_cast<uv_handle_t*>(handle),
           [](uv_handle_t* closed) { delete reinterpret_cast<Handle*>(closed); });
}

}  // namespace

// Must run on the thread whose loop is to drive the transfers. The timer is allocated on its own
// because it outlives the pool until libuv has closed it.
ConnectionPool::ConnectionPool(int most_per_host)
    : runner_(TaskRunner::Current()),
      loop_(UvLoop::CurrentHandle()),
      timer_(new uv_timer_t),
      multi_(curl_multi_init()),
      share_(curl_share_init()) {
  uv_timer_init(loop_, timer_);
  timer_->data = this;
  curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, &ConnectionPool::OnSocket);
  curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
  curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, &ConnectionPool::OnTimeout);
  curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
  curl_multi_setopt(multi_, CURLMOPT_MAX_HOST_CONNECTIONS, static_cast<long>(most_per_host));
  curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, kMostIdle);
  // A multi handle shares connections and names by itself, TLS sessions it does not.
  curl_share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
}

// Transfers leave first, without their callbacks being called, as curl does not free a share that
// is still in use. The timer goes last, since curl may call OnTimeout while it cleans up.
ConnectionPool::~ConnectionPool() {
  while (!running_.empty()) Stop(running_.begin()->first);
  curl_multi_cleanup(multi_);
  curl_share_cleanup(share_);
  Close(timer_);
}

// The easy handle stays the caller's, is not freed here and must live until `done` or Stop. `code`
// is curl's result, 0 for success.
void ConnectionPool::Run(void* easy, std::function<void(int code)> done) {
  running_[easy] = std::move(done);
  curl_easy_setopt(easy, CURLOPT_SHARE, share_);
  curl_multi_add_handle(multi_, easy);
}

void ConnectionPool::Stop(void* easy) {
  // A handle that has ended or was never run is passed over, so calling Stop twice does no harm.
  if (running_.erase(easy) == 0) return;
  curl_multi_remove_handle(multi_, easy);
  curl_easy_setopt(easy, CURLOPT_SHARE, nullptr);
}

// `data` is what curl_multi_assign stored for this socket, so it is null when the socket is new.
int ConnectionPool::OnSocket(void* easy, int socket, int wanted, void* self, void* data) {
  auto pool = static_cast<ConnectionPool*>(self);
  auto poll = static_cast<uv_poll_t*>(data);
  if (wanted == CURL_POLL_REMOVE) {
    if (poll) Close(poll);
    curl_multi_assign(pool->multi_, socket, nullptr);
    return 0;
  }
  if (!poll) {
    poll = new uv_poll_t;
    if (uv_poll_init(pool->loop_, poll, socket) != 0) {
      delete poll;
      return -1;
    }
    poll->data = self;
    curl_multi_assign(pool->multi_, socket, poll);
  }
  // Starting a poll that already runs replaces its events, so a change from reading to writing
  // needs no stop before.
  const int events = (wanted & CURL_POLL_IN ? UV_READABLE : 0) | (wanted & CURL_POLL_OUT ? UV_WRITABLE : 0);
  return uv_poll_start(poll, events, &ConnectionPool::OnReady);
}

int ConnectionPool::OnTimeout(void* multi, long ms, void* self) {
  auto pool = static_cast<ConnectionPool*>(self);
  // The old wait is void in each case; with -1 curl wants no timer, and nothing more happens.
  uv_timer_stop(pool->timer_);
  if (ms == 0) {
    // "At once" comes again and again while data flows. As a task it takes turns with others; libuv would run nothing
    // else.
    pool->runner_->Post(pool->weak_.Bind([pool] { pool->Act(CURL_SOCKET_TIMEOUT, 0); }));
  } else if (ms > 0) {
    // libuv counts from a time it took earlier in this turn of the loop. After long work that lies
    // behind, and the timer would fire too early.
    uv_update_time(pool->loop_);
    uv_timer_start(
        pool->timer_, [](uv_timer_t* due) { static_cast<ConnectionPool*>(due->data)->Act(CURL_SOCKET_TIMEOUT, 0); }, ms,
        0);
  }
  return 0;
}

void ConnectionPool::OnReady(uv_poll_s* poll, int status, int events) {
  uv_os_fd_t socket;
  if (uv_fileno(reinterpret_cast<uv_handle_t*>(poll), &socket) != 0) return;
  // An error is handed on as an event, so that curl looks at the socket and ends the transfer with
  // its own code.
  int ready = status < 0 ? CURL_CSELECT_ERR : 0;
  if (events & UV_READABLE) ready |= CURL_CSELECT_IN;
  if (events & UV_WRITABLE) ready |= CURL_CSELECT_OUT;
  static_cast<ConnectionPool*>(poll->data)->Act(socket, ready);
}

void ConnectionPool::Act(int socket, int events) {
  int count;
  curl_multi_socket_action(multi_, socket, events, &count);
  while (const CURLMsg* message = curl_multi_info_read(multi_, &count)) {
    if (message->msg != CURLMSG_DONE) continue;
    // The message is void once the handle leaves the multi handle, so handle and result are copied
    // before Stop. The callback is moved out too, because Stop erases its entry.
    void* const easy = message->easy_handle;
    const int code = message->data.result;
    const auto done = std::move(running_[easy]);
    Stop(easy);
    // Called after Stop, so the callback can hand the same easy handle to Run again.
    done(code);
  }
}

}  // namespace platform::http
