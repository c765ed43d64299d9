#include "install/registry_key_backup.h"

#include "platform/base/log.h"

namespace installer {

using platform::Registry;
using platform::RegistryRoot;

void RegistryKeyBackup::Initialize(RegistryRoot root, const std::string& key) {
  const bool exists = Registry::GetInstance()->KeyExists(root, key);
  record_ = exists ? std::make_unique<const Record>(Read(root, key)) : nullptr;
}

bool RegistryKeyBackup::WriteTo(RegistryRoot root, const std::string& key) const {
  return !record_ || Write(*record_, root, key);
}

RegistryKeyBackup::Record RegistryKeyBackup::Read(RegistryRoot root, const std::string& key) {
  Record record{.values = Registry::GetInstance()->GetValues(root, key)};
  for (const std::string& name : Registry::GetInstance()->GetSubkeys(root, key)) {
    record.subkeys[name] = Read(root, key + "\\" + name);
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
