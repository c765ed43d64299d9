#pragma once

#include <string>

namespace installer {

// The folder of a version has a list of what came with it. What its user has put there is his, and stays.
bool WriteListOfFiles(const std::string& folder);
bool KeepUsersFiles(const std::string& old_folder, const std::string& new_folder);  // which is about to replace it
bool DeleteInstalledFiles(const std::string& folder);  // and the folders that are empty then. False: some are left

constexpr char kListOfFiles[] = "Installer/files.txt";

}  // namespace installer
