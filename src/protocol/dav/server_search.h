#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/account.h"
#include "platform/base/weak.h"
#include "protocol/dav/seed_token_request.h"
#include "protocol/dav/webdav_request.h"

namespace webdav {

// Where calendars or contacts are kept: always over TLS, since the login goes there.
struct ServerPlace {
  std::string host;               // "name" or "name:port"
  std::string path;               // "": it was only the name of a host
  bool may_be_a_website = false;  // it wants a login, and says nothing else: the user decides whether it gets his
};
ServerPlace ParseServerPlace(const std::string& server);  // a host, or the address of a page
// What a user has typed. None: it is no address, or one that is not encrypted.
std::optional<ServerPlace> ReadTypedPlace(std::string_view text);

// Finds the calendars or contacts of an account, for whose login they are. The client's table and the maker know those
// of large services. Else hosts of the address's own domain are asked, and the one that has the mails; never the domain
// above, which may belong to anybody. They are asked without a login. What says then that it speaks WebDAV is such a
// server; what wants a login may be any website, and is told of only where its name or the way to it is one for
// calendars or contacts. A permission for the mails alone opens nothing there. UI thread; answers once, and who drops
// it hears nothing more.
class ServerSearch {
 public:
  using Callback = std::function<void(const std::optional<ServerPlace>& place)>;
  ServerSearch(std::string service, const entity::AccountConfig& account);  // "caldav" or "carddav"
  ServerSearch(std::string service, const ServerPlace& typed);              // only whither its host leads
  bool HasDomain() const { return !domains_.empty(); }
  void Start(Callback callback);

 private:
  struct Host {
    std::string name;
    bool is_for_service = false;  // its name says so
  };
  struct Probe {
    int code = 0;
    std::string url;  // to which it has led
    bool speaks_dav = false;
  };
  struct ProbeReader;

  // The steps, in the order in which they run; the last three for each host.
  void AskTable();
  void AskMaker();
  void TryHost();
  void DidTryHost(const Probe& probe);
  void CheckWebsite(const std::string& url);

  void Ask(const std::string& path, std::function<void(const Probe& probe)> callback);
  void Answer(const std::string& server, bool may_be_a_website = false);  // "": there is none

  const std::string service_;
  std::vector<std::string> domains_;  // that somebody may know
  SeedTokenRequest settings_;
  std::deque<Host> hosts_;
  Host host_;
  std::string named_server_;  // that only its name speaks for
  Callback callback_;
  std::unique_ptr<WebDavRequest> request_;
  platform::WeakBinder weak_;
};

}  // namespace webdav
