/*
 * Carries out requests that reach the main window from elsewhere: command-line files and mailto
 * links, new-mail tips, cloud addresses, and jumps to settings. Opening or sending files needs a
 * current account; id 0 means there is none, and the mail page can then keep the files instead.
 * Pages may not exist yet, so each is looked up at the moment of use and skipped when null.
 */
#include <algorithm>

#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "ui/calendar/calendar_page.h"
#include "ui/cloud_page/add_cloud_email_window.h"
#include "ui/cloud_page/cloud_page.h"
#include "ui/mail_read_window/mail_read_window.h"
#include "ui/mail_write_window/compose.h"
#include "ui/main_window/main_window.h"
#include "ui/settings_page/settings_view_controller.h"

namespace ui {
namespace {

bool IsMailto(std::string_view argument) {
  constexpr std::string_view kScheme = "mailto:";
  // substr stops at the end of a short argument, so "mail" is compared as it is and fails, while
  // "MailTo:" passes whatever its case.
  return platform::EqualsIgnoringCase(argument.substr(0, kScheme.size()), kScheme);
}

}  // namespace

// Links and files.

void MainWindow::ProcessCommandLine(const platform::CommandLine& line) {
  // A filtered copy: switches and links are not existing paths and drop out, leaving the files.
  std::vector<std::string> files = line.arguments();
  std::erase_if(files, [](const std::string& argument) { return !platform::PathExists(argument); });
  // Searches the original arguments, as the filter has removed links from the copy. Files take
  // precedence: given a file and a link, the link is ignored. Of several links the first is used.
  const auto mailto = std::ranges::find_if(line.arguments(), IsMailto);
  if (!files.empty() && line.Has("send-as-attachment")) {
    SendFilesAsAttachment(files, true);
  } else if (!files.empty()) {
    // Each file is opened on its own, whereas the attachment switch above puts them together into
    // one mail.
    for (const std::string& file : files) OpenExternalFile(file, true);
  } else if (mailto != line.arguments().end()) {
    LOG(INFO) << "Processing mailto protocol...";
    WriteMailToLink(*mailto);
  }
}

bool MainWindow::SendFilesAsAttachment(const std::vector<std::string>& paths, bool fallback) {
  const int64_t account = GetCurrentAccountId();
  if (account != 0) {
    WriteMailWithFiles(account, paths);
  } else if (fallback && GetMailPage()) {
    // The flag records the purpose of the kept files: true here for sending, false in
    // OpenExternalFile for opening.
    GetMailPage()->KeepFiles(paths, true);
  }
  // Tells whether an account was there to write from. Files that were merely kept still give
  // false.
  return account != 0;
}

bool MainWindow::OpenExternalFile(const std::string& path, bool fallback) {
  const int64_t account = GetCurrentAccountId();
  if (account != 0) {
    OpenMailFile(account, path);
  } else if (fallback && GetMailPage()) {
    GetMailPage()->KeepFiles({path}, false);
  }
  return account != 0;
}

// Mails.

void MainWindow::RefreshCurrentMailbox() {
  if (GetMailPage() && cache::GetAccountCount() > 0) GetMailPage()->RefreshCurrentMailbox();
}

// At the top of the list the user sees them come.
void MainWindow::ShowNewMailTips(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
  MailTabPage* const page = GetMailPage();
  if (mails.empty() || !page || page->GetListState().at_top) return;
  const entity::Mailbox shown = page->GetCurrentMailbox();
  // Account and mailbox must both match the list on view; mails for another mailbox give no tip.
  if (shown.account_id == mailbox.account_id && shown.Id == mailbox.Id) page->ShowNewMailTips(mails);
}

void MainWindow::ShowCloudPage(const std::vector<std::string>& addresses) {
  if (addresses.empty()) return;
  // Comes first because the window is the parent of the dialog below, which needs it on screen.
  if (!platform::IsVisible(GetHandle())) ShowMainWindow();
  if (cache::GetAccountCount() > 0) return ShowAddCloudEmailWindow(GetHandle(), addresses);
  // With no account yet, the cloud tab itself takes the addresses in place of the dialog.
  SwitchToTab(kTabCloud);
  if (CloudPage* page = tabs_->cloud()) page->SetEmails(addresses);
}

// Settings.

void MainWindow::GotoSettingsLabel(const std::string& label) {
  ShowAccountSettings(0);
  // Asked for after the switch of tab, in case the page was not there before. An empty label stops
  // at account 0.
  if (SettingsViewController* page = GetSettingsViewController(); page && !label.empty()) page->GotoLabel(label);
}

void MainWindow::ShowAccountSettings(int64_t account) {
  SwitchToTab(kTabSettings);
  if (SettingsViewController* page = GetSettingsViewController()) page->SelectAccount(account);
}

void MainWindow::ReloadCalendars() {
  for (const MainTab tab : {kTabCalendar, kTabSettings}) {
    if (TabPage* page = GetPage(tab)) page->OnCalendarsChanged();
  }
}

}  // namespace ui
