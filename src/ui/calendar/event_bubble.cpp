/*
 * Reads an event for a bubble, picks the place of the bubble beside its anchor, and opens it.
 * LoadEvent reads on the database thread and hands the result back through a callback. PlaceBubble
 * only computes, from the same scaled size for each bubble; OpenBubble creates and shows.
 */
#include "ui/calendar/event_bubble.h"

#include <optional>

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/base/main_window_base.h"
#include "ui/fields/calendar_util.h"

namespace ui {

void LoadEvent(int64_t id, std::function<void(const ical::Event&)> loaded) {
  const auto read = [id]() -> std::optional<ical::Event> {
    ical::Event event{.Id = id};
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    if (provider && provider->GetEvent(&event)) return event;
    LOG(ERROR) << "GetEvent failed, event_id=" << id;
    return std::nullopt;
  };
  shared::PostTaskForResult(shared::QX_DB, read, [loaded = std::move(loaded)](const std::optional<ical::Event>& event) {
    // For an event that is missing or deleted the callback does not run at all, so a caller must
    // not wait for it.
    if (event && !event->Deleted) loaded(*event);
  });
}

BubblePlace PlaceBubble(const Rect& anchor, const Rect& bounds) {
  constexpr int kWidth = 380, kHeight = 230;  // with room for arrow and shadow
  const MainWindowBase* const window = GetMainWindow();
  const int width = window->ScaleInt(kWidth), height = window->ScaleInt(kHeight);
  const int center = anchor.left + anchor.width() / 2, middle = anchor.top + anchor.height() / 2;
  // The right side is preferred, then the left; below and above are left for anchors with too
  // little room on both.
  const bool fits_right = bounds.right - anchor.right >= width;
  if (fits_right || anchor.left - bounds.left >= width) {
    // At a scale of 1, a middle of 500 and a bottom of 800 give 730 < 800: the arrow sits near the
    // top and the bubble reaches down.
    return {fits_right ? ArrowWindow::kLeft : ArrowWindow::kRight,
            middle + height < bounds.bottom ? ArrowWindow::kNearTop : ArrowWindow::kNearBottom};
  }
  return {anchor.bottom + height < bounds.bottom ? ArrowWindow::kTop : ArrowWindow::kBottom,
          center - width / 2 < bounds.left    ? ArrowWindow::kNearLeft
          : center + width / 2 > bounds.right ? ArrowWindow::kNearRight
                                              : ArrowWindow::kCenter};
}

void OpenBubble(ArrowWindow* bubble, const Rect& anchor) {
  if (!bubble->Create({.owner = GetMainWindow()->GetHandle(), .rect = anchor})) return;
  bubble->ShowAt(anchor);
  bubble->HoldFocus();
}

}  // namespace ui
