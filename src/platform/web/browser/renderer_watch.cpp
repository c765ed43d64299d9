#include "platform/web/browser/renderer_watch.h"

#include <signal.h>
#include <time.h>

#include <QWebEnginePage>
#include <utility>

#include "platform/base/log.h"
#include "platform/base/time.h"

namespace platform::web::internal {

namespace {

constexpr int64_t kLookMs = 1000, kAttentionMs = 8000;
constexpr int kPaperPatience = 300;  // hundreds of sheets with tables take half a minute on a fast machine
// Of each look. On a machine that is busy with other things the answer may take long; a page that does nothing at all
// is held by a dialog or by a debugger.
constexpr int64_t kBusyMs = 750, kIdleMs = 20;

int ended_renderer = 0;

int64_t GetBusyMs(int process) {
  clockid_t clock = 0;
  timespec time{};
  if (clock_getcpuclockid(process, &clock) != 0 || clock_gettime(clock, &time) != 0) return 0;
  return time.tv_sec * int64_t{1000} + time.tv_nsec / 1000000;
}

}  // namespace

void RendererWatch::Attend() {
  attended_ms_ = TicksMs();
  const auto renderer = static_cast<int>(page_->renderProcessPid());
  if (renderer != 0 && std::exchange(renderer_, renderer) != renderer) unanswered_ = 0;
  if (!timer_.IsRunning()) timer_.StartRepeating(kLookMs, [this] { Look(); });
}

bool RendererWatch::HasEndedRenderer() const {
  return renderer_ != 0 && renderer_ == ended_renderer;
}

void RendererWatch::Look() {
  const auto renderer = static_cast<int>(page_->renderProcessPid());
  const int64_t busy = renderer != 0 ? GetBusyMs(renderer) : 0;
  const bool is_idle = busy - std::exchange(last_busy_ms_, busy) < kIdleMs;
  const bool prints = BusyRenderers::Any();
  const int patience = prints ? kPaperPatience : patience_;
  if (renderer != renderer_ || is_idle || prints != std::exchange(prints_, prints)) unanswered_ = 0;
  if (renderer != 0) renderer_ = renderer;
  if (unanswered_ == 0) {
    if (renderer == 0 || TicksMs() - attended_ms_ > kAttentionMs) return timer_.Stop();
    busy_ms_ = busy;
  } else if (unanswered_ >= patience && busy - busy_ms_ >= patience * kBusyMs) {
    LOG(ERROR) << "A renderer no longer answers and is ended";
    if (!prints) ended_renderer = renderer;
    unanswered_ = 0;
    kill(renderer, SIGKILL);
    return timer_.Stop();
  }
  ++unanswered_;
  // Asked each time: a document that goes takes its questions along.
  page_->runJavaScript(QStringLiteral("0"), world_, answers_.Bind([this](const QVariant&) { unanswered_ = 0; }));
}

}  // namespace platform::web::internal
