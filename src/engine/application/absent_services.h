#pragma once

#include <memory>

#include "entity/account.h"
#include "model/settings/services.h"

// The services that this client does not have yet: nobody is logged in to them, and nothing is asked of them. Each goes
// when the real one comes; library/services.cpp names those that are left.
namespace qx {

struct AbsentCloudAccount : CloudAccount {
  void SetPushHandlers(CloudPushHandlers) override {}
  void AfterLogin() override {}
  void SyncSettings() override {}
  void AfterAddAccount(const entity::AccountMeta&) override {}
  void HandleRelateEmails(const std::vector<std::string>&, const std::vector<std::string>&,
                          std::function<void(const shared::ErrorPtr& error)> done) override {
    done(shared::MakeNetError(0, "Cloud Error Domain", "There is no cloud account"));
  }
};

}  // namespace qx
