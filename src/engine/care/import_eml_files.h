#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "shared/error.h"

namespace qx {

// Stores one message file as a mail that is only here. UI thread; the callback runs unless the job is destroyed.
class ImportEmlFileJob {
 public:
  // once: what the mailbox has already counts as stored, and the callback gets no mail.
  explicit ImportEmlFileJob(const entity::Mailbox& mailbox, bool once = false) : mailbox_(mailbox), once_(once) {}
  using Callback = std::function<void(const shared::ErrorPtr& error, const entity::MailPtr& mail)>;
  bool Run(const std::string& path, Callback callback);  // false: one is being imported, and nothing happens

 private:
  // The steps, in the order in which they run.
  void DidParseMIME(const std::shared_ptr<entity::Mail>& mail);
  void Store(const std::shared_ptr<entity::Mail>& mail);
  void Complete(const shared::ErrorPtr& error, const entity::MailPtr& mail);

  const entity::Mailbox mailbox_;
  const bool once_;
  Callback callback_;    // set: busy
  std::string message_;  // a copy of the file
  platform::WeakBinder weak_;
};

// Mail files that were dropped on a folder: an IMAP server gets them into its folder, every other account stores them
// here. The observers of MailImportNotification hear of the end. UI thread.
void ImportEmlFiles(const entity::Mailbox& mailbox, const std::vector<std::string>& paths);
void GoOnWithImports(int64_t account);  // which the end of the last run has cut off
// Hears once for each drop which files are not there in the end. For the windows.
using ImportFailures = std::function<void(const entity::Mailbox& mailbox, const std::vector<std::string>& files)>;
void SetImportFailures(ImportFailures failed);

}  // namespace qx
