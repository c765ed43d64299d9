#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "platform/base/exit_manager.h"
#include "protocol/cloud/cloud_command.h"

namespace protocol {

// One service of the cloud, with the context in which its commands run.
class CloudCommandService {
 public:
  explicit CloudCommandService(const cloud::CloudCore& core) : executor_(core, this) {}
  CloudCommandService(const CloudCommandService&) = delete;

  cloud::CloudCommand CreateCommand(int32_t kind) { return {kind, &executor_}; }  // a cloud::CommandKind
  void CancelCommands() { executor_.Cancel(); }

  cloud::CloudContext* GetContext() const { return context_.get(); }  // null before the start-up works
  void SetContext(std::shared_ptr<cloud::CloudContext> context) { context_ = std::move(context); }
  cloud::CloudResultStorage* GetResultStorage() const { return storage_.get(); }
  void SetResultStorage(std::shared_ptr<cloud::CloudResultStorage> storage) { storage_ = std::move(storage); }

 private:
  std::shared_ptr<cloud::CloudContext> context_;
  std::shared_ptr<cloud::CloudResultStorage> storage_;
  cloud::CloudCommandExecutor executor_;
};

// Owns the services of the cloud. UI thread.
class TokenRegistry {
 public:
  enum Slot : int32_t {
    kOwnData,     // signatures and templates of the user, with his token
    kCommonData,  // what everybody gets, with the common token
    kSlotCount
  };
  static TokenRegistry* GetInstance() { return platform::Lazy<TokenRegistry>::Get(); }

  CloudCommandService* GetTavikService() { return &tavik_; }  // the cloud account
  CloudCommandService* GetQunService() { return &qun_; }      // mail groups
  CloudCommandService* GetProvider(int32_t slot) { return slot >= 0 && slot < kSlotCount ? &slots_[slot] : nullptr; }

 private:
  CloudCommandService tavik_{cloud::kTavikCore}, qun_{cloud::kQunCore};
  CloudCommandService slots_[kSlotCount] = {CloudCommandService(cloud::kCloudDataCore),
                                            CloudCommandService(cloud::kCloudDataCore)};
};

}  // namespace protocol
