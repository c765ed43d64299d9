#include "qx/util/account_util.h"

#include "platform/base/ascii.h"
#include "quorvane/cache/accounts.h"

namespace qx {

std::string GetAccountSenderName(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info) return "";
  const std::string& address = info->meta.email;
  constexpr int kWebmail = 1;
  if (info->meta.type != kWebmail) {
    if (!info->config.CloudSenderName.empty()) return info->config.CloudSenderName;
  } else if (info->config.WebMailSettings) {
    for (const entity::SenderEntry& sender : info->config.WebMailSettings->senders) {
      if (!sender.address.name.empty() && platform::EqualsIgnoringCase(sender.address.mail, address)) {
        return sender.address.name;
      }
    }
  }
  return address.substr(0, address.find('@'));
}

std::string GetAccountSignatureId(const entity::AccountInfo& account) {
  return account.config.SignatureInfo;
}

}  // namespace qx
