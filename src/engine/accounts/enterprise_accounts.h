#pragma once

#include <cstdint>
#include <vector>

#include "engine/contacts/refused_login.h"
#include "engine/frame/detach_flow.h"
#include "entity/account.h"
#include "entity/published_server_config.h"
#include "protocol/dav/seed_token_request.h"

namespace qx {

// What a mail domain offers besides its mails: contacts, calendars and, when it belongs to the enterprise mail, those
// of the company and the settings. What the account has stays.
void TakePublishedServices(const ServerConfig& servers, entity::AccountConfig* config);
// Whether the user may say where an account has its calendars or contacts: else only its provider knows.
bool MayTypeServer(const entity::AccountConfig& config, DavService service);

// The accounts that were added when nobody could tell yet that they belong to the enterprise mail. Asks the maker once
// for each account, one after the other. UI thread.
class FindEnterpriseAccountsFlow final : public DetachFlow {
 public:
  void Run();

 private:
  // The steps, in the order in which they run.
  void DoNext();
  void DoAskMaker(const std::string& domain);
  void DidAskMaker(const ServerConfig* servers);

  std::vector<int64_t> accounts_;  // the last is next
  webdav::SeedTokenRequest request_;
};

}  // namespace qx
