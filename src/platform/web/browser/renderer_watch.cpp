#include "platform/web/browser/renderer_watch.h"

#include <signal.h>
#include <time.h>

#include <QWebEnginePage>

#include "platform/base/log.h"
#include "platform/base/time.h"

namespace platform::web::internal {

namespace {

constexpr int64_t kLookMs = 1000, kAttentionMs = 8000, kPatienceMs = 4000;
constexpr int64_t kBusyMs = 3000;  // on a machine that is busy with other things the answer may take long

int ended_renderer = 0;

int64_t GetBusyMs(int process) {
  clockid_t clock = 0;
  timespec time{};
  if (clock_getcpuclockid(process, &clock) != 0 || clock_gettime(clock, &time) != 0) return 0;
  return time.tv_sec * int64_t{1000} + time.tv_nsec / 1000000;
}

}  // namespace

void RendererWatch::Attend() {
  if (!page_) return;
  attended_ms_ = TicksMs();
  if (const auto renderer = static_cast<int>(page_->renderProcessPid())) renderer_ = renderer;
  if (!timer_.IsRunning()) timer_.StartRepeating(kLookMs, [this] { Look(); });
}

bool RendererWatch::HasEndedRenderer() const {
  return renderer_ != 0 && renderer_ == ended_renderer;
}

void RendererWatch::Look() {
  const int64_t now = TicksMs();
  const auto renderer = static_cast<int>(page_->renderProcessPid());
  if (renderer != renderer_ || BusyRenderers::Any()) asked_ms_ = 0;
  if (renderer != 0) renderer_ = renderer;
  if (asked_ms_ == 0 && (renderer == 0 || now - attended_ms_ > kAttentionMs)) return timer_.Stop();
  if (asked_ms_ == 0) {
    asked_ms_ = now;
    busy_ms_ = GetBusyMs(renderer);
  } else if (now - asked_ms_ >= kPatienceMs && GetBusyMs(renderer) - busy_ms_ >= kBusyMs) {
    LOG(ERROR) << "A renderer no longer answers and is ended";
    ended_renderer = renderer;
    kill(renderer, SIGKILL);
    return timer_.Stop();
  }
  // Asked each time: a document that goes takes its questions along.
  page_->runJavaScript(QStringLiteral("0"), world_, answers_.Bind([this](const QVariant&) { asked_ms_ = 0; }));
}

}  // namespace platform::web::internal
