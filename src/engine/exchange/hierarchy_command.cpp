#include "engine/exchange/hierarchy_command.h"

#include "engine/exchange/exchange_account.h"

namespace qx {

std::string HierarchyCommand::GetKey(int64_t account) {
  const as::ServerPtr server = GetExchangeServer(account);
  return server ? server->sync_key : "";
}

}  // namespace qx
