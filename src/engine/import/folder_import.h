#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/import/mail_loader.h"
#include "engine/import/migration_context.h"
#include "entity/mailbox.h"
#include "platform/base/weak.h"

namespace storage {
class AccountStorage;
}

namespace migration {

// Of the current account. Where all of the old data are out of reach the import ends with an error, and goes on once
// they are back; false then, as for the account of another import, which waits for its data while the others go on.
// One folder that is gone is a loss.
bool CheckOldFolder(const ContextPtr& context);
// Stored with the fingerprints of the mails that have come: some attachments were out of reach in that import.
int64_t MakeMissingFilesMark(int32_t import);
// By what its record says of its folders.
int64_t CountTakenMails(const AccountRecord& account);

// Brings the mails of an account's old folders into its store. One batch after the other is read here and stored on
// QX_DB, in one transaction with the place where an interrupted import goes on. The import's thread.
class FolderImport {
 public:
  // Takes out of a batch what need not be stored. On QX_DB, within its transaction; false: it failed.
  using Sift = std::function<bool(storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch)>;
  // stage_share: how much of the bar the local mails of an account are.
  FolderImport(ContextPtr context, MailLoader::Purpose purpose, double stage_share, Sift sift = {});

  // done: all is here. Failures go to the context, which tells the user; then nothing more is heard.
  void Start(const entity::Mailboxes& mailboxes, std::function<void()> done);

 private:
  struct Source {
    entity::Mailbox target;
    int32_t folder;            // its number there
    std::string resume_point;  // its name in the account's record
  };
  // kRefused: nothing is wrong with the disk.
  enum Result { kStored, kRefused, kFailed, kAccountGone };
  struct Saved {
    Result result = kFailed;
    AccountRecord record;  // as it is stored then
    std::string first_subject;
    std::vector<std::string> refused_uids;
    std::vector<int64_t> mails;
  };
  // before: the record as it is stored.
  static Saved SaveBatch(const AccountRecord& before, const AccountRecord& record, const entity::Mailbox& target,
                         const Sift& sift, MailBatch* batch);

  // The steps, in the order in which they run.
  void OpenNextFolder();
  MailBatch ReadBatch();
  void ReadAhead();  // while a batch is being stored
  void TakeBatch();
  // record: says that the batch is stored.
  void StoreBatch(const AccountRecord& record, MailBatch batch);
  void DidSaveBatch(const AccountRecord& record, size_t count, size_t mails, const Saved& saved);
  void SaveSingly(const AccountRecord& record, size_t count, size_t mails, const Saved& refused);
  void SkipAccount();  // the user has removed it meanwhile
  void AddSecondIds(std::vector<std::string>* uids);

  const ContextPtr context_;
  const MailLoader::Purpose purpose_;
  const double stage_share_;
  const Sift sift_;
  std::vector<Source> sources_;
  size_t next_ = 0;
  bool is_storing_ = false;  // the answer may be here before the next batch is read ahead
  size_t single_ = 0;        // so many mails are to be stored one by one: one of them cannot be
  std::unique_ptr<MailLoader> loader_;
  std::optional<MailBatch> ahead_;
  std::optional<std::map<std::string, std::string>> second_ids_;  // of the earlier list, once one is asked for
  std::function<void()> done_;
  platform::WeakBinder binder_;
};

}  // namespace migration
