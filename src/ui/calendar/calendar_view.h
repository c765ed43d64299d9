#pragma once

#include <memory>

#include "ui/base/tab_pages.h"
#include "ui/webview/cef_web_view.h"

namespace ui {

class CalendarController;

// The web view with the calendar's page. Started once, when it is in its window.
class CalendarView final : public CefWebView {
 public:
  CalendarView();
  ~CalendarView() override;
  void Start(const PageViewParams& params);
  void OnBrowserCreated(bool created) override;
  CalendarController* GetController() const { return controller_.get(); }  // null before Start

 private:
  std::shared_ptr<CalendarController> controller_;
};

}  // namespace ui
