/*
 * Hosts the calendar page in a browser and passes the page's requests to a controller. Start makes
 * the controller and registers both script modules before it creates the browser, because
 * OnBrowserCreated uses the controller without a check.
 */
#include "ui/calendar/calendar_view.h"

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "ui/calendar/calendar_controller.h"

namespace ui {

CalendarView::CalendarView() = default;
CalendarView::~CalendarView() = default;

void CalendarView::Start(const PageViewParams& params) {
  controller_ = std::make_shared<CalendarController>(this);
  const auto module = std::make_shared<qx::JsUIModule>();
  module->SetCalendarEventCallback(
      controller_->ToWeakCallback([this](const std::string& request, const qx::JsQueryPtr& callback) {
        controller_->OnJsEventHandler(request, callback);
      }));
  const auto host = std::make_shared<qx::AppHost>();
  host->RegisterModule(module);
  host->RegisterModule(std::make_shared<qx::JsStorageModule>());
  CreateBrowser({.background = params.background, .app_host = host, .on_key = params.on_key});
}

void CalendarView::OnBrowserCreated(bool created) {
  CefWebView::OnBrowserCreated(created);
  // The controller is set up only once there is a browser; after a failed creation it stays as
  // Start made it.
  if (created) controller_->InitController();
}

}  // namespace ui
