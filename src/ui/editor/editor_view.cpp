/*
 * Turns editing commands into script and hands it to the page. Apart from pasting and the spell
 * check, the commands call SetEditFocus first, so that the text has the focus before it is
 * changed. Run is the one way out: it asks GetScripts for the controller at each call, and without
 * one the script is dropped.
 */
#include "ui/editor/editor_view.h"

#include "shared/json.h"
#include "shared/thread_manager.h"
#include "ui/base/clipboard_util.h"
#include "ui/framework/window.h"
#include "ui/webview/mail_context_menu.h"
#include "ui/webview/page_script.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

void EditorView::InstallContextMenu() {
  // One handler serves the view for good; a second call changes nothing.
  if (menu_) return;
  menu_ = std::make_shared<MailContextMenuHandler>(true, ToWeakCallback([this](bool keep_format) {
                                                     if (!keep_format) PasetAsPlaintext();
                                                   }));
  GetHandlerHub()->SetContextMenuHandler(menu_);
}

void EditorView::SetEditFocus() {
  // The page is told to focus its editor once only. Later calls just bring the keyboard back to
  // the browser.
  if (!focused_once_) Run(PageCall("cmd.focusEditor"));
  focused_once_ = true;
  shared::PostTaskToMain(ToWeakCallback([this] {
    // When the task runs, the view may have left its window or another window may be active, which
    // must not lose the keyboard to this one.
    if (GetWindow() && platform::GetActiveWindow() == GetWindow()->GetHandle()) SetFocusToBrowser();
  }));
}

void EditorView::AlignContent(Alignment alignment) {
  SetEditFocus();
  shared::Json align;
  align.Set("align", alignment == kRight ? "right" : alignment == kCenter ? "center" : "left");
  Run(WebUICall("alignContent", shared::JsonWrite(align)));
}

void EditorView::InsertImage(std::string_view url, std::string_view file_name) {
  SetEditFocus();
  Run(PageCall("cmd.insertImage", {JsonText(url), JsonText(file_name)}));
}

void EditorView::InsertForm(int rows, int columns) {
  SetEditFocus();
  shared::Json size;
  size.Set("row", rows);
  size.Set("col", columns);
  Run(WebUICall("insertTable", shared::JsonWrite(size)));
}

void EditorView::PasetAsPlaintext() {
  std::string text;
  // A clipboard without text, such as one with only a picture, sends nothing to the page.
  if (!GetClipboardPlainText(&text) || text.empty()) return;
  shared::Json content;
  content.Set("content", text);
  Run(WebUICall("pasteAsPlaintext", shared::JsonWrite(content)));
}

void EditorView::EnableSpellingChk(bool on) {
  Run(WebUICall("useSpellCheck", on ? "true" : "false"));
}

void EditorView::Run(const std::string& script) {
  if (WebViewControllerBase* const page = GetScripts()) page->ExecuteScript(script, kDefaultWebReadyKey);
}

void EditorView::RunFocused(std::string_view function) {
  SetEditFocus();
  Run(PageCall(function));
}

void EditorView::RunFocused(std::string_view function, std::string_view argument) {
  SetEditFocus();
  Run(PageCall(function, {JsonText(argument)}));
}

}  // namespace ui
