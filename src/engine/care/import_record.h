#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace qx {

// Which of the mail files that were dropped on a folder have yet to get there: a file in the account's own folder for
// each drop, with which the next start goes on. QX_FILE.
struct ImportRecord {
  std::string path, mailbox;
  std::vector<std::string> files;
};

std::vector<ImportRecord> ReadImportRecords(const std::string& account_folder);
// Gives its path. "": it could not be written, and nobody will go on with these.
std::string WriteImportRecord(const std::string& account_folder, const std::string& mailbox,
                              const std::vector<std::string>& files);
void SettleImport(const std::string& record, const std::string& file);  // it has got there, or never will

}  // namespace qx
