#pragma once

#include <string>
#include <string_view>

// Names and paths that the earlier product stored. It ran on another system: its paths have backslashes, and letter
// case does not count in them.
namespace migration {

std::string NormalizePath(std::string_view path);
bool IsUrlOrUncPath(std::string_view path);  // also by its beginning alone

// What `path` meant, in the old notation; `data_folder` and `old_base` are folders of today, the second one that which
// holds the file that names the path, or "". False: the path is absolute, and `result` is the normalised one.
bool ConvertPath(const std::string& data_folder, const std::string& old_base, std::string_view path,
                 std::string* result);
// The file or folder of today behind a path in the old notation: one that exists strictly inside `folder`, links
// resolved; "" for any other. Of an absolute path the longest tail counts that exists there.
std::string FindOldPath(const std::string& folder, std::string_view path);

// "in", "custom_3": the name of a mailbox's files; "" for a number without one.
std::string MailboxTypeName(int number);

// Text of the system's code page then, which was Chinese, as UTF-8.
std::string DecodeOldText(std::string_view bytes);
std::string DecryptPassword(std::string_view stored);  // "" for one that cannot be read

}  // namespace migration
