/*
 * Shows a small window with the translation of a text, beginning with a waiting box that gives way
 * to the result or to an error. ShowWindowAndTrans creates the window, starts the request, places
 * the window and only then shows it. The answer of client_ ends in ShowResult or ShowError, and
 * both place the window again. start_time_ tells whether an answer is still awaited, and
 * menu_open_ keeps the window alive while its own menu has the focus.
 */
#include "ui/webview/selection_translate_window.h"

#include <algorithm>

#include "engine/translation/mail_translator.h"
#include "engine/usage/statistics.h"
#include "platform/base/task_runner.h"
#include "platform/window/offered_data.h"
#include "platform/window/screen.h"
#include "shared/html_entities.h"
#include "shared/service_settings.h"
#include "ui/framework/label.h"
#include "ui/menu/menu_ex.h"
#include "ui/webview/page_link.h"

namespace ui {
namespace {

constexpr char kName[] = "HyperTranslateWindow";

}  // namespace

// The menu from which it comes has gone by then, and the focus has come to rest.
void SelectionTranslateWindow::ShowWindowAndTrans(platform::WindowId owner, Point screen, const std::string& text) {
  constexpr int64_t kMenuMs = 100;
  platform::TaskRunner::Current()->PostDelayed(kMenuMs, [owner, screen, text] {
    auto* const window = new SelectionTranslateWindow;
    if (!window->CreateOver(owner, {.kind = platform::WindowOptions::kTool})) return;
    window->Translate(text);
    window->Place(screen);
    window->ShowWindow();
  });
}

SelectionTranslateWindow::SelectionTranslateWindow()
    : DialogWindow(kName, "mail_translation", "hyper_translate_window.xml") {
  qx::Statistics::IncreaseCount("op_use_sel_trans_count");
}

SelectionTranslateWindow::~SelectionTranslateWindow() {
  // Still set only if the window goes before its answer has come; a finished request has put it
  // back to 0.
  if (start_time_ != 0) qx::CountTranslationTime("stat_sel_trans_terminated_time", start_time_);
}

void SelectionTranslateWindow::InitWindow() {
  text_ = FindControl<RichEdit>("rchedt_content");
  text_->SetCaretHiddenWhenReadOnly();
  text_->SetAttribute("menu", "true");
  text_->AttachEvent(kEventMenu, [this](const EventArgs&) {
    ShowTextMenu(platform::GetCursorPosition());
    return true;
  });
  // Without a configured address the button would have nothing to open.
  FindControl("btn_open_veskel_link")->SetEnabled(!shared::GetServiceText("pages.translation").empty());
}

void SelectionTranslateWindow::Translate(const std::string& text) {
  start_time_ = platform::NowSeconds();
  const auto none = std::make_shared<const std::string>();
  // Escaped, so that a "<" in the mail's text is taken as a character and not as the start of a
  // tag.
  client_.Start({std::make_shared<const std::string>(shared::EscapeForHtml(text)), none},
                [this](const shared::ErrorPtr& error, const protocol::TranslateTexts& texts) {
                  // Cleared before the error is looked at, so that the destructor does not count a
                  // failed request as broken off, too.
                  const int64_t started = std::exchange(start_time_, 0);
                  if (error) return ShowError(*error);
                  qx::CountTranslationTime("stat_sel_trans_success_time", started);
                  const auto translation = qx::GetPlainTranslation(texts);
                  ShowResult(translation ? *translation : "");
                });
}

void SelectionTranslateWindow::ShowResult(const std::string& text) {
  FindControl("box_is_translating")->SetVisible(false);
  FindControl("box_content")->SetVisible(true);
  text_->SetText(text);
  // The result may need more room than the waiting box did, so the window is measured and fitted
  // again from its present corner.
  Place({GetPos(true).left, GetPos(true).top});
  text_->SetFocus();
}

void SelectionTranslateWindow::ShowError(const shared::Error& error) {
  constexpr std::pair<const char*, const char*> kErrors[] = {
      {"STRID_TRANS_ERROR_DEFAULT", "stat_sel_trans_default_error_count"},
      {"STRID_TRANS_ERROR_TIME_OUT", "stat_sel_trans_timeout_count"},
      {"STRID_TRANS_ERROR_NET_BROKEN", ""},
      {"STRID_TRANS_TEXT_ERROR_TOO_LARGE", "stat_sel_trans_text_outlimit_count"}};
  // The code is the index of the row, so the order of kErrors has to follow the codes. A code
  // above kTextTooLong is capped to it.
  const auto& [text_id, event] = kErrors[std::min<size_t>(error.code, protocol::kTextTooLong)];
  // An empty event, as for the broken network, is not counted.
  if (*event) qx::Statistics::IncreaseCount(event);
  FindControl("box_is_translating")->SetVisible(false);
  FindControl("box_translate_error")->SetVisible(true);
  FindControl<Label>("lab_error_tips")->SetTextId(text_id);
  Place({GetPos(true).left, GetPos(true).top});
}

void SelectionTranslateWindow::Place(Point screen) {
  const Size size = GetInitSize();
  const Rect room = platform::GetMonitorAt({screen.x, screen.y, screen.x + 1, screen.y + 1}).work_area;
  // In a work area from 0 to 1920, a window 400 wide asked for at 1800 moves to 1520. The inner
  // max keeps the upper bound from falling below the lower one, which clamp does not allow; a
  // window wider than the area starts at its left edge.
  const int left = std::clamp(screen.x, room.left, std::max(room.left, room.right - size.width));
  const int top = std::clamp(screen.y, room.top, std::max(room.top, room.bottom - size.height));
  SetPos({left, top, left + size.width, top + size.height}, true);
}

void SelectionTranslateWindow::OnClick(const std::string& name) {
  if (name == "btn_open_veskel_link") OpenPageLink(GetHandle(), shared::GetServiceText("pages.translation"));
  if (name == "btn_copy") platform::SetClipboard({.text = text_->GetText()});
}

void SelectionTranslateWindow::ShowTextMenu(Point screen) {
  // Weak, since the menu may still call when this window has gone.
  const auto copy = ToWeakCallback([this] { text_->Copy(); });
  const auto select_all = ToWeakCallback([this] { text_->SetSelAll(); });
  auto* const menu = new MenuEx;
  menu_open_ = menu->Show(
      {{.text_id = "STRID_COPY", .chosen = copy}, {.text_id = "STRID_SELECTALL", .chosen = select_all}}, screen);
  if (!menu_open_) return;
  // The focus returns to the text, so that the next loss of it closes the window as usual.
  menu->AttachWindowClose(ToWeakCallback([this](const EventArgs&) {
    menu_open_ = false;
    text_->SetFocus();
    return true;
  }));
  menu->AdjustPosition();
}

void SelectionTranslateWindow::OnFocus(bool focused) {
  // The base class may destroy this window while it handles the focus, so the flag is taken before
  // and asked before any member is read.
  const WeakFlag alive = GetWeakFlag();
  DialogWindow::OnFocus(focused);
  if (!alive.expired() && !focused && !menu_open_) Close(1);
}

}  // namespace ui
