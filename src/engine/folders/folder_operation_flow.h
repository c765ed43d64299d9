#pragma once

// The folders of an IMAP account are those of its server; engine/imap/merge_mailboxes.h says what differs. What the
// user does to a folder happens on the server first. A folder that is only here (SyncState 4) is made there with the
// next synchronisation; so is one that another client took away while a mail was on its way there. Imported 2 and 3
// exempt a mail from every comparison with the server: never set them on one that the server has. While a folder is
// renamed or deleted the uplink stands still (SyncUplinkLoop::StartAndHold), from the next batch on, or from the end of
// its pass when changes of that folder are still queued. Whoever still names the folder as it was means the new one
// (entity/mailbox_renames.h). Changes of many mails may still wait then (ChangesInParts): a folder is deleted, and gets
// a name that another one had, only behind them. The synchronisation of folders also makes those for drafts and sent
// mail where a server has none, and files what has waited for them. Mail rules hear of every change through
// engine/rules/rule_folders.h.

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "engine/folders/deleted_folder.h"
#include "entity/account.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// What the user does to the folders of one account. A change happens on the server first; when it is stored, the caches
// follow, the observers are told, and the request is answered with the folder as it is then. Requests may run side by
// side. UI thread.
class FolderOperationFlow {
 public:
  explicit FolderOperationFlow(const entity::AccountMeta& account) : account_(account) {}
  virtual ~FolderOperationFlow() = default;

  // `created` has the parent and the name. reference: the folder that was selected, for the observers.
  void Create(const FolderOperationInfo& reference, const FolderOperationInfo& created,
              FolderOperationCallback callback);
  void Rename(const FolderOperationInfo& info, FolderOperationCallback callback);  // to its display name
  // With its mails. only_when_empty: not when there are any by the time at which the server is to hear of it.
  void Delete(const FolderOperationInfo& info, bool only_when_empty, FolderOperationCallback callback);
  void Update(const FolderOperationInfo& info, FolderOperationCallback callback);  // a local one comes to the server

  bool IsRunning() const { return !requests_.empty(); }
  bool IsChanging() const;  // not while all requests wait for what the user did before
  bool IsDeleting(const std::string& mailbox) const;
  void Abort(const shared::ErrorPtr& error);  // answers everybody

 protected:
  struct Request {
    FolderOperationInfo reference;
    FolderOperationInfo folder;  // as it is to be; at last, as it is
    FolderOperationCallback callback;
    std::shared_ptr<void> uplink_hold;  // until the answer
    bool deletes = false, only_when_empty = false;
    bool waits = false;            // the server has not heard of it
    bool was_here = false;         // the folder to be deleted, when that was asked for
    bool is_behind_queue = false;  // the server has heard, if it could, of all that the user did before
  };
  using RequestPtr = std::shared_ptr<Request>;

  virtual void DoCreate(const RequestPtr& request) = 0;
  virtual void DoRename(const RequestPtr& request) = 0;
  virtual void DoDelete(const RequestPtr& request) = 0;
  virtual void DoUpdate(const RequestPtr& request) = 0;

  // The rest, when the server has made the change. Each answers.
  void DidAfterCreateSuccess(const RequestPtr& request);  // without an id the folder gets the next free number
  void TakeNewName(const RequestPtr& request);            // where a folder keeps its id
  void DidAfterDeleteSuccess(const RequestPtr& request);
  void RunWhenEmpty(const RequestPtr& request, std::function<void()> next);  // at once where mails go with the folder
  // What the user has taken out of it lies there until the server hears of that.
  void RunWhenLeft(const RequestPtr& request, int priority, std::function<void()> next);
  void DeleteOnlyHere(const RequestPtr& request);  // no server has it
  // The answer was lost, and the list of folders has just come: where it shows that the server has done it, the rest
  // follows. False: it has not.
  bool TakeWhatIsDone(const RequestPtr& request);
  void Answer(const RequestPtr& request, const shared::ErrorPtr& error);

  const entity::AccountMeta account_;
  platform::WeakBinder weak_;

 private:
  RequestPtr AddRequest(const FolderOperationInfo& reference, const FolderOperationInfo& folder,
                        FolderOperationCallback callback);
  void DoDeleteMailbox(const RequestPtr& request);
  void DidStoreName(const RequestPtr& request, bool stored);
  void DidInsertMailbox(const RequestPtr& request, const entity::Mailbox& mailbox);
  void DidDeleteMailbox(const RequestPtr& request, const std::optional<DeletedFolder>& deleted);

  std::set<RequestPtr> requests_;
};

}  // namespace qx
