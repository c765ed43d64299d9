#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

// Which hosts may have the login of a mail address. Those of its own domain may: their certificate says that they are.
// Any other is named to the user first, whose answers are kept for the whole domain. UI thread.
namespace qx {

std::set<std::string> GetLoginHosts(const std::string& address);  // to which he has agreed
std::optional<bool> FindLoginHostAnswer(const std::string& address, const std::string& host);
void SetLoginHostAnswer(const std::string& address, const std::string& host, bool may_have_login);

// Filled by the windows. For work in the background, which does not wait: `done` comes only with an answer.
inline void (*AskForLoginHost)(const std::string& address, const std::string& host,
                               std::function<void(bool may_have_login)> done) = nullptr;

}  // namespace qx
