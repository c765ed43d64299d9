#pragma once

#include <functional>
#include <string>
#include <vector>

// Data of an earlier installation, or of another computer, that the user brings along. UI thread, unless said
// otherwise.
namespace qx {

// These block.
bool IsDataRootFolder(const std::string& folder);  // of a whole client
// The data root that the user means by this folder: itself, or the one in it.
std::string FindDataRoot(const std::string& folder);
// A client that is started on a folder without rights, or on one that another client uses, does not start.
enum class DataRootState { kUsable, kNoData, kNoRights, kInUse };
DataRootState CheckDataRoot(const std::string& folder);
bool IsUsedByOtherClient(const std::string& folder);                             // a data root, or an account in one
std::vector<std::string> ListAccountDataFolders(const std::string& folder);      // in it; else itself, if it is one
std::vector<std::string> FindDataRoots(const std::vector<std::string>& places);  // two levels deep

// Looks for data folders on the disks and at the user's home, but for that of this client.
void FindQuorvaneData(bool accounts_only, std::function<void(const std::vector<std::string>& folders)> callback);

// Takes the account of this folder into the client, wherever it lies.
enum class LoadedAccount { kLoaded, kFailed, kExists };
void LoadAccountFolder(const std::string& folder,
                       std::function<void(LoadedAccount result, const std::string& email)> callback);

}  // namespace qx
