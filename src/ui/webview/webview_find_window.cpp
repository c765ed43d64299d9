/*
 * Runs a find bar that does no searching itself: it hands text and direction to request_ and shows
 * the numbers that come back through SetResult. Typing, the buttons and the keys all lead to
 * Request. One timer asks differs_ whether the pane has moved on to other mails and closes the bar
 * then; another marks an answer that is late. When the window ends, the owner gets a last request
 * to stop.
 */
#include "ui/webview/webview_find_window.h"

#include "engine/usage/statistics.h"
#include "platform/window/placement.h"
#include "platform/window/screen.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

enum Action { kNext = 0, kPrevious = 1, kStop = 2 };
constexpr int64_t kMailsCheckMs = 500, kLateMs = 300;

}  // namespace

WebviewFindWindow* WebviewFindWindow::Show(platform::WindowId owner, const Rect& area, Mails mails,
                                           RequestCallback request, DiffersCallback differs) {
  if (mails.empty()) return nullptr;
  qx::Statistics::IncreaseCount("stat_search_webview_count");
  auto* window = new WebviewFindWindow(std::move(mails), std::move(request), std::move(differs));
  // An empty rectangle at the corner of the area: the window's own size is read back after it has
  // been created.
  const Rect anchor{area.left, area.top, area.left, area.top};
  if (!window->Create({.kind = WindowOptions::kTool, .owner = owner, .translucent = true, .rect = anchor})) {
    return nullptr;
  }
  const Rect size = window->GetPos();
  // For an area from 100 to 900 and a bar 300 wide this is (1000 - 300) / 2 = 350.
  const int left = (area.left + area.right - size.width()) / 2;
  const Rect place{left, area.top, left + size.width(), area.top + size.height()};
  window->SetPos(platform::MoveInto(platform::GetMonitorAt(area).work_area, place));  // it may be wider than the view
  window->ShowWindow();
  return window;
}

WebviewFindWindow::WebviewFindWindow(Mails mails, RequestCallback request, DiffersCallback differs)
    : mails_(std::move(mails)), request_(std::move(request)), differs_(std::move(differs)) {}

void WebviewFindWindow::InitWindow() {
  edit_ = FindControl<RichEdit>("rchedt_find");
  count_ = FindControl<Label>("label_count");
  edit_->AttachTextChange([this](const EventArgs&) {
    Request(kNext);
    return true;
  });
  const auto attach = [this](const char* name, std::function<void()> act) {
    FindControl(name)->AttachClick([act = std::move(act)](const EventArgs&) {
      act();
      return true;
    });
  };
  attach("btn_next", [this] { Request(kNext); });
  attach("btn_prev", [this] { Request(kPrevious); });
  attach("btn_close", [this] { Close(); });
  mails_check_.StartRepeating(kMailsCheckMs, [this] {
    if (IsLeft()) Close();
  });
}

bool WebviewFindWindow::IsLeft() const {
  Mails current;
  // Without a differs_ callback the bar stays until somebody closes it.
  return differs_ && differs_(mails_, &current);
}

void WebviewFindWindow::Request(int action) {
  const std::string text = edit_->GetText();
  // An empty text is passed on, too, so the receiver learns that the field has been cleared.
  if (request_) request_(action, text);
  // The dots appear only when no result has come within kLateMs; SetResult stops the timer, so
  // quick answers do not flicker.
  if (!text.empty()) late_.Start(kLateMs, [this] { count_->SetText("…"); });
}

void WebviewFindWindow::FocusText() {
  ActivateWindow();
  edit_->SetFocus();
  edit_->SetSelAll();
}

void WebviewFindWindow::SetResult(int active, int count) {
  late_.Stop();
  count_->SetText(std::to_string(active) + "/" + std::to_string(count));
}

bool WebviewFindWindow::OnKey(const platform::KeyEvent& event) {
  if (event.down && event.key == platform::kKeyReturn) {
    Request(event.modifiers.shift ? kPrevious : kNext);
    return true;
  }
  // Exactly Ctrl+F, which here selects the text for typing anew; with Shift or Alt it goes on to
  // the shortcuts.
  if (event.down && event.key == 'F' && event.modifiers.ctrl && !event.modifiers.shift && !event.modifiers.alt) {
    FocusText();
    return true;
  }
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void WebviewFindWindow::OnFinalMessage() {
  if (request_) request_(kStop, "");
  WindowEx::OnFinalMessage();
}

}  // namespace ui
