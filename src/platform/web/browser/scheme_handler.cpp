/*
 * Serves the loads of the program's own scheme. The handler installed in a profile wraps each job
 * of the engine in a shared request and passes it to the handler from the settings, which may
 * answer at once or keep it and answer from another thread. Each kind of answer goes through one
 * gate that lets the first pass and carries it to the thread where the request was made; there the
 * job is used, if it still lives. A request that is dropped unanswered fails its job.
 */
#include <QBuffer>
#include <QFile>
#include <QPointer>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlSchemeHandler>
#include <atomic>

#include "platform/base/task_runner.h"
#include "platform/web/browser/engine.h"

namespace platform::web {

namespace {

// The engine reads the device on a thread of its own for as long as the job lives.
void ReplyWith(QWebEngineUrlRequestJob* job, const std::string& mime_type, QIODevice* device) {
  // The device has no parent, so the job's end is what frees it.
  QObject::connect(job, &QObject::destroyed, device, &QObject::deleteLater);
  job->reply(QByteArray::fromStdString(mime_type), device);
}

class Request final : public SchemeRequest {
 public:
  explicit Request(QWebEngineUrlRequestJob* job);
  // Does nothing after an answer. What it posts holds no pointer to this request, so it may run
  // after the request has gone.
  ~Request() override { Fail(QWebEngineUrlRequestJob::RequestFailed); }

  const std::string& url() const override { return url_; }
  const std::string& initiator() const override { return initiator_; }
  bool cancelled() const override { return *cancelled_; }
  void Answer(const std::string& mime_type, std::string body) override;
  void AnswerFile(const std::string& mime_type, const std::string& path) override;
  void NotFound() override { Fail(QWebEngineUrlRequestJob::UrlNotFound); }
  void Denied() override { Fail(QWebEngineUrlRequestJob::RequestDenied); }

 private:
  void Fail(QWebEngineUrlRequestJob::Error error);
  // The first reply counts. Runs on the UI thread, and not when the page has gone.
  void Finish(std::function<void(QWebEngineUrlRequestJob*)> reply);

  const std::string url_, initiator_;
  const QPointer<QWebEngineUrlRequestJob> job_;
  const std::shared_ptr<TaskRunner> home_ = TaskRunner::Current();
  // Shared with the job's signal, since the job may outlive the request and the request the job.
  const std::shared_ptr<std::atomic<bool>> cancelled_ = std::make_shared<std::atomic<bool>>(false);
  std::atomic<bool> finished_ = false;
};

// An opaque origin (a sandboxed frame, a data address) is somebody, too: only native loads have no initiator.
Request::Request(QWebEngineUrlRequestJob* job)
    : url_(job->requestUrl().toString(QUrl::FullyEncoded).toStdString()),
      initiator_(job->initiator().toString(QUrl::FullyEncoded).toStdString()),
      job_(job) {
  QObject::connect(job, &QObject::destroyed, [cancelled = cancelled_] { *cancelled = true; });
}

void Request::Answer(const std::string& mime_type, std::string body) {
  Finish([mime_type, body = std::move(body)](QWebEngineUrlRequestJob* job) {
    auto* buffer = new QBuffer;
    // Copies the bytes, so the body may go with the closure.
    buffer->setData(body.data(), static_cast<int>(body.size()));
    buffer->open(QIODevice::ReadOnly);
    ReplyWith(job, mime_type, buffer);
  });
}

void Request::AnswerFile(const std::string& mime_type, const std::string& path) {
  Finish([mime_type, path](QWebEngineUrlRequestJob* job) {
    // Opened when the reply runs, not when it was asked for: a file that has gone by then is
    // reported as not found.
    auto file = std::make_unique<QFile>(QFile::decodeName(path.c_str()));
    if (file->open(QIODevice::ReadOnly)) {
      ReplyWith(job, mime_type, file.release());
    } else {
      job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    }
  });
}

void Request::Fail(QWebEngineUrlRequestJob::Error error) {
  Finish([error](QWebEngineUrlRequestJob* job) { job->fail(error); });
}

void Request::Finish(std::function<void(QWebEngineUrlRequestJob*)> reply) {
  // An exchange, so that of two threads answering together just one goes on.
  if (finished_.exchange(true)) return;
  // The job is tested inside the task, because it may end while the task waits in the queue.
  auto task = [job = job_, reply = std::move(reply)] {
    if (job) reply(job);
  };
  if (home_->IsCurrent()) return task();
  home_->Post(std::move(task));
}

class SchemeHandler : public QWebEngineUrlSchemeHandler {
 public:
  using QWebEngineUrlSchemeHandler::QWebEngineUrlSchemeHandler;

  void requestStarted(QWebEngineUrlRequestJob* job) override {
    const auto request = std::make_shared<Request>(job);
    // With no handler set, the request dies at the end of this function and thereby fails the job.
    if (const auto& handler = internal::GetSettings().scheme_handler) handler(request);
  }
};

}  // namespace

void internal::AddSchemeHandler(QWebEngineProfile* profile) {
  const QByteArray scheme = QByteArray::fromStdString(GetSettings().scheme);
  if (!scheme.isEmpty()) profile->installUrlSchemeHandler(scheme, new SchemeHandler(profile));
}

}  // namespace platform::web
