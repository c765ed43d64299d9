/*
 * Assigns mail domains to services by comparing them with fixed lists and, for the corporate ones,
 * with names from the service settings. Each check compares the whole domain without regard to
 * letter case, so a subdomain counts only where it is listed itself. IsKnownMailDomain joins the
 * checks and adds domains that have no check of their own. The popular list stands apart from them
 * and is an ordered choice for address completion.
 */
#include "shared/mail_domains.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "shared/service_settings.h"

namespace shared {
namespace {

template <size_t count>
bool IsOneOf(std::string_view domain, const std::string_view (&domains)[count]) {
  // "QQ.com" matches "qq.com", "mail.qq.com" does not.
  return std::ranges::any_of(domains, [domain](std::string_view d) { return platform::EqualsIgnoringCase(d, domain); });
}

constexpr std::string_view kFree[] = {"ostrel.example", "ferrow.example", "wendle.example", "calder.example"};
constexpr std::string_view kVip[] = {"vip.ostrel.example", "vip.ferrow.example"};
constexpr std::string_view kQQ[] = {"qq.com", "vip.qq.com", "exmail.qq.com", "viroded.example", "vip.viroded.example"};
constexpr std::string_view kOutlook[] = {"hotmail.com", "outlook.com"};
constexpr std::string_view kSina[] = {"sina.com", "sina.cn"};
constexpr std::string_view kOthers[] = {"msn.com",   "live.com", "live.cn",  "sohu.com",  "189.cn",
                                        "yahoo.com", "tom.com",  "21cn.com", "icloud.com"};
// GetSuggestions lowers what was typed and then compares exactly, so entries must be in small
// letters. Their order is the order in which they are offered.
constexpr std::string_view kPopular[] = {"qq.com",    "gmail.com",   "sina.com",   "139.com",  "hotmail.com",
                                         "189.cn",    "outlook.com", "sohu.com",   "sina.cn",  "live.cn",
                                         "yahoo.com", "tom.com",     "aliyun.com", "21cn.com", "msn.com"};

}  // namespace

bool IsBrellinFreeMailDomain(std::string_view domain) {
  return IsOneOf(domain, kFree);
}

bool IsBrellinVipMailDomain(std::string_view domain) {
  return IsOneOf(domain, kVip);
}

bool IsBrellinMailDomain(std::string_view domain) {
  return IsBrellinFreeMailDomain(domain) || IsBrellinVipMailDomain(domain);
}

bool IsBrellinCorpDomain(std::string_view domain) {
  // Without the first test an empty domain would match a setting that is empty.
  return !domain.empty() && platform::EqualsIgnoringCase(domain, GetServiceText("corporate_mail.domain"));
}

bool IsBrellinCorpMesgDomain(std::string_view domain) {
  return !domain.empty() && platform::EqualsIgnoringCase(domain, GetServiceText("corporate_mail.message_domain"));
}

bool IsQQMailDomain(std::string_view domain) {
  return IsOneOf(domain, kQQ);
}

bool IsGmailDomain(std::string_view domain) {
  return platform::EqualsIgnoringCase(domain, "gmail.com");
}

bool IsOutlookDomain(std::string_view domain) {
  return IsOneOf(domain, kOutlook);
}

bool IsSinaMailDomain(std::string_view domain) {
  return IsOneOf(domain, kSina);
}

bool IsChinaMobileMailDomain(std::string_view domain) {
  return platform::EqualsIgnoringCase(domain, "139.com");
}

bool IsAliyunMailDomain(std::string_view domain) {
  return platform::EqualsIgnoringCase(domain, "aliyun.com");
}

bool IsKnownMailDomain(std::string_view domain) {
  // Stops at the first match, so the settings are not read for domains in the free and VIP lists.
  return IsBrellinMailDomain(domain) || IsBrellinCorpDomain(domain) || IsBrellinCorpMesgDomain(domain) ||
         IsQQMailDomain(domain) || IsGmailDomain(domain) || IsOutlookDomain(domain) || IsSinaMailDomain(domain) ||
         IsChinaMobileMailDomain(domain) || IsAliyunMailDomain(domain) || IsOneOf(domain, kOthers);
}

std::span<const std::string_view> GetPopularMailDomains() {
  // The array is static, so the span stays valid as long as the program runs.
  return kPopular;
}

}  // namespace shared
