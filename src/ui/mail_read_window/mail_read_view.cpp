/*
 * Sets up the browser control that shows mails and wires it to its controller, which it owns and
 * to which it hands the requests for showing, clearing and refreshing. Start has to come first: it
 * makes the controller, gives the page its callbacks, creates the browser and only then lets the
 * controller load a page. The zoom is one application setting: a key or wheel step stores it and
 * passes it on to each registered view, print pages being left out. The find bar is a window of
 * its own, held weakly, whose requests go to the finder of the browser and whose counts come back
 * from there.
 */
#include "ui/mail_read_window/mail_read_view.h"

#include <algorithm>
#include <set>

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "model/settings/config_service_manager.h"
#include "ui/framework/window.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/webview/mail_context_menu.h"
#include "ui/webview/page_script.h"
#include "ui/webview/webview_find_window.h"

namespace ui {
namespace {

constexpr char kZoomKey[] = "MailZoom";  // percent
constexpr int64_t kStoreMs = 1000;
constexpr int kUsual = 100;
// Ascending, since a step is a move by one place. kUsual must stay among them: GetZoom falls back
// on it, and StepZoom looks up its place.
constexpr int kZooms[] = {50, 67, 75, 80, 90, kUsual, 110, 125, 150, 175, 200, 250, 300};

// Never destroyed, so that a view that goes late at exit can still take itself out.
std::set<MailReadView*>& GetViews() {
  static auto* views = new std::set<MailReadView*>;
  return *views;
}

// A stored value that is not in the table, such as 95, counts as 100. StepZoom therefore finds its
// place each time.
int GetZoom() {
  const int zoom = config::GetAppInt(kZoomKey);
  return std::ranges::count(kZooms, zoom) > 0 ? zoom : kUsual;
}

void StoreZoom(int zoom) {
  if (zoom == GetZoom()) return;
  config::SetAppInt(kZoomKey, zoom);
  if (config::ConfigService* const service = config::GetAppConfigService()) service->SerializeAfter(kStoreMs);
  for (MailReadView* view : GetViews()) view->SetZoom(zoom / 100.0);
}

// At 100, place 5, one step up gives place 6 and 110. At 300, place 12, the clamp keeps 12, and
// StoreZoom returns since nothing has changed.
void StepZoom(int steps) {
  const int last = std::size(kZooms) - 1, place = std::ranges::find(kZooms, GetZoom()) - kZooms;
  StoreZoom(kZooms[std::clamp(place + steps, 0, last)]);
}

}  // namespace

MailReadView::MailReadView() = default;

MailReadView::~MailReadView() {
  GetViews().erase(this);
}

// The controller comes before the host, whose callback is bound to its lifetime, and Initialize
// comes last because it loads a page into the browser made just before.
void MailReadView::Start(const Options& options) {
  controller_ = std::make_shared<MailReadViewController>(this);
  controller_->SetSelectMailCallback(options.on_mail_selected);
  controller_->SetForeignMailCallback(options.on_mail_is_foreign);
  controller_->SetFetchFailedCallback(options.on_fetch_failed);
  controller_->SetEmptiedCallback(options.on_emptied);
  const auto host = std::make_shared<qx::AppHost>();
  host->SetWebReadyCallback(
      controller_->ToWeakCallback([this](const std::string& params) { controller_->OnWebReady(params); }));
  // A print page gets no modules, so it has no way to ask for menus, flags or further mails.
  if (options.mode != kPrintPage) {
    const auto module = std::make_shared<qx::JsUIModule>();
    const auto storage = std::make_shared<qx::JsStorageModule>();
    controller_->RegisterUIModule(module.get());
    controller_->RegisterStorageModule(storage.get());
    host->RegisterModule(module);
    host->RegisterModule(storage);
  }
  GetHandlerHub()->SetContextMenuHandler(std::make_shared<MailContextMenuHandler>(false, [](bool) {}));
  // Paper has a size of its own.
  if (options.mode != kPrintPage) {
    GetViews().insert(this);
    SetZoom(GetZoom() / 100.0);
  }
  CreateBrowser({.background = options.background,
                 .app_host = host,
                 .shows_mails = true,
                 .on_key = options.on_key,
                 .on_wheel = [this](const platform::WheelEvent& event) { return ZoomByWheel(event); }});
  controller_->Initialize(options.mode, {.translation = options.translation, .external = options.external});
}

void MailReadView::ShowMail(const MailReadViewShowRequest& request) {
  if (controller_) controller_->ShowMail(request);
}

void MailReadView::PrepareMails(const entity::MailMetas& mails) {
  if (controller_) controller_->PrepareMails(mails);
}

void MailReadView::Clear() {
  if (controller_) controller_->ResetView();
}

void MailReadView::Refresh() {
  if (controller_) controller_->Refresh();
}

bool MailReadView::ZoomByKey(const platform::KeyEvent& event) {
  constexpr int kPlus = 187, kMinus = 189, kNumpadPlus = 107, kNumpadMinus = 109;
  // Ctrl with Alt is what AltGr sends on Windows, and that types characters, so it is left to the
  // page. Shift is let through for plus and minus, but not for 0.
  if (!event.down || !event.modifiers.ctrl || event.modifiers.alt) return false;
  if (event.key == kPlus || event.key == kNumpadPlus) {
    StepZoom(1);
  } else if (event.key == kMinus || event.key == kNumpadMinus) {
    StepZoom(-1);
  } else if ((event.key == '0' || event.key == platform::kKeyNumpad0) && !event.modifiers.shift) {
    StoreZoom(kUsual);
  } else {
    return false;
  }
  return true;
}

bool MailReadView::ZoomByWheel(const platform::WheelEvent& event) {
  constexpr int kNotch = 120;
  if (!event.modifiers.ctrl || !GetViews().contains(this)) return false;
  // Small turns add up: three of 50 make 150, which is one step with 30 kept. Division and
  // remainder both round toward zero, so -150 gives one step down and keeps -30.
  wheel_ += event.delta;
  if (const int steps = wheel_ / kNotch; steps != 0) StepZoom(steps);
  wheel_ %= kNotch;
  return true;
}

void MailReadView::TurnPage(bool forward) {
  if (controller_) controller_->ExecuteScript(WebUICall("turnPage", forward ? "1" : "-1"), kDefaultWebReadyKey);
}

void MailReadView::EnterText() {
  SetFocus();
  if (controller_) controller_->ExecuteScript(WebUICall("enterText"), kDefaultWebReadyKey);
}

// It lies over the view, and goes when other mails are shown.
void MailReadView::ShowFindBar() {
  if (!GetBrowser() || !GetWindow()) return;
  if (find_window_) return find_window_->FocusText();
  WebviewFindWindow::Mails mails;
  // Called only to fill the set of mails; compared with nothing remembered, the answer is false.
  SelectionDiffers({}, &mails);
  WebviewFindWindow* const window = WebviewFindWindow::Show(
      GetWindow()->GetHandle(), GetBrowser()->ScreenRect(), std::move(mails),
      ToWeakCallback([this](int action, const std::string& text) { OnFindRequest(action, text); }),
      ToWeakCallback([this](const auto& remembered, auto* current) { return SelectionDiffers(remembered, current); }));
  if (!window) return;
  find_window_ = window;
  GetHandlerHub()->GetFindHandler()->SetFindResultCallback(
      ToWeakCallback([this](int active, int count) { OnFindResult(active, count); }));
  window->FocusText();
}

void MailReadView::OnFindRequest(int action, const std::string& text) {
  enum { kNext, kPrevious, kStop };
  DefaultCefFindHandler* const finder = GetHandlerHub()->GetFindHandler();
  // Empty text ends the search like kStop, but the bar is still there and has its count put back
  // to 0. New text starts a search, and the same text again moves to the next or previous hit.
  if (action == kStop || text.empty()) {
    finder->StopFinding(GetBrowser(), true);
    if (action != kStop) OnFindResult(0, 0);
  } else if (finder->text() != text) {
    finder->Find(GetBrowser(), text);
  } else {
    finder->FindNext(GetBrowser(), action == kNext);
  }
}

void MailReadView::OnFindResult(int active, int count) {
  if (find_window_) find_window_->SetResult(active, count);
}

// A conversation may grow or shrink meanwhile.
bool MailReadView::SelectionDiffers(const std::set<entity::MailKey>& remembered,
                                    std::set<entity::MailKey>* current) const {
  // Adds to the set without emptying it, so the caller must pass an empty one.
  for (const entity::MailMetaPtr& mail : controller_->model().mails()) current->insert(mail->key());
  // True only when neither set contains the other. With A and B remembered, A, B and C now is
  // growth and A alone is shrinkage, both false; B and C is another selection.
  return !std::ranges::includes(*current, remembered) && !std::ranges::includes(remembered, *current);
}

void MailReadView::FindAgain() {
  if (!find_window_ || find_window_->IsLeft()) return;
  DefaultCefFindHandler* const finder = GetHandlerHub()->GetFindHandler();
  finder->Find(GetBrowser(), finder->text());
}

bool MailReadView::CloseFindBar() {
  if (!find_window_) return false;
  find_window_->Close(1);
  return true;
}

}  // namespace ui
