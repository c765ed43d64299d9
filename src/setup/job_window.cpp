#include "setup/job_window.h"

#include "install/setup_entry.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "setup/msg_box.h"
#include "setup/setup_thread_manager.h"

namespace ui {

JobWindow::JobWindow() {
  installer::SetupNotifier::GetInstance()->AddObserver(this);
}

JobWindow::~JobWindow() {
  installer::SetupNotifier::GetInstance()->RemoveObserver(this);
}

void JobWindow::StartJob(bool uninstall) {
  is_working_ = true;
  FindControl("closebtn")->SetVisible(false);
  ShowProgress(0);
  progress_.Start([this](int percent) { ShowProgress(percent); });
  installer::SetupThreadManager::GetInstance()->PostTask(installer::kSetupThread,
                                                         [uninstall] { installer::RunSetup(uninstall); });
}

void JobWindow::OnProgress(int percent) {
  constexpr int kMost = 99;
  progress_.SetTarget(std::min(percent, kMost));
}

void JobWindow::OnSetupFinish(int status) {
  LOG(INFO) << "ui::" << GetWindowClassName() << "::OnSetupFinish: " << status;
  is_working_ = false;
  FindControl("closebtn")->SetVisible(true);
  progress_.Stop();
  DidEnd(status);
}

void JobWindow::AskWhetherToRetry(std::string_view text_id, std::function<void()> retry) {
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWrong);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetButtonTexts("STRID_RETRY", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this, retry = std::move(retry)](int result) {
                   result == MsgBox::kYes ? retry() : Close(1);
                 }));
}

void JobWindow::OnClose() {
  if (!is_working_) InstallerWindowEx::OnClose();
}

void JobWindow::OnFinalMessage() {
  platform::RunLoop::QuitAll(0);
  InstallerWindowEx::OnFinalMessage();
}

}  // namespace ui
