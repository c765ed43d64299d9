#include "install/shell_util.h"

#include "install/app_distribution.h"
#include "install/desktop_files.h"
#include "install/install_util.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/path.h"
#include "platform/system/system_info.h"

namespace installer::ShellUtil {
namespace {

using platform::RegistryRoot;

const std::string kClasses = "Software\\Classes\\", kClients = "Software\\Clients\\Mail";

std::string GetClientKey(const std::string& suffix) {
  return kClients + "\\" + AppDistribution::GetProductName() + suffix;
}

std::string Quote(const std::string& program) {
  const std::string word = platform::CommandLine(program).ToString();
  return word.starts_with('"') ? word : "\"" + word + "\"";
}

std::string GetOpenCommand(const std::string& program) {
  return Quote(program) + " -- \"%1\"";
}

std::vector<RegEntry> GetProgIdEntries(const std::string& program, const std::string& suffix) {
  const std::string key = kClasses + GetProgId(suffix);
  return {{key, "", AppDistribution::GetMailFileTypeName()},
          {key + "\\DefaultIcon", "", program + ",0"},
          {key + "\\shell\\open\\command", "", GetOpenCommand(program)}};
}

std::vector<RegEntry> GetClientEntries(const std::string& program, const std::string& suffix) {
  const std::string client = GetClientKey(suffix), name = AppDistribution::GetProductName() + suffix;
  const std::string capabilities = client + "\\Capabilities", visible = AppDistribution::GetVisibleName();
  std::vector<RegEntry> entries = {
      {client, "", visible},
      {client + "\\shell\\open\\command", "", Quote(program)},
      {client + "\\DefaultIcon", "", program + ",0"},
      {client + "\\InstallInfo", "ReinstallCommand", Quote(program) + " --make-default-mail-client"},
      {"Software\\RegisteredApplications", name, capabilities},
      {capabilities, "ApplicationDescription", AppDistribution::GetFullDescription()},
      {capabilities, "ApplicationIcon", program + ",0"},
      {capabilities, "ApplicationName", visible},
      {capabilities + "\\Startmenu", "StartMenuInternet", name}};
  for (const char* type : kFileExtensions) {
    entries.push_back({capabilities + "\\FileAssociations", type, GetProgId(suffix)});
  }
  for (const char* protocol : kProtocols) {
    entries.push_back({capabilities + "\\URLAssociations", protocol, GetProgId(suffix)});
  }
  return entries;
}

std::vector<RegEntry> GetAppPathsEntries(const std::string& program, const std::string& suffix) {
  const std::string key = "Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\" + platform::NameOf(program);
  std::vector<RegEntry> entries = {{key, "", program}, {key, "Path", platform::FolderOf(program)}};
  for (const char* type : kFileExtensions) {
    entries.push_back({kClasses + type + "\\OpenWithProgids", GetProgId(suffix), ""});
  }
  return entries;
}

std::vector<RegEntry> GetUserDefaultEntries(const std::string& program, const std::string& suffix) {
  std::vector<RegEntry> entries;
  for (const char* type : kFileExtensions) {
    entries.push_back({kClasses + type, "", GetProgId(suffix)});
    entries.push_back({std::string("Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\") + type,
                       "Progid", GetProgId(suffix)});
  }
  for (const char* protocol : kProtocols) {
    const std::string key = kClasses + protocol;
    entries.insert(entries.end(), {{key, "URL Protocol", ""},
                                   {key + "\\DefaultIcon", "", program + ",0"},
                                   {key + "\\shell\\open\\command", "", GetOpenCommand(program)},
                                   {key + "\\shell\\open\\ddeexec", "", ""},
                                   {key + "\\shell", "", "open"}});
  }
  entries.push_back({kClients, "", AppDistribution::GetProductName() + suffix});
  return entries;
}

// None: the user's number cannot be read, and a suffix is needed.
std::optional<std::string> ChooseRegistrationSuffix(const std::string& program) {
  if (!InstallUtil::IsPerUserPath(program) || IsRegisteredFor(program, "", kClientKey)) return "";
  const std::string by_name = ComputeUserNameSuffix(), by_number = ComputeUserSuffix();
  if (!by_name.empty() && IsRegisteredFor(program, by_name, kClientKey)) return by_name;
  return by_number.empty() ? std::nullopt : std::optional(by_number);
}

bool EntriesMatch(const std::vector<RegEntry>& entries) {
  return std::ranges::all_of(entries, [](const RegEntry& entry) {
    const auto value = platform::Registry::GetInstance()->GetValue(RegistryRoot::kLocalMachine, entry.key, entry.name);
    return value && value->data == entry.value;
  });
}

}  // namespace

std::string GetProgId(const std::string& suffix) {
  constexpr size_t kLongest = 39;
  const std::string id = AppDistribution::GetMailFileProgId() + suffix;
  return suffix == ComputeUserSuffix() ? id.substr(0, kLongest) : id;
}

std::string EncodeBase32(std::string_view bytes) {
  constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
  std::string text;
  uint32_t waiting = 0;
  int bits = 0;
  for (char byte : bytes) {
    waiting = waiting << 8 | static_cast<unsigned char>(byte);
    for (bits += 8; bits >= 5; bits -= 5) text += kDigits[waiting >> (bits - 5) & 31];
  }
  if (bits > 0) text += kDigits[waiting << (5 - bits) & 31];
  return text;
}

std::string ComputeUserSuffix() {
  const std::string identity = platform::GetUserIdentity();
  if (identity.empty()) return ComputeUserNameSuffix();  // containers and some live systems have no id
  return "." + EncodeBase32(platform::crypto::Hash(platform::crypto::HashKind::kMd5, identity));
}

std::string ComputeUserNameSuffix() {
  const std::string name = platform::GetUserName();
  return name.empty() ? "" : "." + name;
}

bool IsRegisteredFor(const std::string& program, const std::string& suffix, RegistrationMode mode) {
  const std::string key =
      (mode == kProgId ? kClasses + GetProgId(suffix) : GetClientKey(suffix)) + "\\shell\\open\\command";
  std::string command = mode == kProgId ? InstallUtil::ReadText(RegistryRoot::kCurrentUser, key, "") : "";
  if (command.empty()) command = InstallUtil::ReadText(RegistryRoot::kLocalMachine, key, "");
  return !command.empty() && InstallUtil::ProgramCompare(program).Evaluate(command);
}

std::string FindInstallSuffix(const std::string& program) {
  if (!InstallUtil::IsPerUserPath(program)) return {};
  const std::string by_number = ComputeUserSuffix();
  for (const std::string& suffix : {by_number, ComputeUserNameSuffix(), std::string()}) {
    if (IsRegisteredFor(program, suffix, kProgId)) return suffix;
  }
  return by_number;
}

bool WriteEntries(RegistryRoot root, const std::vector<RegEntry>& entries) {
  platform::Registry* const registry = platform::Registry::GetInstance();
  return registry->ChangeTogether([&] {
    return std::ranges::all_of(entries, [&](const RegEntry& entry) {
      return registry->CreateKey(root, entry.key) != platform::Registry::kFailed &&
             registry->SetValue(root, entry.key, {.name = entry.name, .data = entry.value});
    });
  });
}

bool RegisterMailClient(const std::string& program, const std::string& suffix) {
  std::optional<std::string> chosen = suffix;
  if (suffix.empty()) chosen = platform::CommandLine::ForProcess().Value("register-quorvane-suffix");
  if (chosen->empty()) chosen = ChooseRegistrationSuffix(program);
  if (!chosen) return false;
  std::vector<RegEntry> classes = GetProgIdEntries(program, *chosen), client = GetClientEntries(program, *chosen);
  const std::vector<RegEntry> paths = GetAppPathsEntries(program, *chosen);
  classes.insert(classes.end(), paths.begin(), paths.end());
  if (EntriesMatch(classes) && EntriesMatch(client) && IsDesktopEntryWritten()) return true;
  const bool written =
      WriteEntries(RegistryRoot::kLocalMachine, classes) && WriteEntries(RegistryRoot::kLocalMachine, client);
  NotifyAssociationsChanged();
  return written && IsDesktopEntryWritten();
}

bool SetAsDefaultMailClient(int shell_change, const std::string& program) {
  if (!RegisterMailClient(program)) return false;
  bool done = true;
  const std::vector<RegEntry> entries = GetUserDefaultEntries(program, FindInstallSuffix(program));
  for (const auto& [bit, root] :
       {std::pair(kCurrentUser, RegistryRoot::kCurrentUser), {kLocalMachine, RegistryRoot::kLocalMachine}}) {
    if ((shell_change & bit) == 0 || WriteEntries(root, entries)) continue;
    LOG(ERROR) << "Could not make it the default mail client in registry " << bit;
    done = false;
  }
  NotifyAssociationsChanged();
  return MakeDesktopDefault() && done;
}

ClientState GetMailClientDefaultState(const std::string& program) {
  if (program.empty()) return kUnknown;
  return IsDesktopDefault(program) ? kDefault : kNotDefault;
}

}  // namespace installer::ShellUtil
