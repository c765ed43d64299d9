#pragma once

#include <cstdint>

#include "platform/base/timer.h"
#include "platform/base/weak.h"

class QWebEnginePage;

namespace platform::web::internal {

// Ends the renderer of a page that no longer answers: it has been busy for some seconds, or with paper for minutes.
// Looks only for a while after something was asked of the page, so that an idle client sleeps.
class RendererWatch {
 public:
  // The page outlives this. It may be silent for `patience` seconds.
  RendererWatch(QWebEnginePage* page, unsigned world, int patience) : page_(page), world_(world), patience_(patience) {}
  void Attend();  // something was asked of the page
  // The last one: this watch, or that of another of its pages. Not for paper: what was read has done no harm.
  bool HasEndedRenderer() const;

 private:
  void Look();

  QWebEnginePage* const page_;
  const unsigned world_;
  const int patience_;
  int renderer_ = 0;
  int unanswered_ = 0;  // looks, not time: whatever stops our own loop keeps the answers, too
  bool prints_ = false;
  int64_t attended_ms_ = 0;
  int64_t busy_ms_ = 0, last_busy_ms_ = 0;  // of the renderer's processors, until the first of them and until the last
  Timer timer_;
  WeakBinder answers_;
};

// While this lives, renderers may be busy for minutes: they lay out paper.
class BusyRenderers {
 public:
  BusyRenderers() { ++count_; }
  ~BusyRenderers() { --count_; }
  BusyRenderers(const BusyRenderers&) = delete;
  static bool Any() { return count_ > 0; }

 private:
  inline static int count_ = 0;
};

}  // namespace platform::web::internal
