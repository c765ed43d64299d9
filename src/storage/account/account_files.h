#pragma once

#include <string>
#include <vector>

#include "platform/files/files.h"

// An account's folder may be any folder of the user, since an import takes the one that he names. So what is deleted
// there is chosen by name, links are not followed, and whatever else lies there stays. All of this blocks.
namespace storage {

// Whether one of `others` is this folder or lies in it, also by way of links.
bool HoldsAnyOf(const std::string& folder, const std::vector<std::string>& others);

// Of the account's temporary folder, what is surely the account's: all of it, unless the user keeps files of his own
// in the account's folder; then only what was being received. "": nothing.
std::string GetOwnTemporaryFolder(const std::string& folder);
// Temporary files are moved to "tmp_" at once, under a new GUID, and deleted later by this.
bool DeleteOldTemporaryFiles(const std::string& folder);

// Databases and attachments: what has to come along when the account gets another folder. Relative names, folders
// before what they hold.
std::vector<platform::FileInfo> ListAccountFiles(const std::string& folder);

// Deletes databases, attachments and temporary files, and the folder itself when that leaves it empty. Nothing that is
// or holds one of the `protected_folders` goes. False: something of the account is left.
bool DeleteAccountFiles(const std::string& folder, const std::vector<std::string>& protected_folders);

}  // namespace storage
