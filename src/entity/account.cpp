/*
 * Answers questions about an account from the server record that receives its mail, and picks a
 * free data folder path. Type decides which record is read, so a record of another kind has no
 * effect. Where the record is missing, the user name, password and host come out empty, and
 * HasCredentials is false.
 */
#include "entity/account.h"

#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/sockets/dns.h"
#include "shared/service_settings.h"

namespace entity {
namespace {

// Calls `read` with the server configuration that receives the account's mail, if it is there.
template <class Read>
auto ReadIncoming(const AccountConfig& account, Read read) -> decltype(read(*account.RoravServerConfig)) {
  if (account.Type == kWebmail && account.RoravServerConfig) return read(*account.RoravServerConfig);
  if (account.Type == kImap && account.IMAPServerConfig) return read(*account.IMAPServerConfig);
  if (account.Type == kPop && account.POPServerConfig) return read(*account.POPServerConfig);
  if (account.Type == kActiveSync && account.ActiveSyncServerConfig) return read(*account.ActiveSyncServerConfig);
  return {};
}

std::string GetHost(const AccountConfig& account) {
  if (account.Type == kImap && account.IMAPServerConfig) return account.IMAPServerConfig->host;
  if (account.Type == kPop && account.POPServerConfig) return account.POPServerConfig->host;
  return {};
}

}  // namespace

bool AccountMeta::SetDataPathUnder(const std::string& root) {
  std::string name = email;
  for (char& c : name) {
    // The cast keeps the bytes of UTF-8 letters: as plain char they may be negative and would pass
    // for control characters.
    if (static_cast<unsigned char>(c) < ' ' || std::string_view("/\\<>:\"|?*\x7F").contains(c)) c = '_';
  }
  for (int number = 0; number < 10000; ++number) {
    const std::string path = platform::JoinPath(root, name + "_" + std::to_string(number));
    // With a folder ending in _0 there, the next choice ends in _1. Nothing is created here, so a
    // second call before the folder exists chooses the same path.
    if (platform::PathExists(path)) continue;
    data_path = path;
    return true;
  }
  return false;
}

std::string AccountConfig::GetUserName() const {
  return ReadIncoming(*this, [](const auto& server) { return server.user; });
}

std::string AccountConfig::GetPassword() const {
  return ReadIncoming(*this, [](const auto& server) { return server.pass; });
}

std::string AccountConfig::GetSenderAddress() const {
  return Email;
}

bool AccountConfig::HasCredentials() const {
  return !GetUserName().empty();
}

std::string AccountConfig::GetServerDomain() const {
  std::string host = GetHost(*this);
  if (Type == kActiveSync && ActiveSyncServerConfig) host = ActiveSyncServerConfig->server_domain;
  // imap.example.com has two dots and becomes example.com; example.com has one and stays, or only
  // com would be left.
  if (std::ranges::count(host, '.') < 2 || platform::IsIpAddress(host)) return host;
  return host.substr(host.find('.') + 1);
}

bool AccountConfig::IsCorporateServer() const {
  const std::string host = GetHost(*this);
  // An empty host, as webmail has here, must not match a setting that is empty, too.
  return !host.empty() && (platform::EqualsIgnoringCase(host, shared::GetServiceText("corporate_mail.host")) ||
                           platform::EqualsIgnoringCase(host, shared::GetServiceText("corporate_mail.message_host")));
}

}  // namespace entity
