#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "engine/imap/imap_listed_mail_reader.h"
#include "engine/imap/imap_unload_remote_id_getter.h"
#include "entity/folder_status.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"
#include "shared/error.h"

namespace migration {

// Stores what an IMAP server has: its folders, and the headers of all its mails. Their bodies may come from the earlier
// product's files. UI thread.
class ServerListing {
 public:
  using NextUids = std::map<std::string, uint32_t>;  // by folder
  struct Events {
    std::function<void(const NextUids& next_uids)> begun;  // what comes into a folder from now on has such an id
    std::function<void(double share)> progress;            // of one more folder
    std::function<void(const std::string& mailbox, const std::vector<int64_t>& mails)> saved;
    std::function<void(const shared::ErrorPtr& error)> done;  // once, at the end
  };
  ServerListing(int64_t account, std::string address, Events events);
  void Start();

 private:
  // The steps, in the order in which they run.
  void DidSyncFolders(const shared::ErrorPtr& error, const entity::Mailboxes& mailboxes);
  void AskStatus();
  void DidAskStatus(const std::map<std::string, entity::FolderStatus>& statuses);
  void ListNextFolder();
  void ListFolder();
  void ListPage();
  void DidGetPage(const shared::ErrorPtr& error, const qx::UnloadedPage& page);
  void DidReadMails(const shared::ErrorPtr& error, uint32_t uid_validity, const qx::IMAPListedMailReader::Mails& mails);
  void ListAgain(const shared::ErrorPtr& error);
  bool MayTryAgain(const shared::ErrorPtr& error);
  void Finish(const shared::ErrorPtr& error);

  const int64_t account_;
  const std::string address_;
  Events events_;
  mail::RunOperationProxy operations_;
  entity::Mailboxes mailboxes_;
  size_t next_ = 0;
  int failures_ = 0;  // since the last success
  std::unique_ptr<qx::IMAPUnloadRemoteIDGetterForPreload> getter_;
  std::unique_ptr<qx::IMAPListedMailReader> reader_;
  platform::WeakBinder weak_;
};

}  // namespace migration
