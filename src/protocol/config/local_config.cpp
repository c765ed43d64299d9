#include "protocol/config/local_config.h"

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "protocol/config/server_config_reader.h"
#include "shared/thread_manager.h"

LocalConfig::Table LocalConfig::LoadAll() {
  constexpr int64_t kLimit = 4 << 20;
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
  const std::optional<std::string> text = platform::ReadFile(platform::JoinPath(folder, "data/server.cfg"), kLimit);
  if (!text) LOG(ERROR) << "The table of mail servers cannot be read";
  Table table;
  const shared::Json root = text ? shared::JsonRead(*text) : shared::Json();
  for (const auto& [domain, servers] : root.members()) {
    ServerConfig config;
    if (ParseServerConfig(ServerConfigFormat::kLocalFile, servers, &config)) {
      table.insert_or_assign(platform::ToLowerAscii(domain), std::move(config));
    }
  }
  return table;
}

void LocalConfig::GetConfig(std::vector<std::string> domains, Callback callback) {
  const auto answer = [this, domains = std::move(domains), callback = std::move(callback)](Table read) {
    if (table_.empty()) table_ = std::move(read);
    callback(Find(domains));
  };
  shared::PostTaskForResult(
      shared::QX_FILE, [known = !table_.empty()] { return known ? Table() : LoadAll(); }, answer);
}

const ServerConfig* LocalConfig::Find(const std::vector<std::string>& domains) const {
  for (const std::string& domain : domains) {
    if (const auto found = table_.find(platform::ToLowerAscii(domain)); found != table_.end()) return &found->second;
  }
  return nullptr;
}
