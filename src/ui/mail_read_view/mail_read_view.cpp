/*
 * Shows mails in an embedded browser and passes what is asked of it to a controller that holds the
 * model. Start has to come first: it makes the controller, wires the callbacks and page modules,
 * creates the browser and then initializes the controller. Calls to show, clear or refresh before
 * that do nothing. The bar for finding text is a window of its own, tied to this view by callbacks
 * in both directions.
 */
#include "ui/mail_read_view/mail_read_view.h"

#include <algorithm>

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "ui/framework/window.h"
#include "ui/mail_read_view/mail_read_view_controller.h"
#include "ui/webview/mail_context_menu.h"
#include "ui/webview/webview_find_window.h"

namespace ui {

MailReadView::MailReadView() = default;
MailReadView::~MailReadView() = default;

void MailReadView::Start(const Options& options) {
  controller_ = std::make_shared<MailReadViewController>(this);
  // The callbacks are in place before the browser exists, so nothing that the page reports early
  // can miss them.
  controller_->SetSelectMailCallback(options.on_mail_selected);
  controller_->SetMailFetchedCallback(options.on_mail_fetched);
  controller_->SetEmptiedCallback(options.on_emptied);
  const auto host = std::make_shared<qx::AppHost>();
  host->SetWebReadyCallback(
      controller_->ToWeakCallback([this](const std::string& params) { controller_->OnWebReady(params); }));
  // A page for print gets neither the module for the user interface nor the one for storage.
  if (options.mode != kPrintPage) {
    const auto module = std::make_shared<qx::JsUIModule>();
    const auto storage = std::make_shared<qx::JsStorageModule>();
    controller_->RegisterUIModule(module.get());
    controller_->RegisterStorageModule(storage.get());
    host->RegisterModule(module);
    host->RegisterModule(storage);
  }
  GetHandlerHub()->SetContextMenuHandler(std::make_shared<MailContextMenuHandler>(false, [](bool) {}));
  // The host must be complete here, with its modules, since the browser is created with it.
  CreateBrowser({.background = options.background, .app_host = host, .on_key = options.on_key});
  controller_->Initialize(options.mode, {.translation = options.translation, .external = options.external});
}

void MailReadView::ShowMail(const MailReadViewShowRequest& request) {
  if (controller_) controller_->ShowMail(request);
}

void MailReadView::Clear() {
  if (controller_) controller_->ResetView();
}

void MailReadView::Refresh() {
  if (controller_) controller_->Refresh();
}

// The bar lies over the view, and goes when other mails are shown.
void MailReadView::FindText() {
  enum { kNext, kPrevious, kStop };
  if (!GetBrowser() || !GetWindow()) return;
  const platform::WindowId owner = GetWindow()->GetHandle();
  // An open bar only gets the focus again; its text and results stay.
  if (find_window_) return find_window_->FocusText();
  const auto get_mails = [this] {
    WebviewFindWindow::Mails mails;
    for (const entity::MailMetaPtr& mail : controller_->model().mails()) mails.insert(mail->key());
    return mails;
  };
  WebviewFindWindow* const window = WebviewFindWindow::Show(
      owner, GetBrowser()->ScreenRect(), get_mails(), ToWeakCallback([this](int action, const std::string& text) {
        DefaultCefFindHandler* const finder = GetHandlerHub()->GetFindHandler();
        if (action == kStop || text.empty()) {
          // Empty text ends the search as closing does, and the marks in the page go. Only a bar
          // that stays open has its count set back to 0 of 0.
          finder->StopFinding(GetBrowser(), true);
          if (action != kStop && find_window_) find_window_->SetResult(0, 0);
        } else if (action == kNext) {
          finder->Find(GetBrowser(), text);
        } else {
          finder->FindNext(GetBrowser(), false);
        }
      }),
      ToWeakCallback([get_mails](const WebviewFindWindow::Mails& remembered, WebviewFindWindow::Mails* current) {
        // A conversation may grow or shrink meanwhile.
        *current = get_mails();
        // True means that neither set holds the whole of the other, so these are other mails. From
        // {1, 2} to {1, 2, 3} or to {1} the bar stays; from {1, 2} to {2, 3} it goes. Both sets
        // must be sorted for includes.
        return !std::ranges::includes(*current, remembered) && !std::ranges::includes(remembered, *current);
      }));
  if (!window) return;
  find_window_ = window;
  // Results may arrive when the bar has been closed, so the callback keeps its own reference and
  // tests it each time.
  GetHandlerHub()->GetFindHandler()->SetFindResultCallback([window = find_window_](int active, int count) {
    if (window) window->SetResult(active, count);
  });
  window->FocusText();
}

// The answer tells whether there was a bar to close.
bool MailReadView::CloseFindBar() {
  if (!find_window_) return false;
  find_window_->Close(1);
  return true;
}

}  // namespace ui
