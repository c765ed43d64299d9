#pragma once

#include <memory>
#include <string>

#include "entity/account.h"

namespace test {

// An account of the maker's own mail, to be added to a client.
inline entity::AccountInfo MakeWebmailAccount(const std::string& address, const std::string& password) {
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kWebmail;
  account.meta.email = account.meta.name = account.config.Email = address;
  const auto server = std::make_shared<entity::RoravServerConfig>();
  server->user = address;
  server->pass = password;
  account.config.RoravServerConfig = server;
  return account;
}

}  // namespace test
