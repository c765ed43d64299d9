/*
 * Finds the name under which an account sends, from the webmail sender list or the cloud setting,
 * with the address as the last resort.
 */
#include "model/lookup/account_util.h"

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"

namespace qx {

std::string GetAccountSenderName(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return "";
  const std::string& address = info->meta.email;
  if (!entity::TraitsOf(info->meta.type).keeps_sender_names) {
    if (!info->config.CloudSenderName.empty()) return info->config.CloudSenderName;
  } else if (info->config.WebMailSettings) {
    for (const entity::SenderEntry& sender : info->config.WebMailSettings->senders) {
      // Only the entry of the account's own address counts, and one without a name is passed over.
      if (!sender.address.name.empty() && platform::EqualsIgnoringCase(sender.address.mail, address)) {
        return sender.address.name;
      }
    }
  }
  // Without an @ find returns npos, and substr then gives the whole address.
  return address.substr(0, address.find('@'));
}

std::string GetAccountSignatureId(const entity::AccountInfo& account) {
  return account.config.SignatureInfo;
}

}  // namespace qx
