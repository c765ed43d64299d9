/*
 * Runs the screenshot window from capture to outcome. Start takes the picture, creates the window
 * and shows it; InitWindow wires the controls and calls Reselect, which begins the search for a
 * window under the pointer. Keys, buttons and menu rows end in OnCommand, Finish or Cancel. These
 * fill outcome_ before they call Close, because the destructor is what reports it to done_.
 */
#include "ui/screenshot/tracker_window.h"

#include "platform/base/task_runner.h"
#include "platform/base/time.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "platform/window/dialogs.h"
#include "platform/window/offered_data.h"
#include "platform/window/screen_capture.h"
#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/msgbox/msg_box.h"
#include "ui/screenshot/canvas_container.h"
#include "ui/screenshot/text_rich_edit.h"
#include "ui/screenshot/tool_settings.h"
#include "ui/utils/file_dialogs.h"
#include "ui/utils/image_util.h"

namespace ui {
namespace {

constexpr int64_t kSettleMs = 200;  // for the desktop to take a window away

platform::ImagePtr Darken(const platform::ImagePtr& picture) {
  constexpr uint32_t kVeil = 0x5F000000;
  const Rect all = {0, 0, picture->width(), picture->height()};
  const auto dark = platform::Image::Make(all.right, all.bottom);
  // Without memory for a copy the undarkened picture serves as the mask, so drawing goes on.
  if (!dark) return picture;
  platform::Canvas canvas(dark);
  canvas.DrawImage(picture, all, all);
  canvas.FillRect(all, kVeil);
  return dark;
}

void ShowFailure(std::string text) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetIconType(MsgBox::kIconWrong);
  box->SetSubject(std::move(text));
  box->SetButtonTexts("STRID_KNOWN", "", "");
  box->Show();
}

void Tell(const TrackerWindow::Callback& done, const ScreenshotOutcome& outcome) {
  // Posted with copies, so the callback runs after the caller or the destructor has returned and
  // does not depend on the window.
  if (done) platform::TaskRunner::Current()->Post([done, outcome] { done(outcome); });
}

}  // namespace

void TrackerWindow::Start(Callback done) {
  Rect place;
  // Taken before the window is created, so the tool is not in its own picture.
  const platform::ImagePtr desktop = platform::CaptureScreen(&place);
  Start(desktop, place, std::move(done));
}

void TrackerWindow::Start(platform::ImagePtr desktop, const Rect& place, Callback done) {
  if (Find() || WindowsManager::GetInstance()->IsLocked()) return Tell(done, ScreenshotOutcome::Cancelled());
  if (!desktop) {
    ShowFailure("这个桌面不允许截图，可以改用系统的截图工具");
    return Tell(done, {});
  }
  // From here on the window holds the callback and its destructor answers; the early returns above
  // had to do so themselves.
  auto* const window = new TrackerWindow(std::move(desktop), place, std::move(done));
  if (!window->Create({.kind = WindowOptions::kTool, .topmost = true, .rect = place})) return;
  window->ShowWindow();
  // Whoever was hidden for the picture may hand the focus to another program a moment later.
  platform::TaskRunner::Current()->PostDelayed(kSettleMs, window->ToWeakCallback([window] { window->TakeKeys(); }));
}

void TrackerWindow::StartWithout(WindowEx* owner, Callback done) {
  // The weak callback is tied to the owner: if that is gone, neither ShowWindow nor done is
  // reached. Otherwise the owner is back on the screen before done runs.
  const Callback come_back = owner->ToWeakCallback([owner, done](const ScreenshotOutcome& outcome) {
    owner->ShowWindow();
    if (done) done(outcome);
  });
  owner->ShowWindow(false);
  // The capture waits, or the owner could still be in the picture.
  platform::TaskRunner::Current()->PostDelayed(kSettleMs, [come_back] { Start(come_back); });
}

TrackerWindow* TrackerWindow::Find() {
  return WindowsManager::GetInstance()->FindWindow<TrackerWindow>(kClassName);
}

// capture_bitmap_ is declared before mask_bitmap_ and so is set first; Darken reads the member,
// since the parameter has been moved from.
TrackerWindow::TrackerWindow(platform::ImagePtr desktop, const Rect& place, Callback done)
    : capture_bitmap_(std::move(desktop)),
      mask_bitmap_(Darken(capture_bitmap_)),
      place_(place),
      done_(std::move(done)) {
  SetWindowId(kClassName);
}

TrackerWindow::~TrackerWindow() {
  // outcome_ starts as cancelled, so a window closed in some other way reports that.
  Tell(done_, outcome_);
}

// The skin names these elements; the typed FindControl calls in InitWindow count on the classes
// made here.
Control* TrackerWindow::CreateControl(const std::string& element) {
  if (element == "DeskTopControl") return new DeskTopControl(this);
  if (element == "CanvasContainer") return new CanvasContainer(this);
  if (element == "TextRichEdit") return new TextRichEdit;
  return nullptr;
}

void TrackerWindow::InitWindow() {
  SetPos(place_, true);
  canvas_ = FindControl<CanvasContainer>("desktopcanvascontainer");
  // Made after canvas_ is found, because the callback uses it.
  settings_ = std::make_unique<ToolSettings>(this, [this] { canvas_->ApplyTextSettings(); });
  auto* const text = FindControl<TextRichEdit>("text");
  text->AttachTextChange([text](const EventArgs&) {
    text->FitToText();
    return true;
  });
  // A tool's button would turn itself over after the click; what it shows is the settings' business.
  const auto command = [this](const EventArgs& args) {
    OnCommand(args.sender->GetName());
    return true;
  };
  FindControl<Box>("ssmenu")->AttachBubbledEvent(kEventClick, command);
  for (const char* name : {"btn_undo", "btn_save", "btn_cancel", "btn_complete"})
    FindControl(name)->AttachClick(command);
  // A click on the button of the tool in use unselects it, so both events must reach OnCommand,
  // which then puts the tool away.
  for (const EventType type : {kEventSelect, kEventUnSelect})
    FindControl<Box>("toolbar")->AttachBubbledEvent(type, command);
  // Comes last, as it needs canvas_ and settings_. The pointer's present position lets a window be
  // offered before the first move.
  Reselect(platform::ToWindow(GetHandle(), platform::GetCursorPosition()));
}

DrawInfo::Type TrackerWindow::GetTool() const {
  return settings_->tool();
}

int TrackerWindow::GetPenWidth() const {
  return ScaleInt(settings_->pen_width());
}

const std::string& TrackerWindow::GetColorName() const {
  return settings_->color_name();
}

int TrackerWindow::GetScaledFontSize() const {
  return ScaleInt(settings_->font_size());
}

void TrackerWindow::SetSelectionRect(const Rect& rect) {
  // The selection is cut to the window, and an unchanged one costs no layout or repaint.
  const Rect old = std::exchange(selection_, platform::Intersect(rect, GetScreenRect()));
  if (old == selection_) return;
  // Margins count from each side: in a window 1920 wide, a selection from 100 to 500 gives 100 on
  // the left and 1420 on the right.
  const Rect insets = {selection_.left, selection_.top, place_.width() - selection_.right,
                       place_.height() - selection_.bottom};
  FindControl("desktopmaskborder")->SetMarginInPixels(insets);
  canvas_->SetMarginInPixels(insets);
  const int handles = ScaleInt(8);
  // The old area is repainted along with the new one, or its border would remain; the extra width
  // covers the handles.
  Invalidate(Inflate(platform::Unite(old, selection_), {handles, handles, handles, handles}));
}

bool TrackerWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down) return WindowEx::OnKey(event);
  if (event.key == platform::kKeyEscape) {
    Cancel();
  } else if (event.key == 'Z' && event.modifiers.ctrl) {
    // Taken before the controls see it, so it undoes on the canvas even while text is typed.
    OnCommand("undo");
  } else if (event.key == platform::kKeyReturn && !canvas_->IsEditingText()) {
    // Before a selection exists Return is swallowed; during typing it goes on to the text box.
    if (state_ == kSelected) Finish("");
  } else {
    return WindowEx::OnKey(event);
  }
  return true;
}

// A window that opens meanwhile lies unseen below, and would get the keys. No click would bring them back: the window
// manager does not know this one.
void TrackerWindow::OnFocus(bool focused) {
  WindowEx::OnFocus(focused);
  if (!focused) TakeKeys();
}

void TrackerWindow::TakeKeys() {
  // While the window is hidden for the save dialog, the keys must stay with the dialog.
  if (!platform::IsVisible(GetHandle())) return;
  ActivateWindow();
  // The window manager may give them to the new window once more before anybody here hears of it.
  keys_watch_.Start(kSettleMs, [this] {
    // Another failed try starts the watch again through TakeKeys.
    if (platform::GetFocusedWindow() != GetHandle()) TakeKeys();
  });
}

// Of the toolbar and the menu.
void TrackerWindow::OnCommand(const std::string& name) {
  FindControl("ssmenu")->SetVisible(false);
  if (name == "btn_undo" || name == "undo") {
    canvas_->Undo();
    // Undo returns before CommitText, so text still being typed is not committed first.
    return UpdateUndo();
  }
  // The other commands commit the text first, so that it is in the picture and is not lost when
  // the tool changes.
  canvas_->CommitText();
  UpdateUndo();
  if (const DrawInfo::Type tool = ToolSettings::FindTool(name); tool != DrawInfo::kNone) {
    // Choosing the tool in use turns it off: kArrow while kArrow is active gives kNone, and the
    // selection can be moved again.
    settings_->SetTool(tool == GetTool() ? DrawInfo::kNone : tool);
  } else if (name == "restart") {
    Reselect(GetMousePos());
  } else if (name == "btn_save" || name == "save") {
    AskForFile();
  } else if (name == "btn_complete" || name == "complete") {
    Finish("");
  } else if (name == "btn_cancel" || name == "cancel") {
    Cancel();
  }
}

void TrackerWindow::Reselect(Point point) {
  // The state is set first because OnHover at the end depends on it to look for a window and show
  // the tip.
  state_ = kDetecting;
  canvas_->Clear();
  canvas_->SetVisible(false);
  settings_->SetTool(DrawInfo::kNone);
  ShowBars(false);
  for (const char* name : {"size_info", "ssmenu"}) FindControl(name)->SetVisible(false);
  UpdateUndo();
  // The whole window is repainted, as the old selection and its drawings may have been anywhere in
  // it.
  Invalidate(GetScreenRect());
  OnHover(point);
}

// No dialog can lie above a window that has gone past the window manager, so the tool steps aside meanwhile.
void TrackerWindow::AskForFile() {
  const platform::FileDialogOptions options = {
      .kind = platform::FileDialogOptions::kSave,
      .title = "保存截图",
      .folder = shared::win::GetSaveFolder(),
      .name = "未命名" + std::to_string(platform::NowSeconds()) + ".png",
      .filters = {{"PNG", "*.png"}, {"BMP", "*.bmp"}, {"JPEG", "*.jpg"}, {"GIF", "*.gif"}, {"TIFF", "*.tiff"}}};
  ShowWindow(false);
  platform::ShowFileDialog(GetHandle(), options, ToWeakCallback([this](const std::vector<std::string>& paths) {
                             // No path means that the dialog was cancelled; the window returns
                             // with its selection and drawings.
                             if (paths.empty()) return ShowWindow();
                             shared::win::RememberSaveFolder(platform::FolderOf(paths.front()));
                             Finish(paths.front());
                           }));
}

void TrackerWindow::Finish(const std::string& path) {
  outcome_ = {.picture = canvas_->RenderSelection()};
  // The fresh outcome still says kNoPicture here, and the clipboard keeps what it had.
  if (!outcome_.picture) return Close(1);
  // The picture goes to the clipboard even when a file is wanted, so it survives a failed save.
  platform::SetClipboard({.image = outcome_.picture});
  outcome_.code = ScreenshotOutcome::kOnClipboard;
  if (path.empty()) return Close(1);
  // Stands until DidSave learns that the file was written.
  outcome_.code = ScreenshotOutcome::kSaveFailed;
  // Path and picture are copied, so the file task does not touch the window.
  const auto save = [path, picture = outcome_.picture] {
    return platform::SaveForUser(
        path, [&] { return shared::win::SaveBitmap(picture, path, shared::win::GetImageTypeFromPath(path)); });
  };
  const auto did_save = ToWeakCallback([this, path](bool saved) { DidSave(path, saved); });
  // If the task cannot be posted no result will come, so the failure is handled here; otherwise
  // the hidden window would stay open.
  if (!shared::PostTaskForResult(shared::QX_FILE, save, did_save)) DidSave(path, false);
}

void TrackerWindow::DidSave(const std::string& path, bool saved) {
  if (saved) {
    outcome_.code = ScreenshotOutcome::kSaved;
  } else {
    ShowFailure("截图无法保存到 " + path + "，已复制到剪贴板");
  }
  // Both results close the window; a failure leaves the code at kSaveFailed.
  Close(1);
}

void TrackerWindow::Cancel() {
  outcome_ = ScreenshotOutcome::Cancelled();
  Close(1);
}

}  // namespace ui
