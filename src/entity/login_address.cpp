/*
 * Finds the addresses that stand for the user of an account: the login where it has a domain, else
 * the account's own.
 */
#include "entity/login_address.h"

#include "shared/address_text.h"

namespace entity {

std::string GetLoginAddress(const AccountConfig& account) {
  std::string user;
  if (account.Type == kWebmail || account.Type == kActiveSync) {
    user = account.GetUserName();
  } else if (account.SMTPServerConfig) {
    user = account.SMTPServerConfig->user;
  }
  return shared::GetMailDomain(user).empty() ? account.Email : user;  // it may be a plain login name
}

std::vector<std::string> GetOwnAddresses(const AccountConfig& account) {
  std::vector<std::string> addresses = {account.Email};
  if (account.WebMailSettings) {
    for (const SenderEntry& alias : account.WebMailSettings->senders) addresses.push_back(alias.address.mail);
  }
  // Often this equals the account's own address, so the list may hold duplicates.
  addresses.push_back(GetLoginAddress(account));
  return addresses;
}

}  // namespace entity
