/*
 * Carries one request through the exchanges that its redirects call for, up to one Answer. Begin
 * checks the address and the proxy, then Send starts an Exchange, whose body pieces go to TakeBody
 * and whose end goes to DidSend. From there Follow loops back to Send, or Complete finishes, if
 * need be after a worker has completed the file. Every outcome that is reported goes through End,
 * which calls events_.done; since that may destroy the Transfer, a method must do nothing more
 * after End.
 */
#include "platform/http/transfer.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"

namespace platform::http {
namespace {

constexpr int kMostRedirects = 20;
// Up to 1 MiB of a redirect's own text is accepted; a longer one is cut off and the redirect is
// followed all the same.
constexpr int64_t kMostRedirectBody = 1 << 20;
constexpr int64_t kReportMs = 100;

bool IsWeb(const Url& url) {
  return url.scheme() == "http" || url.scheme() == "https";
}

bool IsSameOrigin(const Url& a, const Url& b) {
  return a.scheme() == b.scheme() && a.host() == b.host() && a.port() == b.port();
}

// Whether its body may hold a login or what the user has written. Those of other methods only ask.
bool TellsSomething(Method method) {
  return method == Method::kPost || method == Method::kPut || method == Method::kPatch ||
         method == Method::kMkcalendar || method == Method::kProppatch;
}

// Without login and query, which may hold secrets.
std::string ForLog(const Url& url) {
  return url.scheme() + "://" + url.host() + ":" + std::to_string(url.port()) + url.path();
}

}  // namespace

Transfer::Transfer(std::shared_ptr<const Request> request, TransferEvents events, ConnectionPool& pool,
                   const std::vector<std::string>& routes)
    : request_(std::move(request)),
      events_(std::move(events)),
      pool_(pool),
      routes_(routes),
      url_(Url::Parse(request_->url)),
      method_(request_->method) {}

Transfer::~Transfer() {
  DropFile();
}

void Transfer::Begin() {
  if (!url_ || !IsWeb(*url_)) return End(Fetcher::kFailed, "not an address of the web");
  // curl would take an empty name for "connect directly".
  const Proxy& proxy = request_->context->proxy;
  if (proxy.kind != Proxy::kNone && proxy.host.empty()) return End(Fetcher::kFailed, "the proxy has no address");
  Send();
}

void Transfer::Send() {
  exchange_ = std::make_unique<Exchange>(request_, *url_, method_, other_origin_, routes_);
  body_size_ = 0;
  exchange_->Run(pool_, {[this](std::string_view data) { return TakeBody(data); },
                         [this](int64_t received, int64_t total, int64_t sent) {
                           progress_ = {received, total, sent};
                           if (TicksMs() - reported_ms_ >= kReportMs) Report();
                         },
                         [this](const std::string& error) { DidSend(error); }});
}

// False refuses the data. The reason waits in refusal_ for DidSend, which puts it before the error
// of the exchange. An oversized redirect body is refused without a reason, because DidSend can
// still follow that redirect.
bool Transfer::TakeBody(std::string_view data) {
  body_size_ += static_cast<int64_t>(data.size());
  if (LeadsOn() && !request_->stop_at_redirect) return body_size_ <= kMostRedirectBody;
  // Only a 2xx answer goes into the file; the text of a 404, say, is kept in body_ under
  // body_limit, and no Download is made for it.
  if (!request_->file.empty() && exchange_->code() / 100 == 2) {
    if (!download_) download_ = std::make_shared<Download>(request_->file);
    if (!download_->Write(data)) refusal_ = "the file could not be written";
  } else if (body_size_ > request_->body_limit) {
    refusal_ = "longer than " + std::to_string(request_->body_limit) + " bytes";
  } else {
    body_.append(data);
  }
  return refusal_.empty();
}

void Transfer::DidSend(const std::string& error) {
  if (!refusal_.empty()) return End(Fetcher::kFailed, refusal_);
  const bool leads_on = LeadsOn();
  // Nobody needs the whole text beside a redirect.
  if (!error.empty() && !(leads_on && body_size_ > kMostRedirectBody)) return End(Fetcher::kFailed, error);
  if (leads_on) return Follow();
  Complete();
}

bool Transfer::LeadsOn() const {
  const int code = exchange_->code();
  const bool redirect = code == 301 || code == 302 || code == 303 || code == 307 || code == 308;
  return redirect && !exchange_->Header("Location").empty();
}

void Transfer::Follow() {
  const auto next = url_->Resolve(exchange_->Header("Location"));
  if (!next || !IsWeb(*next)) return End(Fetcher::kFailed, "led to something that is not an address of the web");
  if (request_->stay_encrypted && url_->scheme() == "https" && next->scheme() != "https") {
    return End(Fetcher::kFailed, "led to an address that is not encrypted");
  }
  const bool leaves = url_->host() != next->host() || (url_->scheme() == "https" && next->scheme() != "https");
  other_origin_ = other_origin_ || !IsSameOrigin(*url_, *next);
  const int code = exchange_->code();
  url_ = next;
  // url_ has already moved on, so the Answer names the target beside the code of the redirect
  // itself.
  if (request_->stop_at_redirect) return Complete();
  if (++redirects_ > kMostRedirects) return End(Fetcher::kFailed, "led on too often");
  // The rest, PROPFIND above all, is asked again at the new address.
  const bool as_get = code == 303 ? method_ != Method::kHead : code <= 302 && method_ == Method::kPost;
  // A 303 turns every method but HEAD into GET, 301 and 302 do so only with POST, and 307 and 308
  // keep the method.
  if (as_get) method_ = Method::kGet;
  // This must see the method after the change: a POST answered with 302 is a GET by now and may go
  // to another host, while with 307 it is still a POST and ends here if it has a body.
  if (leaves && TellsSomething(method_) && !request_->body.empty()) {
    return End(Fetcher::kFailed, "led to another host, which does not get what was sent");
  }
  Send();
}

void Transfer::Complete() {
  // Delivers the last numbers, which the kReportMs throttle may have held back.
  Report();
  if (request_->file.empty() || exchange_->code() / 100 != 2) return End(Fetcher::kSuccess, "");
  if (!download_) download_ = std::make_shared<Download>(request_->file);  // an empty one
  const auto finish = weak_.Bind([this](bool saved) {
    download_.reset();
    saved ? End(Fetcher::kSuccess, "") : End(Fetcher::kFailed, "the file could not be written");
  });
  // Other transfers need not wait for the disk.
  const auto save = [download = download_] { return download->Complete(); };
  // The task holds its own reference to the Download and not `this`, so the object outlives a
  // Transfer that is destroyed while the disk is busy. If the task is not taken, the Transfer ends
  // here as cancelled, which also drops the file.
  if (!WorkerPool::PostForResult(save, finish)) End(Fetcher::kCancelled, "");
}

void Transfer::End(Fetcher::Status status, const std::string& error_text) {
  if (status != Fetcher::kSuccess) DropFile();  // who hears of it finds no piece
  Answer answer{.status = status, .error_text = error_text, .url = url_ ? url_->text() : request_->url};
  answer.was_sent = exchange_ && exchange_->has_asked();
  answer.has_bad_certificate = exchange_ && exchange_->has_bad_certificate();
  // Without success the code stays -1 and headers and body stay empty, even if a server did
  // answer.
  if (status == Fetcher::kSuccess) {
    answer.code = exchange_->code();
    answer.headers = exchange_->headers();
    answer.body = std::move(body_);
  } else if (status == Fetcher::kFailed) {
    LOG(WARNING) << "Request " << (url_ ? ForLog(*url_) : "without address") << ": " << error_text;
  }
  // Moved to the stack first, because the call may destroy this Transfer and with it events_, and
  // also refusal_, to which error_text may refer.
  const auto done = std::move(events_.done);
  done(std::move(answer));
}

void Transfer::DropFile() {
  if (download_) download_->Abandon();  // it may be on its way to the disk
  download_.reset();
}

void Transfer::CheckSilence() {
  const auto since = exchange_ ? exchange_->silent_since() : std::nullopt;
  if (since && TicksMs() - *since >= request_->idle_limit_seconds * int64_t{1000}) {
    End(Fetcher::kFailed, "silent for " + std::to_string(request_->idle_limit_seconds) + " s");
  }
}

// A callback runs only if its own count has grown since the last report, and the text of a
// redirect is not shown as progress. A total of 0 or less is passed on as -1.
void Transfer::Report() {
  const Progress last = std::exchange(reported_, progress_);
  reported_ms_ = TicksMs();
  if (events_.upload_progress && progress_.sent > last.sent) {
    events_.upload_progress(progress_.sent, static_cast<int64_t>(request_->body.size()));
  }
  if (events_.progress && progress_.received > last.received && !LeadsOn()) {
    events_.progress(progress_.received, progress_.total > 0 ? progress_.total : -1);
  }
}

}  // namespace platform::http
