/*
 * Holds a request and its answer on the caller's thread while the transfer runs on the network's.
 * The setters fill a shared Request, which must be finished before Start, since the other thread
 * reads it from then on without a lock. Start posts the work to the network; progress and the
 * answer come back as tasks on the thread that started it, bound weakly so that they lapse with
 * the fetcher. The getters read the stored answer.
 */
#include "platform/http/fetcher.h"

#include <strings.h>

#include <atomic>

#include "platform/base/log.h"
#include "platform/base/weak.h"
#include "platform/http/network.h"

namespace platform::http {
namespace {

std::atomic<uint64_t> last_id = 0;

// A function for any thread that runs `call`, which is bound weakly, as a task on this one.
template <class... Args>
std::function<void(Args...)> ComeHome(std::function<void(Args...)> call) {
  // The runner is taken here, on the thread that calls ComeHome; the returned function may then
  // run on another.
  return [home = TaskRunner::Current(), call = std::move(call)](Args... args) {
    home->Post([call, ... args = std::move(args)]() mutable { call(std::move(args)...); });
  };
}

}  // namespace

class Fetcher::Impl {
 public:
  void Begin();
  void DidAnswer(Answer got);

  const uint64_t id = ++last_id;
  // Shared, so that the network can still read it after the fetcher is deleted.
  const std::shared_ptr<Request> request = std::make_shared<Request>();
  std::function<void(int64_t, int64_t)> progress, upload_progress;
  std::function<void()> done;
  bool started = false;
  Answer answer;
  WeakBinder weak;
};

void Fetcher::Impl::Begin() {
  // The caller's functions stay on this thread, with all that they hold. Each may delete the fetcher.
  const auto report = [this](std::function<void(int64_t, int64_t)> Impl::*progress) {
    return ComeHome(std::function<void(int64_t, int64_t)>(weak.Bind([this, progress](int64_t moved, int64_t total) {
      // A copy, because the call may delete the fetcher, and with it the member that would be
      // running.
      const auto call = this->*progress;
      call(moved, total);
    })));
  };
  TransferEvents events;
  if (progress) events.progress = report(&Impl::progress);
  if (upload_progress) events.upload_progress = report(&Impl::upload_progress);
  events.done = ComeHome(std::function<void(Answer)>(weak.Bind([this](Answer got) { DidAnswer(std::move(got)); })));
  const auto begin = [id = id, request = request, events](Network& network) { network.Begin(id, request, events); };
  // Even a refusal goes through ComeHome, so `done` runs as a later task and not inside Start.
  if (!PostToNetwork(begin)) events.done({.status = kCancelled, .url = request->url});
}

void Fetcher::Impl::DidAnswer(Answer got) {
  answer = std::move(got);
  // Moved out after the answer is stored: `done` can read the answer, and may delete this object,
  // of which nothing is touched afterwards.
  const auto call = std::move(done);
  if (call) call();
}

Fetcher::Fetcher(const std::string& url, Method method, ContextPtr context) : impl_(std::make_unique<Impl>()) {
  impl_->request->url = impl_->answer.url = url;
  impl_->request->method = method;
  // The network reads the context without a check for null, so none becomes a default one.
  impl_->request->context = context ? std::move(context) : std::make_shared<const Context>();
}

Fetcher::~Fetcher() {
  // There is no transfer to cancel before Start or once the answer is here.
  if (!impl_->started || impl_->answer.status != kPending) return;
  PostToNetwork([id = impl_->id](Network& network) { network.Cancel(id); });
}

void Fetcher::AddHeader(const std::string& line) {
  const size_t colon = line.find(':');
  // The length of 3 counts the null character too; without it the set would end after the line
  // feed.
  if (colon == 0 || colon == std::string::npos ||
      line.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) {
    // Stops at the colon, since the value may be a login; without a colon, at 40 characters.
    LOG(ERROR) << "Not a header line: " << line.substr(0, std::min(colon, size_t{40}));
    return;
  }
  impl_->request->headers.push_back(line);
}

void Fetcher::SetBody(const std::string& content_type, std::string body) {
  impl_->request->content_type = content_type;
  impl_->request->body = std::move(body);
}

void Fetcher::SetReferrer(const std::string& url) {
  impl_->request->referrer = url;
}

void Fetcher::SetStopAtRedirect(bool stop) {
  impl_->request->stop_at_redirect = stop;
}

void Fetcher::SetStayEncrypted(bool stay) {
  impl_->request->stay_encrypted = stay;
}

void Fetcher::SaveTo(const std::string& path) {
  impl_->request->file = path;
}

void Fetcher::SetProgress(std::function<void(int64_t received, int64_t total)> progress) {
  impl_->progress = std::move(progress);
}

void Fetcher::SetUploadProgress(std::function<void(int64_t sent, int64_t total)> progress) {
  impl_->upload_progress = std::move(progress);
}

void Fetcher::SetIdleLimit(int seconds) {
  impl_->request->idle_limit_seconds = seconds;
}

void Fetcher::SetBodyLimit(int64_t bytes) {
  impl_->request->body_limit = bytes;
}

void Fetcher::Start(std::function<void()> done) {
  // A refused call returns without calling `done`.
  if (impl_->started || !TaskRunner::Current()) {
    LOG(ERROR) << (impl_->started ? "A request starts once" : "A request needs a thread with a loop");
    return;
  }
  impl_->started = true;
  impl_->done = std::move(done);
  impl_->Begin();
}

Fetcher::Status Fetcher::status() const {
  return impl_->answer.status;
}

bool Fetcher::was_sent() const {
  return impl_->answer.was_sent;
}

bool Fetcher::has_bad_certificate() const {
  return impl_->answer.has_bad_certificate;
}

int Fetcher::code() const {
  return impl_->answer.code;
}

std::string Fetcher::error_text() const {
  return impl_->answer.error_text;
}

const std::string& Fetcher::url() const {
  return impl_->answer.url;
}

std::string Fetcher::GetHeader(std::string_view name) const {
  const auto all = GetHeaders(name);
  return all.empty() ? "" : all.front();
}

std::vector<std::string> Fetcher::GetHeaders(std::string_view name) const {
  std::vector<std::string> values;
  for (const auto& [other, value] : impl_->answer.headers) {
    // Sizes first, as strncasecmp alone would let "Content" match "Content-Type".
    if (other.size() == name.size() && strncasecmp(other.data(), name.data(), name.size()) == 0)
      values.push_back(value);
  }
  return values;
}

const std::string& Fetcher::body() const {
  return impl_->answer.body;
}

std::string Fetcher::TakeBody() {
  return std::move(impl_->answer.body);
}

}  // namespace platform::http
