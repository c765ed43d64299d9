#include "engine/accounts/login_hosts.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "shared/address_text.h"
#include "shared/json.h"

namespace qx {
namespace {

constexpr char kKey[] = "LoginHosts";  // {domain: {host: may have the login}}

shared::Json ReadAnswers() {
  const std::string text = config::GetAppString(kKey);
  return text.empty() ? shared::Json() : shared::JsonRead(text);
}

shared::Json ReadAnswers(const std::string& domain) {
  const shared::Json all = ReadAnswers();
  const shared::Json* const answers = all.Find(domain);
  return answers ? *answers : shared::Json();
}

std::string GetDomain(const std::string& address) {
  return platform::ToLowerAscii(shared::GetMailDomain(address));
}

}  // namespace

std::set<std::string> GetLoginHosts(const std::string& address) {
  std::set<std::string> hosts;
  const shared::Json answers = ReadAnswers(GetDomain(address));
  for (const auto& [host, may_have_login] : answers.members()) {
    if (may_have_login == true) hosts.insert(host);
  }
  return hosts;
}

std::optional<bool> FindLoginHostAnswer(const std::string& address, const std::string& host) {
  bool may_have_login = false;
  if (!ReadAnswers(GetDomain(address)).Get(host, &may_have_login)) return std::nullopt;
  return may_have_login;
}

void SetLoginHostAnswer(const std::string& address, const std::string& host, bool may_have_login) {
  shared::Json all = ReadAnswers(), answers = ReadAnswers(GetDomain(address));
  answers.Set(host, may_have_login);
  all.Set(GetDomain(address), std::move(answers));
  config::StoreAppText(kKey, shared::JsonWrite(all));
}

}  // namespace qx
