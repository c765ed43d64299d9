/*
 * Keeps the user's answers on which hosts may have a login, as one JSON text in the app settings,
 * by lower-case mail domain and then by host. MayLogInAt looks there first and otherwise asks
 * through AskForLoginHost, while callers with the same domain and host wait in one list in memory.
 * The answer is stored before they run, so that they find it when they try again.
 */
#include "engine/frame/login_hosts.h"

#include <map>
#include <utility>
#include <vector>

#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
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

// Since the start, by domain and host, with those who wait for the answer.
struct Questions {
  std::map<std::pair<std::string, std::string>, std::vector<std::function<void()>>> waiting;
};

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
  // No value means that there is no answer yet, which MayLogInAt must tell from a stored false.
  if (!ReadAnswers(GetDomain(address)).Get(host, &may_have_login)) return std::nullopt;
  return may_have_login;
}

void SetLoginHostAnswer(const std::string& address, const std::string& host, bool may_have_login) {
  // The whole text is written anew, so both levels are read first to keep the rest. If domain d
  // holds {h1: true}, setting h2 to false stores {h1: true, h2: false} for d, beside the other
  // domains.
  shared::Json all = ReadAnswers(), answers = ReadAnswers(GetDomain(address));
  answers.Set(host, may_have_login);
  all.Set(GetDomain(address), std::move(answers));
  config::StoreAppText(kKey, shared::JsonWrite(all));
}

bool MayLogInAt(const std::string& address, const std::string& host, LoginPurpose purpose,
                std::function<void()> agreed) {
  if (const std::optional<bool> answer = FindLoginHostAnswer(address, host)) return *answer;
  if (!AskForLoginHost) return false;
  const std::pair key(GetDomain(address), host);
  auto& questions = platform::Lazy<Questions>::Get()->waiting;
  // Looked up before the next line creates the entry. The entry stays when its list is emptied
  // later, which keeps the question from being put twice.
  const bool was_asked = questions.contains(key);
  questions[key].push_back(std::move(agreed));
  if (was_asked) return false;
  AskForLoginHost(address, host, purpose, [address, host, key](bool may_have_login) {
    SetLoginHostAnswer(address, host, may_have_login);
    // Taken out of the map first, so a callback that comes back to MayLogInAt can't disturb the
    // loop. After a refusal the list is dropped and nobody in it is called.
    const auto waiting = std::exchange(platform::Lazy<Questions>::Get()->waiting[key], {});
    if (!may_have_login) return;
    for (const auto& each : waiting) each();
  });
  return false;
}

}  // namespace qx
