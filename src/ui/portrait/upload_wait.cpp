/*
 * Puts a cancellable wait window over an owner while an upload runs. Start arms a timer,
 * ShowWindow dims the owner and opens the window, and Finish takes both away again. The answer, a
 * closed window and the destructor all go through Finish, whose first call settles the matter.
 */
#include "ui/portrait/upload_wait.h"

#include <utility>

#include "platform/files/path.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/label.h"

namespace ui {
namespace {

// Null: it is no window of ours, or cannot hold more.
Control* DimContent(WindowId id) {
  constexpr uint32_t kWhite = 0x9EFFFFFF;
  const WindowEx* const window = WindowsManager::GetInstance()->GetWindow(id);
  auto* const root = window ? dynamic_cast<Box*>(window->GetRoot()) : nullptr;
  if (!root) return nullptr;
  auto* const dim = new Control;
  dim->SetFloat(true);
  dim->SetBkColorValue(kWhite);
  dim->SetMouseEnabled(false);
  root->Add(dim);
  return dim;
}

}  // namespace

UploadWaitWindow::UploadWaitWindow(Kind kind)
    : DialogWindow(kind == kPortrait ? kPortraitName : kPictureName,
                   kind == kPortrait ? "photo_window" : "signature_edit_window",
                   kind == kPortrait ? "photo_window.xml" : "signature_toast_window.xml") {}

void UploadWaitWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close();
}

UploadWait::UploadWait(WindowId owner, UploadWaitWindow::Kind kind, std::string file, std::function<void()> given_up)
    : owner_(owner), kind_(kind), file_(std::move(file)), given_up_(std::move(given_up)) {}

std::shared_ptr<UploadWait> UploadWait::Start(WindowId owner, UploadWaitWindow::Kind kind, const std::string& file,
                                              std::function<void()> given_up) {
  constexpr int64_t kShownAfterMs = 300;
  const std::shared_ptr<UploadWait> wait(new UploadWait(owner, kind, file, std::move(given_up)));
  // A raw pointer will do, as the timer is a member and goes with the wait. A shared one would
  // make the wait hold itself. The caller must keep the result: dropping it ends the wait.
  wait->delay_.Start(kShownAfterMs, [wait = wait.get()] { wait->ShowWindow(); });
  return wait;
}

void UploadWait::ShowWindow() {
  auto* const window = new UploadWaitWindow(kind_);
  // Without a window the upload simply goes on unseen.
  if (!window->CreateOver(owner_)) return;
  if (auto* const name = window->FindControl<Label>("file_name")) name->SetText(platform::NameOf(file_));
  window->AttachWindowClose([weak = weak_from_this()](const EventArgs&) {
    if (const auto wait = weak.lock()) wait->GiveUp();
    return true;
  });
  window_ = window;
  dim_ = DimContent(owner_);
  window->ShowAsModal();
}

void UploadWait::GiveUp() {
  // Finish closes the window too, which leads back here; the nested Finish is then false, so
  // given_up_ is not called for a finished upload.
  if (Finish() && given_up_) given_up_();
}

bool UploadWait::Finish() {
  // Set before anything is taken down, because closing the window below calls back into this
  // method.
  if (std::exchange(over_, true)) return false;
  delay_.Stop();
  if (Control* const dim = dim_.get()) dim->GetParent()->Remove(dim);
  if (UploadWaitWindow* const window = window_.get()) window->Close();
  return platform::IsWindow(owner_);
}

}  // namespace ui
