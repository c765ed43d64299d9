#include "setup/setup_window.h"

#include "install/install_service.h"
#include "install/master_preferences.h"
#include "install/setup_entry.h"
#include "install/setup_util.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/autostart.h"
#include "platform/window/dialogs.h"
#include "setup/license_window.h"
#include "setup/msg_box.h"
#include "setup/setup_thread_manager.h"
#include "shared/disk_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/progress.h"

namespace ui {
namespace {

using installer::InstallService;
using installer::MasterPreferences;
using installer::SetupThreadManager;

constexpr int64_t kBytesPerMb = 1048576;

// What was typed, as a path that can be looked at.
std::string NormalizeFolder(const std::string& typed) {
  constexpr std::string_view kBlanks("\0\1\2\3\4\5\6\a\b\t\n\v\f\r\16\17\20\21\22\23\24\25\26\27\30\31\32\33\34\35 ",
                                     31);
  const size_t begin = typed.find_first_not_of(kBlanks), end = typed.find_last_not_of(kBlanks);
  std::string folder;
  if (begin == typed.npos) return folder;
  for (const char c : typed.substr(begin, end - begin + 1)) {
    if (c != '/' || !folder.ends_with('/')) folder += c;
  }
  return folder;
}

}  // namespace

void SetupWindow::InitWindow() {
  install_ = FindControl<Button>("btn_install");
  browse_ = FindControl<Button>("btn_browser");
  agree_ = FindControl<CheckBox>("ckb_agree");
  auto_run_ = FindControl<CheckBox>("ckb_auto_run");
  quick_run_ = FindControl<CheckBox>("ckb_quick_run");
  default_client_ = FindControl<CheckBox>("ckb_default_quorvane");
  address_ = FindControl<RichEdit>("address");
  error_ = FindControl<Label>("error");
  settings_ = FindControl<Box>("box_settings");

  const InstallService& service = *InstallService::GetInstance();
  const bool is_new = service.install_type() == InstallService::kNew;
  address_->SetEnabled(is_new);  // an update keeps its folder
  browse_->SetEnabled(is_new);
  address_->SetText(service.install_path());

  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick,
                                                   [this](const EventArgs& args) { return OnInstallClick(args); });
  address_->AttachEvent(kEventTextChange, [this](const EventArgs&) {
    if (!migration_mode_) ShowPathError("");
    return true;
  });
  const auto enable_install = [this](const EventArgs& args) {
    install_->SetEnabled(args.type == kEventSelect);
    return true;
  };
  agree_->AttachEvent(kEventSelect, enable_install);
  agree_->AttachEvent(kEventUnSelect, enable_install);
  ShowHead(false);
  FitToContent();
  SetFocus(install_);
  migration_mode_ = platform::CommandLine::ForProcess().Has("migration-path");
  if (migration_mode_) EndClientAndInstall();
}

// Input.

bool SetupWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down || event.repeated) return InstallerWindowEx::OnKey(event);
  if (event.key == platform::kKeyEscape) {
    Close(1);
    return true;
  }
  if (event.key == platform::kKeyReturn && GetFocusControl() == address_) return install_->Activate();
  return InstallerWindowEx::OnKey(event);
}

bool SetupWindow::OnInstallClick(const EventArgs& args) {
  const std::string& name = args.sender->GetName();
  if (name == "btn_install") {
    installer::FindClientProcess() ? AskAboutRunningClient() : StartInstall();
  } else if (name == "user_protocol") {
    auto* const license = new LicenseWindow;
    if (license->Create({.owner = GetHandle()})) license->ShowModalFake();
  } else if (name == "btn_custom") {
    ShowSettings(!settings_->IsVisible());
  } else if (name == "btn_browser") {
    BrowseFolder();
  } else if (name == "btn_use") {
    OnInstallSucceeded();
  }
  return true;
}

void SetupWindow::AskAboutRunningClient() {
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWarning);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SETUP_IS_RUNNING");
  box->SetButtonTexts("STRID_CONTINU_SETUP", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result == MsgBox::kYes) EndClientAndInstall();
                 }));
}

// On a low screen the head makes room for the options.
void SetupWindow::ShowSettings(bool show) {
  if (settings_->IsVisible() == show) return;
  settings_->SetVisible(show);
  FindControl("angle")->SetClass(show ? "angle_up" : "angle_down");
  constexpr int kHeadHeight = 196, kLowHeadHeight = 100;
  Control *const head = FindControl("head"), *const sign = FindControl("sign");
  head->SetFixedHeight(kHeadHeight);
  const bool low = show && GetInitSize().height > platform::GetMonitorAt(GetPos(true)).work_area.height();
  head->SetFixedHeight(low ? kLowHeadHeight : kHeadHeight);
  ShowHead(low);
  sign->SetFixedWidth(low ? 261 : 348);
  sign->SetFixedHeight(low ? 57 : 76);
  sign->SetBkImage(low ? "title_low.svg" : "title.svg");
  FitToContent();
}

// Where windows have square corners, those of the pictures are cut off.
void SetupWindow::ShowHead(bool low) {
  const std::string image = low ? "file='head_low.svg'" : "file='head.svg'";
  const char* const inner = low ? " source='8,8,580,100'" : " source='8,8,580,196'";
  FindControl("head")->SetBkImage(IsComposited() ? image : image + inner);
  if (!IsComposited()) settings_->SetBkImage("file='options.svg' source='8,0,580,142'");
}

void SetupWindow::BrowseFolder() {
  platform::ShowFileDialog(GetHandle(),
                           {.kind = platform::FileDialogOptions::kFolder,
                            .title = GetStringById("STRID_SETUP_SETUP_PATH"),
                            .folder = shared::FindExistingFolder(address_->GetText())},
                           ToWeakCallback([this](const std::vector<std::string>& paths) {
                             if (!paths.empty()) address_->SetText(paths.front());
                           }));
}

// Installing.

// The client gets time to save what is being written.
void SetupWindow::EndClientAndInstall() {
  install_->SetEnabled(false);
  auto* const threads = SetupThreadManager::GetInstance();
  threads->PostTask(installer::kSetupThread, [threads, install = ToWeakCallback([this] {
                                                         install_->SetEnabled(true);
                                                         StartInstall();
                                                       })] {
    installer::KillClientProcesses();
    threads->PostTask(installer::kUiThread, install);
  });
}

void SetupWindow::StartInstall() {
  address_->SetText(NormalizeFolder(address_->GetText()));
  if (!CheckInstallPath()) return;
  ShowSettings(false);
  ShowProgress(0);  // its page has room for the text
  ShowPage("box_progress");
  DoInstall();
}

// Makes no folder: that is the job's.
bool SetupWindow::CheckInstallPath() {
  const std::string folder = address_->GetText();
  LOG(INFO) << "checking install path: " << folder;
  const std::string existing = folder.starts_with('/') ? shared::FindExistingFolder(folder) : "";
  std::string error;
  if (!folder.starts_with('/')) {
    LOG(ERROR) << "非绝对路径";
    error = "STRID_ERROR_SETUP_PATH_ILLEGAL";
  } else if (existing.empty() || (platform::PathExists(folder) && !platform::IsFolder(folder))) {
    LOG(ERROR) << "安装目录创建失败";
    error = "STRID_ERROR_SETUP_PATH_ILLEGAL";
  } else if (const int64_t free = std::max<int64_t>(platform::FreeBytes(existing), 0) / kBytesPerMb;
             free < InstallService::kNeededMb) {
    LOG(ERROR) << "空间不足：" << free;
    const bool is_new = InstallService::GetInstance()->install_type() == InstallService::kNew;
    error = is_new ? "STRID_ERROR_SPACE_NOT_ENOUGH1" : "STRID_ERROR_SPACE_NOT_ENOUGH2";
  } else if (!platform::CanCreateIn(existing)) {
    LOG(ERROR) << "安装路径不可写";
    error = "STRID_ERROR_SETUP_PATH_ILLEGAL";
  }
  ShowPathError(error);
  return error.empty();
}

void SetupWindow::ShowPathError(const std::string& id) {
  error_->SetTextId(id);
  error_->SetVisible(!id.empty());
  address_->SetClass(id.empty() ? "simple normal prompt" : "simple normal prompt wrong_field");
  if (id.empty()) return;
  ShowSettings(true);
  SetFocus(address_);
  address_->SetSelAll();
}

void SetupWindow::DoInstall() {
  MasterPreferences& preferences = *MasterPreferences::ForThisProcess();
  preferences.SetString("product_dir", address_->GetText());
  preferences.SetBool("do_not_create_taskbar_shortcut", !quick_run_->IsSelected());
  preferences.SetBool("auto_run", auto_run_->IsSelected());
  preferences.SetBool("make_quorvane_default", default_client_->IsSelected());
  StartJob(false);
}

void SetupWindow::ShowProgress(int percent) {
  const std::string format = GetStringById(migration_mode_ ? "STRID_SETUP_UPDATING_TO_QX" : "STRID_SETUP_SETUPING");
  std::string text = format;
  if (const size_t place = text.find("%d%%"); place != text.npos) text.replace(place, 4, std::to_string(percent) + "%");
  FindControl<Label>("progress_text")->SetText(text);
  FindControl<Progress>("progress_bar")->SetValue(percent);
}

void SetupWindow::DidEnd(int status) {
  if (installer::ResultToExitCode(status) != 0) {
    return AskWhetherToRetry("STRID_ERROR_SETUP_FAILED", [this] { DoInstall(); });
  }
  constexpr int64_t kLastLookMs = 1000;
  ShowProgress(100);
  SetupThreadManager::GetInstance()->PostDelayedTask(installer::kUiThread, ToWeakCallback([this] { FinishInstall(); }),
                                                     kLastLookMs);
}

void SetupWindow::FinishInstall() {
  if (!migration_mode_ && InstallService::GetInstance()->install_type() != InstallService::kNew) {
    ShowPage("box_done");
  } else if (MasterPreferences::ForThisProcess()->GetBool("do_not_launch_quorvane").value_or(false)) {
    Close(1);
  } else {
    OnInstallSucceeded();
  }
}

void SetupWindow::OnInstallSucceeded() {
  if (migration_mode_) {
    for (const char* name : {"Zephyrine", "Quorvane"}) {  // of the earlier product, and of an older installation
      if (!platform::RemoveAutostart(name)) LOG(WARNING) << "Installer remove " << name << " autorun failure.";
    }
  }
  InstallService::GetInstance()->set_launch_handled(installer::LaunchClientAfterInstall());
  Close(1);
}

void SetupWindow::ShowPage(const std::string& name) {
  for (const char* page : {"setup", "box_progress", "box_done"}) FindControl(page)->SetVisible(name == page);
  FitToContent();
  if (name == "box_done") SetFocus(FindControl("btn_use"));
}

}  // namespace ui
