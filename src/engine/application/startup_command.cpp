/*
 * Command lines of further starts arrive over the instance channel and wait in StartupCommandHost
 * until Open has been called; each is then run once the client is unlocked. The executer first
 * opens the link or files that the line names, then decides which window to bring forward,
 * depending on a running import, open windows and the accounts there are.
 */
#include "engine/application/startup_command.h"

#include "engine/lock/app_locker.h"
#include "engine/pages/mailto.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/services.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/channel_name.h"

namespace qx {
namespace {

// A window without a function counts as one that refused, so callers can go on to their next
// choice. It needs a result that converts to bool, which is why show_login is tested by hand.
template <class Result, class... Parameters, class... Arguments>
bool Ask(const std::function<Result(Parameters...)>& window, const Arguments&... arguments) {
  return window && window(arguments...);
}

// The case of the scheme does not matter: "MAILTO:a" matches. A shorter argument such as "mail" is
// compared whole and does not.
bool IsMailto(std::string_view argument) {
  constexpr std::string_view kScheme = "mailto:";
  return platform::EqualsIgnoringCase(argument.substr(0, kScheme.size()), kScheme);
}

// The log goes along with feedback: neither a link, which may hold a whole mail, nor the name of a file, nor the value
// of a switch, which may be a proxy with its password.
std::string ToLogText(const platform::CommandLine& line) {
  std::string text = line.program();
  for (const std::string& word : line.words()) {
    // A word that is not among the arguments is a switch and is cut at "=": "--name=value" is
    // logged as "--name".
    const bool is_switch = std::ranges::find(line.arguments(), word) == line.arguments().end();
    text += " " + (is_switch ? word.substr(0, word.find('=')) : IsMailto(word) ? "mailto" : "file");
  }
  return text;
}

}  // namespace

void StartupCommandExecuter::Execute(const platform::CommandLine& line) const {
  LOG(INFO) << "Command line passed in : " << ToLogText(line);
  // With check-for-update nothing is opened, even if a file is named.
  const bool opened = !line.Has("check-for-update") && OpenWhatIsNamed(line);
  if (GetServices().import->IsRunning()) {  // it brings the accounts: nobody is asked to log in
    if (!opened) Ask(windows_.show_main_window);
    return;
  }
  for (const char* name : {"EntranceWindow", "LoadMailDataWindow"}) {
    if (Ask(windows_.activate, name)) return;
  }
  const cache::AppCloudCache* cloud = cache::GetAppCloudCache();
  if (cache::GetAccountCount() > 0) {
    if (!opened) Ask(windows_.show_main_window);
  } else if (cloud->HasAnyBinding() && !cloud->GetRelateEmails().empty()) {
    Ask(windows_.show_main_window);  // which offers these addresses
  } else if (cloud->HasAnyBinding() || !Ask(windows_.activate, "TavikLoginWindow")) {
    if (windows_.show_login) windows_.show_login();
  }
}

bool StartupCommandExecuter::OpenWhatIsNamed(const platform::CommandLine& line) const {
  std::vector<std::string> arguments = line.arguments();
  // A link wins over files: if one is found, the other arguments are ignored.
  const auto mailto = std::ranges::find_if(arguments, IsMailto);
  if (mailto != arguments.end()) {
    LOG(INFO) << "Processing mailto protocol...";
    return Ask(windows_.write_mail_to, *mailto);
  }
  if (arguments.empty()) return false;
  std::ranges::transform(arguments, arguments.begin(), GetPathOfAddress);
  // Only the first file is opened, while attachments take the whole list.
  return line.Has("send-as-attachment") ? Ask(windows_.write_mail_with_attachments, arguments)
                                        : Ask(windows_.open_file, arguments.front());
}

bool StartupCommandHost::Create() {
  return channel_.Listen(shared::kInstanceChannelName,
                         [this](const std::string& text) { return ParseAndNotify(text); });
}

void StartupCommandHost::Open() {
  open_ = true;
  ExecuteWaiting();
}

// The sender waits for the answer, so the work comes after it.
bool StartupCommandHost::ParseAndNotify(const std::string& text) {
  // Queued before the task is posted, so a line that comes before Open is kept until then.
  waiting_.push_back(platform::CommandLine::Parse(text));
  LOG(INFO) << "ParseAndNotify: Startup command is delivered, command: " << ToLogText(waiting_.back());
  return platform::TaskRunner::Current()->Post(weak_.Bind([this] { ExecuteWaiting(); }));
}

void StartupCommandHost::ExecuteWaiting() {
  if (!open_) return;
  // The queue is emptied before the first line runs, so one that arrives meanwhile goes into a
  // fresh list. Each task copies its line, as it may have to wait for the unlocking.
  for (const platform::CommandLine& line : std::exchange(waiting_, {})) {
    AppLocker::GetInstance()->RunWhenUnlocked(weak_.Bind([this, line] { executer_.Execute(line); }));
  }
}

}  // namespace qx
