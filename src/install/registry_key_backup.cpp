#include "install/registry_key_backup.h"

#include "platform/base/log.h"

namespace installer {

using platform::Registry;
using platform::RegistryRoot;

bool RegistryKeyBackup::Initialize(RegistryRoot root, const std::string& key) {
  std::optional<Record> record = Read(root, key);
  if (!record) {
    LOG(ERROR) << "Failed to backup key at " << key;
    return false;
  }
  record_.reset();
  if (Registry::GetInstance()->KeyExists(root, key)) record_ = std::move(record);
  return true;
}

bool RegistryKeyBackup::WriteTo(RegistryRoot root, const std::string& key) const {
  return !record_ || Write(*record_, root, key);
}

std::optional<RegistryKeyBackup::Record> RegistryKeyBackup::Read(RegistryRoot root, const std::string& key) {
  auto values = Registry::GetInstance()->GetValues(root, key);
  const auto names = Registry::GetInstance()->GetSubkeys(root, key);
  if (!values || !names) return {};
  Record record{.values = std::move(*values)};
  for (const std::string& name : *names) {
    std::optional<Record> subkey = Read(root, key + "\\" + name);
    if (!subkey) return {};
    record.subkeys[name] = std::move(*subkey);
  }
  return record;
}

bool RegistryKeyBackup::Write(const Record& record, RegistryRoot root, const std::string& key) {
  if (Registry::GetInstance()->CreateKey(root, key) == Registry::kFailed) {
    LOG(ERROR) << "Failed to create destination key at " << key << " to write backup";
    return false;
  }
  for (const platform::RegistryValue& value : record.values) {
    if (!Registry::GetInstance()->SetValue(root, key, value)) {
      LOG(ERROR) << "Failed writing value \"" << value.name << "\" of " << key;
      return false;
    }
  }
  for (const auto& [name, subkey] : record.subkeys) {
    if (!Write(subkey, root, key + "\\" + name)) return false;
  }
  return true;
}

}  // namespace installer
