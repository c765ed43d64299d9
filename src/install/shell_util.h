#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/system/registry.h"

// The client among the desktop's mail programs. What the registry says is what counts; the desktop's own files follow
// from it. Blocks.
namespace installer::ShellUtil {

constexpr char kDesktopEntryName[] = "quorvane.desktop";  // the one that opens mails and addresses

enum ClientState { kUnknown, kNotDefault, kDefault };
ClientState GetMailClientDefaultState(const std::string& program);

enum ShellChange { kCurrentUser = 1, kLocalMachine = 2 };
bool SetAsDefaultMailClient(int shell_change, const std::string& program);
// Among the programs, without taking the place of another one. `suffix`: tells several copies apart; "": see below.
bool RegisterMailClient(const std::string& program, const std::string& suffix = {});

// Several copies of one user have names of their own: the one below the folder for programs has none.
std::string FindInstallSuffix(const std::string& program);  // of a copy that is registered
std::string ComputeUserSuffix();                            // by his number, or else by his name
std::string ComputeUserNameSuffix();
std::string GetProgId(const std::string& suffix);  // of its mail files
enum RegistrationMode { kProgId, kClientKey };
bool IsRegisteredFor(const std::string& program, const std::string& suffix, RegistrationMode mode);

// Writes the desktop's files anew from the registry, after a change there.
void NotifyAssociationsChanged();

struct RegEntry {
  std::string key, name, value;
};
bool WriteEntries(platform::RegistryRoot root, const std::vector<RegEntry>& entries);  // all or none

std::string GetIconFile();  // where the desktop finds the client's icon
std::string EncodeBase32(std::string_view bytes);

constexpr const char* kFileExtensions[] = {".eml"};
constexpr const char* kProtocols[] = {"mailto"};

}  // namespace installer::ShellUtil
