#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/frame/detach_flow.h"
#include "entity/server_config.h"
#include "protocol/config/app_track_config_query.h"

namespace qx {

// Moves accounts of the maker's corporate mail to the IMAP server that the maker has published for them, at most once
// for each version of the program. An account that is encrypted never moves to a server that is not.
class ForceChangeServerConfigFlow final : public DetachFlow {
 public:
  using IMAPConfigPtr = std::shared_ptr<const entity::IMAPServerConfig>;
  using Callback = std::function<void(bool changed, const IMAPConfigPtr& imap_config)>;  // the one that holds now

  static bool IsCorporate(const IMAPConfigPtr& imap_config);

  // One of the two, once.
  void Run();  // for all such accounts of the client
  // For an account that is being set up. 0: it is not stored yet, and the caller stores what he is answered and then,
  // if that has changed, calls WriteForceChangedCorpConfigVersion.
  void CheckForAccount(int64_t account, IMAPConfigPtr imap_config, Callback callback);

 private:
  // The steps, in the order in which they run.
  void Start();
  void DidGetChangedConfigs(const ServerConfigs& configs);
  void DidReadVersion(const std::vector<uint32_t>& applied_by);
  void UpdateCorpConfig();
  void DidUpdateCorpConfig(const std::vector<int64_t>& changed);
  void Finish(bool changed);

  bool running_ = false, adding_account_ = false;
  std::vector<int64_t> accounts_;  // that are stored
  IMAPConfigPtr imap_config_;      // of the one that is set up
  std::shared_ptr<const ServerConfig> server_config_;
  Callback callback_;
};

std::vector<uint32_t> ReadForceChangedCorpConfigVersion();  // QX_DB. Empty: no override was applied
void WriteForceChangedCorpConfigVersion();                  // QX_DB. This version of the program has applied one

}  // namespace qx
