/*
 * Keeps a small journal file for each drop, so that unfinished imports can go on after a restart.
 * WriteImportRecord writes the mailbox and then the files as waiting lines. SettleImport later
 * appends a line for a file that is done and leaves the earlier lines as they are.
 * ReadImportRecords replays the lines in order, and what still waits at the end is left to import.
 */
#include "engine/care/import_record.h"

#include <algorithm>

#include "platform/base/ids.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace qx {
namespace {

constexpr char kSettled = '-', kWaiting = '+';  // each line begins with one, and ends with a zero: no path has that

std::string MakeLine(char state, const std::string& text) {
  return state + text + '\0';
}

std::string FolderOf(const std::string& account_folder) {
  return platform::JoinPath(account_folder, "imports");
}

}  // namespace

std::vector<ImportRecord> ReadImportRecords(const std::string& account_folder) {
  constexpr int64_t kLongest = 64 << 20;
  std::vector<ImportRecord> records;
  if (account_folder.empty()) return records;  // the account is not loaded
  const std::string folder = FolderOf(account_folder);
  if (!platform::PathExists(folder)) return records;  // nothing has been imported yet
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    ImportRecord record{.path = platform::JoinPath(folder, file.name)};
    const std::string text = platform::ReadFile(record.path, kLongest).value_or("");
    // The lines "+12", "+a", "+b" and "-a", with their zeros, give mailbox 12 and the one file b.
    // A last line without its zero, as after a write that was cut off, is not taken.
    for (size_t begin = 0, end = 0; (end = text.find('\0', begin)) != text.npos; begin = end + 1) {
      std::string name = text.substr(begin + 1, end - begin - 1);
      if (begin == 0) {
        record.mailbox = std::move(name);
      } else if (text[begin] == kWaiting) {
        record.files.push_back(std::move(name));
      } else {
        // Takes out equal names together, so one line settles a path that was dropped twice.
        std::erase(record.files, name);
      }
    }
    records.push_back(std::move(record));
  }
  return records;
}

std::string WriteImportRecord(const std::string& account_folder, const std::string& mailbox,
                              const std::vector<std::string>& files) {
  std::string text = MakeLine(kWaiting, mailbox);
  for (const std::string& file : files) text += MakeLine(kWaiting, file);
  const std::string folder = FolderOf(account_folder), path = platform::JoinPath(folder, platform::NewGuid());
  return !account_folder.empty() && platform::CreateFolder(folder) && platform::WriteFile(path, text) ? path : "";
}

void SettleImport(const std::string& record, const std::string& file) {
  platform::File text;
  if (platform::PathExists(record) && text.Open(record, platform::File::kAppend)) text.Write(MakeLine(kSettled, file));
}

}  // namespace qx
