#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "entity/published_server_config.h"

namespace oauth {

// As the relay for tokens counts them.
enum ProviderKind { kGoogle = 0, kMicrosoft = 1 };

// A mail service that is signed in to on its own page, and takes tokens in place of passwords: a row of
// "oauth_providers" in the settings of the services.
struct Provider {
  int kind = kGoogle;
  std::string name;    // for the user
  std::string page;    // where it asks for the permission
  std::string client;  // how it knows this program
  ServerConfig servers;
};

std::string GetClientId(int kind);  // "" for none
// Null: this installation lacks what the login needs, and the service wants a password made for the program.
std::optional<Provider> GetProvider(int kind);
std::optional<int> FindProviderOfDomain(std::string_view domain);  // of addresses; offered or not
std::optional<int> FindProviderOfServer(std::string_view host);    // of its mail servers

}  // namespace oauth
