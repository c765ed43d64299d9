#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "protocol/dav/seed_token_request.h"
#include "protocol/dav/webdav_request.h"

namespace webdav {

// Where calendars or contacts are kept: always over TLS, since the login goes there.
struct ServerPlace {
  std::string host;  // "name" or "name:port"
  std::string path;  // "": it was only the name of a host
};
ServerPlace ParseServerPlace(const std::string& server);  // a host, or the address of a page

// Finds the calendars or contacts of a mail domain. Where the maker does not know them, its hosts are asked one after
// the other, and without a login: that goes only to whom the user's own domain has named. Answers once; who drops it
// hears nothing more.
class ServerSearch {
 public:
  using Callback = std::function<void(const std::optional<ServerPlace>& place)>;
  // service: "caldav" or "carddav". servers: the domain of the account's mail servers.
  ServerSearch(std::string service, const std::string& domain, const std::string& servers);
  bool HasHosts() const { return !hosts_.empty(); }
  void Start(Callback callback);

 private:
  void TryHost();

  const std::string service_, servers_;
  SeedTokenRequest settings_;
  std::deque<std::string> hosts_;
  Callback callback_;
  std::unique_ptr<WebDavRequest> request_;
};

}  // namespace webdav
