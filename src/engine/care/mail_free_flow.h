#pragma once

// MailFreeFlow is the one way in which a mail leaves its server and stays here: it must be whole, its files included,
// then its row is marked (kOnlyHere), then the server deletes it. When nobody knows whether the server did, the mark
// stays: a mail that comes twice is better than none. MailSpaceManager runs it for the user, MailBackupManager each day
// for accounts that keep only recent mail on the server.

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "entity/mail.h"
#include "platform/base/weak.h"
#include "shared/error.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Frees room on a server and keeps the mails: one after the other is brought here whole, marked as only here, and then
// deleted on the server. So no mail is ever in neither place: when the client ends in between, the next start goes on
// with the deletion. Mails of a POP3 server are marked at the end, and freed again by the next run. UI thread;
// destroyed earlier it says nothing. Base of the flows of each protocol.
class MailFreeFlow {
 public:
  virtual ~MailFreeFlow();

  using Progress = std::function<void(uint64_t freed, uint64_t total)>;  // bytes
  using Result = std::function<void(const shared::ErrorPtr& error)>;     // may destroy the flow
  void Start(const std::vector<entity::MailSizeMetaPtr>& mails, Progress progress, Result result);
  void FreeNext();  // after an error: goes on with what is left, and tries again what has failed

 protected:
  struct MarkedMail {
    entity::MailSizeMetaPtr meta;
    storage::ServerPlace place;
  };
  enum class Outcome { kGone, kStays, kUnknown };  // on the server

  explicit MailFreeFlow(const entity::AccountKey& account) : account_(account) {}
  virtual size_t GetGroupSize() const = 0;
  virtual void DeleteGroup() = 0;  // ends with DidDeleteGroup
  // error: why the others would fail, too.
  void DidDeleteGroup(const std::vector<Outcome>& outcomes, const shared::ErrorPtr& error);

  const entity::AccountKey account_;
  std::vector<MarkedMail> group_;
  platform::WeakBinder weak_;

 private:
  struct Loaded {
    std::shared_ptr<entity::Mail> mail;  // null: gone
    storage::ServerPlace place;
    bool is_whole = false;
    bool is_changing = false;  // the server has yet to learn what the user did to it
  };
  static Loaded LoadMail(int64_t account, int64_t mail);                     // QX_DB
  static bool MarkMail(int64_t account, const storage::ServerPlace& place);  // QX_DB

  // The steps, in the order in which they run.
  void Load();
  void DidLoad(const Loaded& loaded);
  void Fetch();
  void FetchAttachments(std::vector<int64_t> missing);
  void SetAsBackup(const storage::ServerPlace& place);
  void AddToGroup(const storage::ServerPlace& place);
  void StartDeleting();

  void CountFreed(const entity::MailSizeMeta& mail);
  void FailCurrent();
  void Finish(const shared::ErrorPtr& error);

  Progress progress_;
  Result result_;
  uint64_t freed_ = 0, total_ = 0;
  std::deque<entity::MailSizeMetaPtr> queue_;
  std::vector<entity::MailSizeMetaPtr> failed_;
  entity::MailSizeMetaPtr current_;
  bool fetched_ = false;
  std::optional<storage::ServerPlace> marking_;
  bool deleting_ = false;  // the server may have heard of the group
  // Marked, but the server did not say whether it still has them.
  std::map<int64_t, storage::ServerPlace> uncertain_;
};

}  // namespace qx
