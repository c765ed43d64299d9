#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/system/registry.h"

// Small operations on the registry and on programs that all steps share.
namespace installer::InstallUtil {

using Root = platform::RegistryRoot;
using RegistryValuePredicate = std::function<bool(const std::string& value)>;

// Whether a command line starts this program, by whatever path.
class ProgramCompare {
 public:
  explicit ProgramCompare(std::string path) : path_(std::move(path)) {}
  bool Evaluate(const std::string& command_line) const;
  bool operator()(const std::string& command_line) const { return Evaluate(command_line); }

 private:
  const std::string path_;
};

// Where programs for all are installed; none ask for rights there.
std::string GetProgramFilesFolder();
bool IsPerUserPath(const std::string& program);  // a copy elsewhere

// The topmost folder on the way to this one that is not there; "" for none.
std::string FindMissingFolder(const std::string& folder);
// Files with the same bytes and rights; a folder may hold more than `source`.
bool IsSameTree(const std::string& source, const std::string& destination);

std::string ReadText(Root root, const std::string& key, const std::string& name);  // "" for none
bool DeleteKeyTree(Root root, const std::string& key);
bool DeleteValue(Root root, const std::string& key, const std::string& name);  // true when there is none, too
enum ConditionalDelete { kNotFound, kDeleted, kDeleteFailed };
ConditionalDelete DeleteKeyWhen(Root root, const std::string& key, const std::string& tested_key,
                                const std::string& name, const RegistryValuePredicate& predicate);
ConditionalDelete DeleteValueWhen(Root root, const std::string& key, const std::string& name,
                                  const RegistryValuePredicate& predicate);

std::string TodayAsText();  // "20261228"

}  // namespace installer::InstallUtil
