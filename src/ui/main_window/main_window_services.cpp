#include <algorithm>

#include "engine/fetching/external_mail_service.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "ui/base/window_hooks.h"
#include "ui/calendar/calendar_page.h"
#include "ui/cloud_page/add_cloud_email_window.h"
#include "ui/cloud_page/cloud_page.h"
#include "ui/framework/global_resources.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/main_window/main_window.h"
#include "ui/maintenance/relocation_prepare_window.h"
#include "ui/settings_page/settings_view_controller.h"
#include "ui/utils/file_dialogs.h"

namespace ui {
namespace {

bool IsMailto(std::string_view argument) {
  constexpr std::string_view kScheme = "mailto:";
  return platform::EqualsIgnoringCase(argument.substr(0, kScheme.size()), kScheme);
}

bool HasDomain(const std::string& address) {
  const size_t at = address.find('@');
  return at != address.npos && address.find('.', at) != address.npos;
}

}  // namespace

int64_t MainWindow::GetCurrentAccountId() const {
  return GetMailPage() ? GetMailPage()->GetCurrentAccountId() : 0;
}

entity::Mailbox MainWindow::GetCurrentMailbox() const {
  return GetMailPage() ? GetMailPage()->GetCurrentMailbox() : entity::Mailbox();
}

// Links and files.

void MainWindow::ProcessCommandLine(const platform::CommandLine& line) {
  std::vector<std::string> files = line.arguments();
  std::erase_if(files, [](const std::string& argument) { return !platform::PathExists(argument); });
  const auto mailto = std::ranges::find_if(line.arguments(), IsMailto);
  if (!files.empty() && line.Has("send-as-attachment")) {
    SendFilesAsAttachment(files, true);
  } else if (!files.empty()) {
    for (const std::string& file : files) OpenExternalFile(file, true);
  } else if (mailto != line.arguments().end()) {
    LOG(INFO) << "Processing mailto protocol...";
    WriteMailTo(*mailto);
  }
}

bool MainWindow::WriteMailTo(const std::string& mailto) {
  const std::vector<int64_t> accounts = cache::GetAccountIds();
  if (accounts.empty()) return false;
  const int64_t selected = GetCurrentAccountId();
  if (WriteMailToLink(selected != 0 ? selected : accounts.front(), mailto)) return true;
  // In a task: whoever asked brings this window to the front next, and would cover the message.
  RunLater(0, [this] { ShowErrorTips(false, "STRID_MAIN_BAD_MAIL_LINK"); });
  return false;
}

bool MainWindow::SendFilesAsAttachment(const std::vector<std::string>& paths, bool fallback) {
  const int64_t account = GetCurrentAccountId();
  if (account != 0) {
    WriteMailWithFiles(account, paths);
  } else if (fallback && GetMailPage()) {
    GetMailPage()->KeepFiles(paths, true);
  }
  return account != 0;
}

bool MainWindow::OpenExternalFile(const std::string& path, bool fallback) {
  const int64_t account = GetCurrentAccountId();
  if (account != 0) {
    qx::ParseExternalMail(account, path, ToWeakCallback([this](const entity::MailPtr& mail) {
                            if (!mail) return ShowErrorTips(false, "STRID_MAIN_FILE_UNREADABLE");
                            ShowMailReadWindow(mail->meta, false, true);
                          }));
  } else if (fallback && GetMailPage()) {
    GetMailPage()->KeepFiles({path}, false);
  }
  return account != 0;
}

// Mails.

void MainWindow::OpenFromNotification(const NotificationTarget& target) {
  qx::AppLocker::GetInstance()->RunWhenUnlocked(ToWeakCallback([this, target] {
    const bool opens_mail = target.kind == NotificationTarget::kOpenMail;
    if (!opens_mail) ShowMainWindow();
    SelectMailTab();
    if (opens_mail) {
      // What nobody could show has not been read.
      if (target.mail && ShowMailReadWindow(target.mail, false, false)) qx::SyncMail::MarkRead({target.mail});
    } else if (MailTabPage* page = GetMailPage()) {
      const bool with_mail = target.kind == NotificationTarget::kSelectMail && target.mail;
      page->SelectMailbox(target.account, target.mailbox, with_mail ? target.mail->LocalId : 0);
    }
  }));
}

void MainWindow::RefreshCurrentMailbox() {
  if (GetMailPage() && cache::GetAccountCount() > 0) GetMailPage()->RefreshCurrentMailbox();
}

void MainWindow::RefreshMailQuns(bool page_shown) {
  const auto& refresh = GetWindowHooks().refresh_mail_quns;
  if (!refresh || !cache::GetAppCloudCache()->HasAnyBinding()) return;
  std::vector<std::string> addresses;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (HasDomain(account->meta.email)) addresses.push_back(account->meta.email);
  }
  refresh(addresses, page_shown);
}

// At the top of the list the user sees them come.
void MainWindow::ShowNewMailTips(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
  MailTabPage* const page = GetMailPage();
  if (mails.empty() || !page || page->GetListState().at_top) return;
  const entity::Mailbox shown = page->GetCurrentMailbox();
  if (shown.account_id == mailbox.account_id && shown.Id == mailbox.Id) page->ShowNewMailTips(mails);
}

std::vector<std::string> MainWindow::GetMailboxOrder(int64_t account) const {
  std::vector<std::string> ids;
  for (const entity::Mailbox& mailbox : GetMailPage() ? GetMailPage()->GetTreeMailboxes() : entity::Mailboxes()) {
    if (mailbox.account_id == account) ids.push_back(mailbox.Id);
  }
  return ids;
}

void MainWindow::SetConversationMode(bool on) {
  if (MailTabPage* page = GetMailPage()) page->SetConversationMode(on);
}

void MainWindow::ShowCloudPage(const std::vector<std::string>& addresses) {
  if (addresses.empty()) return;
  if (!platform::IsVisible(GetHandle())) ShowMainWindow();
  if (cache::GetAccountCount() > 0) return ShowAddCloudEmailWindow(GetHandle(), addresses);
  SwitchToTab(kTabCloud);
  if (CloudPage* page = tabs_->cloud()) page->SetEmails(addresses);
}

// Settings.

void MainWindow::GotoSettingsLabel(const std::string& label) {
  ShowAccountSettings(0);
  if (SettingsViewController* page = GetSettingsViewController(); page && !label.empty()) page->GotoLabel(label);
}

void MainWindow::ShowRelocationSettings() {
  if (cache::GetAccountCount() > 0) GotoSettingsLabel("relocation");
}

void MainWindow::ShowAccountSettings(int64_t account) {
  SwitchToTab(kTabSettings);
  if (SettingsViewController* page = GetSettingsViewController()) page->SelectAccount(account);
}

void MainWindow::ReloadCalendars() {
  if (CalendarPage* page = GetCalendarPage()) page->Reload();
  if (SettingsViewController* page = GetSettingsViewController()) page->PushAccountCalendars();
}

void MainWindow::ChooseRelocationFolder() {
  const WindowId owner = GetHandle();  // the window may be gone when the user has chosen
  const std::string folder = shared::win::BrowseForFolder(GetStringById("STRID_RELOCATION_BROWSER_FOLDER"), {}, owner);
  if (!folder.empty() && platform::IsWindow(owner)) ShowRelocationPrepareWindow(owner, folder);
}

}  // namespace ui
