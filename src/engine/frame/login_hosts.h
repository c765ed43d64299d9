#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

// Which hosts may have the login of a mail address, whoever looks for a server: those that the user has typed or that
// stand in the client's table, and below the address's own domain those that have shown before any login that they are
// such a server, as IMAP and WebDAV do. Who only wants a login may be any website, and a host elsewhere anybody's:
// these are named to the user first, whose answers are kept for the whole domain. UI thread.
namespace qx {

std::set<std::string> GetLoginHosts(const std::string& address);  // to which he has agreed
std::optional<bool> FindLoginHostAnswer(const std::string& address, const std::string& host);
void SetLoginHostAnswer(const std::string& address, const std::string& host, bool may_have_login);

enum class LoginPurpose { kMails, kCalendars };  // the second: and contacts

// For work in the background, which goes on without the login unless he has agreed before. He is asked once until the
// next start; when he agrees then, `agreed` of everybody who wanted to know runs.
bool MayLogInAt(const std::string& address, const std::string& host, LoginPurpose purpose,
                std::function<void()> agreed);

// Filled by the windows. `done` comes only with an answer.
inline void (*AskForLoginHost)(const std::string& address, const std::string& host, LoginPurpose purpose,
                               std::function<void(bool may_have_login)> done) = nullptr;

}  // namespace qx
