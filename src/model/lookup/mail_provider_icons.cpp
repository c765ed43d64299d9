/*
 * Turns a mail domain into the path of an SVG icon: the table is asked first, then the shared
 * domain tests, and what fits nowhere gets "other", so there is a path for every input, even an
 * empty one.
 */
#include "model/lookup/mail_provider_icons.h"

#include "platform/base/ascii.h"
#include "shared/mail_domains.h"

namespace qx {
namespace {

std::string_view FindIcon(std::string_view domain) {
  static constexpr std::pair<std::string_view, std::string_view> kIcons[] = {
      {"ostrel.example", "Ostrel"},
      {"ferrow.example", "Ferrow"},
      {"calder.example", "Calder"},
      {"wendle.example", "Wendle"},
      {"vip.calder.example", "vip"},
      {"vip.wendle.example", "vip"},
      {"21cn.com", "21cn"},
      {"139.com", "139"},
      {"189.cn", "189"},
      {"gmail.com", "gmail"},
      {"hotmail.com", "hotmail"},
      {"qq.com", "qq"},
      {"sohu.com", "souhu"},
      {"tom.com", "tom"},
      {"yahoo.com", "yahoo"},
      {"sina.com", "weibo"},
      {"sina.cn", "weibo"},
      {"vip.sina.com", "weibo"},
      {"exchange", "exchange"},
  };
  // Whole domains are compared, in any letter case: "GMAIL.com" gives "../public/email/gmail.svg",
  // but a subdomain needs a row of its own, as vip.sina.com has.
  for (const auto& [known, icon] : kIcons) {
    if (platform::EqualsIgnoringCase(known, domain)) return icon;
  }
  if (shared::IsBrellinVipMailDomain(domain)) return "vip";
  return shared::IsBrellinCorpDomain(domain) || shared::IsBrellinCorpMesgDomain(domain) ? "corp" : "other";
}

}  // namespace

std::string GetMailProviderIcon(std::string_view domain) {
  return "../public/email/" + std::string(FindIcon(domain)) + ".svg";
}

}  // namespace qx
