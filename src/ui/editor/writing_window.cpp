/*
 * Joins the head of a writing window, that is its recipients, subject and tools, to the page in
 * which the text is written. InitHead comes first, since ShowEditor hands the view to the toolbar
 * that InitHead makes. From then on keys, dropped files and toolbar states come back from the page
 * through weak callbacks, and the derived window decides what to do with most of them. Once the
 * focus has gone from the window to its page, a timer folds the head.
 */
#include "ui/editor/writing_window.h"

#include "engine/pages/js_storage_module.h"
#include "engine/pages/js_ui_module.h"
#include "platform/window/screen.h"
#include "shared/thread_manager.h"
#include "ui/base/max_button.h"
#include "ui/editor/editor_view.h"
#include "ui/msgbox/msg_box.h"

namespace ui {

void WritingWindow::InitHead(std::set<int> absent_tools) {
  subject_ = FindControl<RichEdit>("rch_edt_sbj");
  rows_ = std::make_unique<RecipientRows>(
      this, RecipientRows::Events{.changed = [this] { DidChangePeople(); },
                                  .left = [this] { subject_->SetFocus(); },
                                  .forgotten = [this](const std::string& address) { DidForgetContact(address); }});
  // A press on the name of a field, or beside it in its row, is for the field.
  for (const char* name : {"rch_edt_rcvr", "rch_edt_cc", "rch_edt_bcc", "rch_edt_show_one_rcpt", "rch_edt_sbj"}) {
    Control* const field = FindControl(name);
    // The row itself and its first item, which is the name, both pass the press on to the field.
    for (Control* part : {static_cast<Control*>(field->GetParent()), field->GetParent()->GetItemAt(0)}) {
      part->AttachButtonDown([field](const EventArgs&) {
        field->SetFocus();
        return true;
      });
    }
  }
  // Moves on to the text and answers false in every case, so that it can end the handlers below.
  const auto go_to_text = [this] {
    editor_->SetEditFocus();
    rows_->HideEmptyRows();
    return false;
  };
  // The handlers outlive InitHead, so they hold a copy of go_to_text and not a reference to it.
  subject_->AttachReturn([=](const EventArgs&) { return go_to_text(); });
  // With Shift held the answer is true at once and the text is not entered; Tab alone goes to the
  // text.
  subject_->AttachEvent(kEventTab,
                        [=](const EventArgs& args) { return (args.key_state & kHeldShift) != 0 || go_to_text(); });
  toolbar_ = std::make_unique<EditToolbar>(
      this, std::move(absent_tools),
      ToWeakCallback([this](const std::vector<std::string>& paths) { InsertPictures(paths); }));
}

void WritingWindow::ShowEditor(EditorView* view, const std::shared_ptr<qx::JsUIModule>& page) {
  editor_ = view;
  toolbar_->SetView(view);
  // The page is shared and may outlive the window; a weak callback then does nothing.
  page->SetToolbarStatusCallback(ToWeakCallback([this](const std::string& state) { toolbar_->ShowState(state); }));
  const auto host = std::make_shared<qx::AppHost>();
  host->RegisterModule(page);
  host->RegisterModule(std::make_shared<qx::JsStorageModule>());
  FindControl<Box>("cef_browser_box")->Add(view);
  view->CreateBrowser({
      .app_host = host,
      .handler_hub = std::make_shared<DefaultCefHandlerHub>(true, true, ToWeakCallback([this] { OnRendererGone(); })),
      .on_key =
          ToWeakCallback([this](const platform::KeyEvent& event) { return LeaveText(event) || OnPageKey(event); }),
      .on_tab_out = ToWeakCallback([this](bool forward) {
        // Only the way back is taken, to the subject above the text. Forward answers false.
        if (!forward) subject_->SetFocusByKey();  // from where the key leads here
        return !forward;
      }),
      .on_files = ToWeakCallback([this](const std::vector<std::string>& paths) {
        TakeDroppedFiles(paths);
        return true;
      }),
  });
  spell_check_.OnSpellCheckChanged = [view](bool on) { view->EnableSpellingChk(on); };
}

// Tab alone is for the text.
bool WritingWindow::LeaveText(const platform::KeyEvent& event) {
  // Ctrl+Tab leads forward out of the text and Ctrl+Shift+Tab back. With Alt held the key is left
  // alone.
  if (event.key != platform::kKeyTab || !event.modifiers.ctrl || event.modifiers.alt) return false;
  // The release is taken as well as the press, but only the press moves the focus. That happens in
  // a task of its own, after the page's key handler has returned, and is dropped if the window is
  // gone by then.
  if (event.down) shared::PostTaskToMain(ToWeakCallback([=, this] { MoveFocus(!event.modifiers.shift, editor_); }));
  return true;
}

bool WritingWindow::OnHeadClick(const EventArgs& args) {
  const std::string name = args.sender->GetName();
  // The tools come before the people, and both before the buttons of the frame. What none of them
  // knows is answered with false, for the caller to handle.
  if (toolbar_->OnClick(args) || rows_->OnClick(name)) return true;
  if (name == "btn_close") {
    Close();
  } else if (name == "max_restore_btn") {
    ToggleMaximized(this);
  } else {
    return false;
  }
  return true;
}

void WritingWindow::ShowTipsBox(const std::string& text, std::function<void()> closed) {
  ActivateWindow();
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(text);
  box->SetIconType(MsgBox::kIconWarning);
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(GetHandle(), [closed = std::move(closed)](int) {
    if (closed) closed();
  });
}

void WritingWindow::OnFocus(bool focused) {
  // The base class may bring the window to its end, so no member is read before the flag has been
  // asked.
  const WeakFlag alive = GetWeakFlag();
  WindowEx::OnFocus(focused);
  if (!focused && editor_ && !alive.expired()) FoldHeadSoon();
}

// When it is the page that has the keys now, and not another window. What folds takes the text along, which must not
// happen while it is being pressed.
void WritingWindow::FoldHeadSoon() {
  constexpr int64_t kDelayMs = 70;
  fold_timer_.Start(kDelayMs, [this] {
    // The focus has to be in another native window while this one is still the active one. If the
    // user went to a different window, nothing folds and no new try is started.
    if (platform::GetActiveWindow() != GetHandle() || platform::GetFocusedWindow() == GetHandle()) return;
    // Looks again every 70 ms while the button is down: a press of 200 ms is seen at 70 and 140,
    // and the head folds at about 210.
    if (platform::IsHeld(platform::Button::kLeft)) return FoldHeadSoon();
    // Moving the focus runs handlers that may close the window, hence the second question before
    // the fold.
    const WeakFlag alive = GetWeakFlag();
    SetFocus(editor_);  // what was typed above the text is finished
    if (!alive.expired()) FoldHead();
  });
}

void WritingWindow::OnSize(Size size, platform::WindowState state) {
  const WeakFlag alive = GetWeakFlag();
  WindowEx::OnSize(size, state);
  // Sizes also arrive before InitHead has run; subject_ is still null then and the button is left
  // as it is.
  if (!alive.expired() && subject_) ShowMaxButton(this, "btn_black1", state);
}

}  // namespace ui
