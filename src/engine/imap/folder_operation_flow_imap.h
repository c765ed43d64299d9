#pragma once

#include <string>
#include <vector>

#include "engine/folders/folder_operation_flow.h"
#include "protocol/imap/imap_folder.h"
#include "protocol/imap/imap_results.h"
#include "storage/mail/account_storage.h"

namespace qx {

// Each change begins with what it needs to know or to have done before: the character that joins the levels of a path,
// and the user's earlier changes to mails, which name folders as they were.
class FolderOperationFlowImap final : public FolderOperationFlow {
 public:
  FolderOperationFlowImap(const entity::AccountMeta& account, int priority)
      : FolderOperationFlow(account), priority_(priority) {}

 private:
  using Step = void (FolderOperationFlowImap::*)(const RequestPtr& request);
  using FoldersStep = void (FolderOperationFlowImap::*)(const RequestPtr& request, const shared::ErrorPtr& error,
                                                        const mail::FoldersResult& result);
  void TakeKnownDelimiter();
  void FindDelimiter(const RequestPtr& request, Step next);
  void RunWhenNameIsFree(const RequestPtr& request, Step next);
  void HoldUplink(const RequestPtr& request, Step next);
  void DidListFolders(const RequestPtr& request, Step next, const shared::ErrorPtr& error,
                      const std::vector<mail::IMAPFolder>& folders);
  void ChangeFolders(const RequestPtr& request, mail::FolderKind kind, const std::vector<std::string>& paths,
                     FoldersStep next, const shared::ErrorPtr& lost = nullptr);
  std::string MakePath(const std::string& parent, const std::string& name) const;  // "": there is no such name
  bool HasQueuedChanges(const Request& request) const;
  // A client that ends before the server has answered goes on with it after its next start.
  void WriteDown(const RequestPtr& request, const std::string& path, const std::string& target, Step next);
  void ForgetWritten(const std::string& path) const;
  void AnswerRefusal(const RequestPtr& request, const std::string& path, const shared::ErrorPtr& error);
  bool HasFoldersOnServerBelow(const std::string& path) const;
  std::vector<std::string> GetPathsToMake(const std::string& path) const;

  // The steps, in the order in which they run.
  void DoCreate(const RequestPtr& request) override;
  void CreateFolder(const RequestPtr& request);
  void DidCreateFolder(const RequestPtr& request, const shared::ErrorPtr& error, const mail::FoldersResult& result);

  void DoRename(const RequestPtr& request) override;
  void RenameFolder(const RequestPtr& request);
  void RenameWhereItIs(const RequestPtr& request);
  void PublishToRename(const RequestPtr& request);
  void DidPublishToRename(const RequestPtr& request, const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void DoRenameOnServer(const RequestPtr& request);
  void RenameOnServer(const RequestPtr& request);
  void DidRenameFolder(const RequestPtr& request, const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void FindPresentName(const RequestPtr& request, const shared::ErrorPtr& error);
  void CheckRenamed(const RequestPtr& request, const shared::ErrorPtr& error, int attempt);
  void StoreRenamed(const RequestPtr& request);
  void DidAfterRenameSuccess(const RequestPtr& request, bool stored,
                             const storage::AccountStorage::RenamedMailboxes& renamed);

  void DoDelete(const RequestPtr& request) override;
  void DoDeleteFolder(const RequestPtr& request);
  void DeleteOnServer(const RequestPtr& request);
  void DidDeleteFolder(const RequestPtr& request, const shared::ErrorPtr& error, const mail::FoldersResult& result);
  void EmptyFolder(const RequestPtr& request);
  void DidEmptyFolder(const RequestPtr& request, const shared::ErrorPtr& error);
  void DidDeleteEmptiedFolder(const RequestPtr& request, const shared::ErrorPtr& error,
                              const mail::FoldersResult& result);

  void DoUpdate(const RequestPtr& request) override;
  void DidUpdateFolder(const RequestPtr& request, const shared::ErrorPtr& error, const mail::FoldersResult& result);

  const int priority_;
  char delimiter_ = 0;
  std::weak_ptr<void> uplink_hold_;  // of the request that has it
};

}  // namespace qx
