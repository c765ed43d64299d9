/*
 * Decides whether files are too large to send and words the question about it. A limit in the
 * account's settings comes first; without one, the account's kind or its mail domain gives the
 * number. Sizes are compared as they will be after Base64.
 */
#include "ui/mail_write_window/mail_size_limit.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

std::string GetDomain(const entity::AccountMeta& account) {
  return platform::ToLowerAscii(shared::GetMailDomain(account.email));
}

int GetNamedLimitInKilobytes(int64_t account) {
  const config::ConfigService* const settings = config::GetAccountConfigService(account);
  return settings ? settings->GetInt("LargestMailKB") : 0;
}

int GetLimitInMegabytes(int64_t account) {
  constexpr int kSmall = 20;
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  const int usual = entity::TraitsOf(meta ? meta->type : entity::kNoAccountKind).largest_mail;
  const std::string domain = meta ? GetDomain(*meta) : "";
  // The domain outranks the account's kind here, and an account without cached data gets the limit
  // of kNoAccountKind.
  return domain == "icloud.com" || domain == "me.com" ? kSmall : usual;
}

}  // namespace

bool NamesSizeLimit(int64_t account) {
  return GetNamedLimitInKilobytes(account) > 0;
}

bool IsOverSizeLimit(int64_t account, int64_t bytes) {
  // 57 bytes become 76 characters and a line break of 2. So 1,000,000 bytes are 17,543 full lines,
  // or 1,368,354 bytes; the rest of a line is dropped.
  const int64_t encoded = bytes / 57 * 78;  // lines of Base64
  if (const int64_t named = GetNamedLimitInKilobytes(account)) return encoded > named * 1024;
  // Reaching this limit is already too much: with 20, exactly 20 MB encoded is over, whereas a
  // named limit may be filled to the last byte.
  return (encoded >> 20) >= GetLimitInMegabytes(account);
}

int GetSizeLimitInMegabytes(int64_t account) {
  const int named = GetNamedLimitInKilobytes(account);
  // Rounded down, but never to 0: 35,840 KB gives 35, and 512 KB gives 1.
  return named > 0 ? std::max(named / 1024, 1) : GetLimitInMegabytes(account);
}

std::string DescribeSizeLimit(int64_t account) {
  if (NamesSizeLimit(account)) {
    return FormatString(GetStringById("STRID_MAIL_WRITE_LARGER_THAN_SERVER_TAKES"), GetSizeLimitInMegabytes(account));
  }
  constexpr std::pair<const char*, const char*> kTexts[] = {
      {"gmail.com", "STRID_MAIL_WRITE_ATTACH_SIZE_LARGE_GMAIL"},
      {"yahoo.com", "STRID_MAIL_WRITE_ATTACH_SIZE_LARGE_YAHOO"},
      {"hotmail.com", "STRID_MAIL_WRITE_ATTACH_SIZE_LARGE_HOTMAIL"}};
  if (const cache::AccountMetaPtr meta = cache::GetAccountMeta(account)) {
    const std::string domain = GetDomain(*meta);
    for (const auto& [name, text] : kTexts) {
      if (domain == name) return GetStringById(text);
    }
  }
  return FormatString(GetStringById("STRID_MAIL_WRITE_ATTACH_SIZE_LARGE"), GetLimitInMegabytes(account));
}

}  // namespace ui
