/*
 * Hands a page's requests for the own scheme to a registered handler, and brings the answer back
 * to the thread on which the request came in. requestStarted copies the addresses into a shared
 * Job, wraps it in a SchemeRequest and passes that on. Answers, refusals and the request's
 * destructor all go through Job::Finish, which lets only the first of them through and touches the
 * engine's job on its home thread alone.
 */
#include "platform/web/scheme_request.h"

#include <QBuffer>
#include <QFile>
#include <QPointer>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlSchemeHandler>
#include <atomic>

#include "platform/base/task_runner.h"
#include "platform/web/engine.h"

namespace platform::web {

// Shared by the request and by the connection that reports the end of the engine's job. The
// addresses are written before the handler sees the request and only read afterwards; the two
// flags change while other threads may look, so they are atomic.
struct SchemeRequest::Job {
  using Reply = std::function<void(QWebEngineUrlRequestJob*)>;

  // The first reply counts. Runs on the UI thread, and not when the page has gone.
  void Finish(Reply reply) {
    // Reads and sets in one step: when two threads answer at once, one gets false and goes on.
    // After an Answer the destructor's failure gets true and ends here.
    if (finished.exchange(true)) return;
    if (home->IsCurrent()) {
      if (job) reply(job);
    } else {
      // The task takes copies and not `this`, as the Job may be gone when it runs. The QPointer is
      // null by then if the engine has deleted its job.
      home->Post([job = job, reply = std::move(reply)] {
        if (job) reply(job);
      });
    }
  }

  std::string url, initiator;
  QPointer<QWebEngineUrlRequestJob> job;
  std::shared_ptr<TaskRunner> home;
  std::atomic<bool> finished = false, cancelled = false;
};

namespace {

std::function<void(const SchemeRequestPtr&)>& GetHandler() {
  // Never deleted, so it can still be used while the process destroys its statics.
  static auto* handler = new std::function<void(const SchemeRequestPtr&)>;
  return *handler;
}

// The engine reads the device on a thread of its own for as long as the job lives.
void Reply(QWebEngineUrlRequestJob* job, const std::string& mime_type, QIODevice* device) {
  // The device has no parent, so this connection is what frees it, and not before the job is gone.
  QObject::connect(job, &QObject::destroyed, device, &QObject::deleteLater);
  job->reply(QByteArray::fromStdString(mime_type), device);
}

SchemeRequest::Job::Reply MakeFailure(QWebEngineUrlRequestJob::Error error) {
  return [error](QWebEngineUrlRequestJob* job) { job->fail(error); };
}

class SchemeHandler : public QWebEngineUrlSchemeHandler {
 public:
  using QWebEngineUrlSchemeHandler::QWebEngineUrlSchemeHandler;

  void requestStarted(QWebEngineUrlRequestJob* engine_job) override {
    auto job = std::make_shared<SchemeRequest::Job>();
    job->url = engine_job->requestUrl().toString(QUrl::FullyEncoded).toStdString();
    // An opaque origin (a sandboxed frame, a data address) is somebody, too: only native loads have none.
    job->initiator = engine_job->initiator().toString(QUrl::FullyEncoded).toStdString();
    job->job = engine_job;
    job->home = TaskRunner::Current();
    // This fires at the end of an answered job as well. It keeps the Job alive as long as the
    // engine's job, without a cycle, since the Job holds only a QPointer in return.
    QObject::connect(engine_job, &QObject::destroyed, this, [job] { job->cancelled = true; });
    auto request = std::make_shared<SchemeRequest>(job);
    // With no handler set, the request's last reference goes at the end of this method, and its
    // destructor fails the job.
    if (GetHandler()) GetHandler()(request);
  }
};

}  // namespace

void internal::AddSchemeHandler(QWebEngineProfile* profile) {
  const QByteArray scheme = QByteArray::fromStdString(GetEngine().scheme);
  // The profile is the handler's parent and deletes it.
  if (!scheme.isEmpty()) profile->installUrlSchemeHandler(scheme, new SchemeHandler(profile));
}

SchemeRequest::SchemeRequest(std::shared_ptr<Job> job) : job_(std::move(job)) {}

SchemeRequest::~SchemeRequest() {
  job_->Finish(MakeFailure(QWebEngineUrlRequestJob::RequestFailed));
}

const std::string& SchemeRequest::url() const {
  return job_->url;
}

const std::string& SchemeRequest::initiator() const {
  return job_->initiator;
}

bool SchemeRequest::cancelled() const {
  return job_->cancelled;
}

void SchemeRequest::Answer(const std::string& mime_type, std::string body) {
  job_->Finish([mime_type, body = std::move(body)](QWebEngineUrlRequestJob* job) {
    // Made inside the reply, so the buffer belongs to the home thread and is not made at all when
    // the page has gone. setData copies the bytes, which the buffer needs because `body` goes with
    // the reply, and it has to come before open.
    auto* buffer = new QBuffer;
    buffer->setData(body.data(), static_cast<int>(body.size()));
    buffer->open(QIODevice::ReadOnly);
    Reply(job, mime_type, buffer);
  });
}

void SchemeRequest::AnswerFile(const std::string& mime_type, const std::string& path) {
  job_->Finish([mime_type, path](QWebEngineUrlRequestJob* job) {
    // Opened only when the reply runs, so a file that cannot be read shows up here as UrlNotFound.
    // The unique_ptr deletes it in that case; otherwise Reply takes it over.
    auto file = std::make_unique<QFile>(QFile::decodeName(path.c_str()));
    if (file->open(QIODevice::ReadOnly)) {
      Reply(job, mime_type, file.release());
    } else {
      job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    }
  });
}

void SchemeRequest::NotFound() {
  job_->Finish(MakeFailure(QWebEngineUrlRequestJob::UrlNotFound));
}

void SchemeRequest::Denied() {
  job_->Finish(MakeFailure(QWebEngineUrlRequestJob::RequestDenied));
}

void SetSchemeHandler(std::function<void(const SchemeRequestPtr&)> handler) {
  GetHandler() = std::move(handler);
}

}  // namespace platform::web
