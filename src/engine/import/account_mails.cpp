#include "engine/import/account_mails.h"

#include "engine/import/account_mails_state.h"
#include "engine/import/account_prepare_states.h"
#include "engine/import/account_sync_mails_state.h"
#include "engine/import/folder_list.h"
#include "engine/import/index_file.h"
#include "engine/import/mail_loader.h"
#include "engine/import/mbox_file.h"
#include "engine/import/old_paths.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/fingerprint.h"

namespace migration {

StatePtr MakeAccountMailsState(AccountStep step) {
  switch (step) {
    case kStarted:
      return std::make_unique<AccountStartState>();
    case kMailboxesMade:
      return std::make_unique<AccountMailboxesState>();
    case kUidsTaken:
      return std::make_unique<AccountUIDLState>();
    case kPrepared:
      return std::make_unique<AccountReadyState>();
    case kTakingMails:
      return std::make_unique<AccountMailsState>();
    case kTakingServerMails:
      return std::make_unique<AccountSyncMailsState>();
    default:
      return nullptr;
  }
}

namespace {

uint64_t Digest(const IndexEntry& entry) {
  const std::string numbers = std::to_string(entry.sentTime) + ' ' + std::to_string(entry.receivedTime) + ' ' +
                              std::to_string(entry.mboxSize) + ' ';
  return shared::MakeFingerprint(numbers + entry.uid + ' ' + entry.title);
}

}  // namespace

MailCount CountMails(const AccountRecord& account) {
  MailCount count;
  uint64_t digest = 0;
  for (const EarlierFolder& folder : ReadFolders(account.accountPath)) {
    const std::string name = MailboxTypeName(folder.number);
    const std::string path = name.empty() ? "" : platform::FindIgnoringCase(account.accountPath, name + ".indx");
    if (!name.empty()) digest += MeasureMessages(account.accountPath, name + ".mbox");
    IndexFile index;
    if (path.empty() || !index.Init(path)) {
      LOG(ERROR) << "Load indx file failure. " << name;
      continue;
    }
    IndexEntry entry;
    index.ScanBegin();
    while (index.Next(&entry)) {
      if (entry.deleted || !IsHere(account, entry)) continue;
      ++count.mails;
      count.bytes += std::max<int64_t>(entry.storedSize, 0);
      digest += Digest(entry);
    }
    index.ScanEnd();
  }
  count.digest = static_cast<int64_t>(digest);
  return count;
}

}  // namespace migration
