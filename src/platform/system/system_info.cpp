#include "platform/system/system_info.h"

#include <malloc.h>
#include <pwd.h>
#include <unistd.h>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"

namespace platform {
namespace {

// A value of /etc/os-release: NAME=value or NAME="value with \" and \$".
std::string GetOsField(std::string_view name) {
  std::optional<std::string> text = ReadFile("/etc/os-release", 65536);
  if (!text) text = ReadFile("/usr/lib/os-release", 65536);
  const std::string key = "\n" + std::string(name) + "=";
  const std::string lines = "\n" + text.value_or("");
  const size_t found = lines.find(key);
  if (found == std::string::npos) return {};
  const size_t begin = found + key.size();
  std::string_view raw = std::string_view(lines).substr(begin, lines.find('\n', begin) - begin);
  if (raw.size() >= 2 && (raw[0] == '"' || raw[0] == '\'') && raw.back() == raw[0]) {
    raw = raw.substr(1, raw.size() - 2);
  }
  std::string value;
  for (size_t i = 0; i < raw.size(); ++i) {
    if (raw[i] == '\\' && i + 1 < raw.size()) ++i;
    value += raw[i];
  }
  return value;
}

// The machine's id itself must not leave it, and other programs' digests of it must not equal ours.
std::string NameUser(const std::string& prefix) {
  std::string machine = ReadFile("/etc/machine-id", 4096).value_or("");
  while (!machine.empty() && isspace(static_cast<unsigned char>(machine.back()))) machine.pop_back();
  if (machine.empty() || machine == "uninitialized") {
    LOG(WARNING) << "The machine has no id.";
    return {};
  }
  const std::string digest = crypto::HashHex(crypto::HashKind::kSha256, prefix + machine).substr(0, 32);
  return "S-1-5-" + digest + "-" + std::to_string(geteuid());
}

}  // namespace

OsVersion GetOsVersion() {
  OsVersion version;
  sscanf(GetOsField("VERSION_ID").c_str(), "%9d.%9d.%9d", &version.major, &version.minor, &version.build);
  return version;
}

std::string GetOsName() {
  const std::string name = GetOsField("PRETTY_NAME");
  return name.empty() ? "Linux" : name;
}

std::string GetHostName() {
  char name[256] = {};
  return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

std::string GetUserName() {
  char buffer[4096];
  passwd entry, *found = nullptr;
  getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_name : std::to_string(geteuid());
}

std::string GetUserIdentity() {
  return NameUser("Brellin.Quorvane:");
}

std::string GetUserMark() {
  return NameUser("Brellin.Quorvane.Mark:");
}

int64_t GetPhysicalMemory() {
  return int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
}

void TrimMemory() {
  malloc_trim(0);
}

}  // namespace platform
