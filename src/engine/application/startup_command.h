#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/base/command_line.h"
#include "platform/base/weak.h"
#include "platform/system/instance_channel.h"

namespace qx {

// Windows that a further start may ask for. The UI fills it; a window that has no function here does not exist.
struct StartupCommandWindows {
  std::function<bool(const std::string& name)> activate;  // "EntranceWindow" …; false: it is not open
  std::function<void()> show_login;
  // Of the main window, which stands behind the mail that is written. False: it is not open, or it has no mailbox
  // selected that a mail could be written from.
  std::function<bool()> show_main_window;
  std::function<bool(const std::vector<std::string>& files)> write_mail_with_attachments;
  std::function<bool(const std::string& file)> open_file;
  std::function<bool(const std::string& mailto)> write_mail_to;
};

// Carries out what the command line of a further start asks for. UI thread.
class StartupCommandExecuter {
 public:
  explicit StartupCommandExecuter(StartupCommandWindows windows) : windows_(std::move(windows)) {}
  void Execute(const platform::CommandLine& line) const;

 private:
  bool OpenWhatIsNamed(const platform::CommandLine& line) const;

  const StartupCommandWindows windows_;
};

// Takes the command lines of further starts: a user has one running client. UI thread.
class StartupCommandHost {
 public:
  explicit StartupCommandHost(StartupCommandWindows windows) : executer_(std::move(windows)) {}

  bool Create();  // before anything is opened. False: another client runs
  void Open();    // there are windows now; what came earlier is carried out

 private:
  bool ParseAndNotify(const std::string& text);
  void ExecuteWaiting();

  const StartupCommandExecuter executer_;
  bool open_ = false;
  std::vector<platform::CommandLine> waiting_;
  platform::WeakBinder weak_;
  platform::InstanceChannel channel_;
};

}  // namespace qx
