#pragma once

#include <cstdint>

#include "model/lookup/flow_types.h"

namespace qx {

// Makes the folders here those of the server. Answers all folders that are stored then; none for a POP3 account, whose
// server has none. UI thread, as all here.
void SyncFolders(int64_t account, int priority, SyncFoldersCallback callback);
void SyncImapFolders(int64_t account, int priority, SyncFoldersCallback callback);  // other kinds: success, no list
// Makes the folders on the server that are only here.
void SyncLocalFolders(int64_t account, int priority, SyncLocalFoldersCallback callback);

// What the user does to folders, on the server and here; the priority is that of the account's first request. The
// callback gets the folder as it is afterwards, a created one with its id.
void CreateFolder(int64_t account, const FolderOperationInfo& selected, const FolderOperationInfo& created,
                  int priority, FolderOperationCallback callback);
void RenameFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback);
void DeleteFolder(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback callback);
// Goes on with what an earlier run has begun: the user may have put mails there since.
void DeleteEmptyFolder(int64_t account, const FolderOperationInfo& folder, int priority);
// Makes a folder on the server that is only here.
void RunFolderOperation(int64_t account, const FolderOperationInfo& folder, int priority,
                        FolderOperationCallback callback);

}  // namespace qx
