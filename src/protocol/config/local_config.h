#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "entity/published_server_config.h"
#include "platform/base/exit_manager.h"

// The servers of large mail services, from the table "data/server.cfg" beside the library. UI thread.
class LocalConfig {
 public:
  using Table = std::map<std::string, ServerConfig, std::less<>>;  // by mail domain, in lower case
  using Callback = std::function<void(const ServerConfig* config)>;

  static LocalConfig* GetInstance() { return platform::Lazy<LocalConfig>::Get(); }

  // The first of these domains that the table knows; null: none. The answer comes in a task, and the record lives as
  // long as the callback runs.
  void GetConfig(std::vector<std::string> domains, Callback callback);

  static Table LoadAll();  // reads the file. Any thread that may wait for the disk
  void SetTableForTests(Table table) { table_ = std::move(table); }

 private:
  const ServerConfig* Find(const std::vector<std::string>& domains) const;

  Table table_;  // empty: not read yet
};
