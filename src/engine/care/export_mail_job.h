#pragma once

// ExportMailJob writes a mail as a file, with its own bytes wherever they are still known; ui/mail_export/ has the
// windows. ImportEmlFiles takes dropped files: an IMAP server gets them, other accounts store them here.

#include <functional>
#include <memory>
#include <string>

#include "engine/fetching/fetch_message_flow.h"
#include "entity/mail.h"

namespace qx {

// The name under which a mail is saved, from its subject; with ".eml".
std::string MakeMailFileName(const std::string& subject);

enum class MailReader { kUser, kOthers };  // others see no hidden recipients

// Writes one stored mail as a message file. The mail's own bytes are here when it has left its server, else the server
// is asked; where neither has them the message is built of what is stored here. UI thread.
class ExportMailJob : public std::enable_shared_from_this<ExportMailJob> {
 public:
  // With the file that was written; after a failure with the target. rebuilt: the mail once came with other bytes.
  using Callback = std::function<void(bool exported, const std::string& path, bool rebuilt)>;
  // target: a file "….eml", which is replaced, or a folder, where it gets a name of its own. Answers once, unless the
  // client ends. asks_server: not when it is known to be silent.
  static void Run(const entity::MailMetaPtr& mail, const std::string& target, MailReader reader, Callback callback,
                  bool asks_server = true);

 private:
  ExportMailJob(const entity::MailMetaPtr& mail, const std::string& target, MailReader reader, Callback callback,
                bool asks_server);

  // The steps, in the order in which they run.
  void FindMessage();
  void FetchFromServer();
  void DidFetchMessage(const shared::ErrorPtr& error, const FetchedMessage& message);
  void Rebuild();
  void FetchStoredMail();
  void DidFetchStoredMail(const entity::MailPtr& mail, const shared::ErrorPtr& error);
  // `write` runs on QX_FILE with the path that the mail gets.
  void Write(std::function<bool(const std::string& path)> write);
  void Finish(const std::string& path);  // "": failed

  const entity::MailMetaPtr mail_;
  const std::string target_;
  const MailReader reader_;
  Callback callback_;
  const bool asks_server_;
  bool rebuilt_ = false;
};

}  // namespace qx
