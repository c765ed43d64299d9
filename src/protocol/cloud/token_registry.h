#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <utility>

#include "platform/base/exit_manager.h"
#include "protocol/cloud/cloud_context.h"

namespace protocol {

// One service of the cloud, with the context in which its commands run.
class CloudCommandService {
 public:
  cloud::CloudContext* GetContext() const { return context_.get(); }  // null before the start-up works
  void SetContext(std::shared_ptr<cloud::CloudContext> context) { context_ = std::move(context); }

 private:
  std::shared_ptr<cloud::CloudContext> context_;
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
  CloudCommandService tavik_, qun_;
  std::array<CloudCommandService, kSlotCount> slots_;
};

}  // namespace protocol
