#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "engine/calendar/caldav_discovery.h"
#include "engine/contacts/address_book_locator.h"
#include "engine/contacts/refused_login.h"
#include "entity/account.h"
#include "protocol/dav/server_search.h"

namespace qx {

std::string GetServerToShow(const entity::AccountConfig& config, DavService service);  // "": none is known

// The servers that the user types for the calendars and contacts of an account, which the search by its address does
// not find. They are tried with the account's login, and stored only when both have opened. UI thread; who drops it
// hears nothing more.
class TypedServers {
 public:
  // Nothing: it stays as it is. "": the client looks for it again.
  std::optional<std::string> calendars, contacts;
  std::set<std::string> hosts;  // to which the user has agreed besides those that he types

  enum Fault { kNone, kAddress, kNoAnswer, kCertificate, kLogin, kNothingThere, kOtherHost };
  struct Result {
    Fault fault = kNone;
    DavService service = DavService::kCalendars;  // of the server that failed
    std::string host;                             // kOtherHost: to which it leads on, and which may be any website
  };
  using Callback = std::function<void(const Result& result)>;
  void Try(const std::string& user, const std::string& password, Callback callback);  // once
  void Store(int64_t account, std::function<void(bool stored)> done) const;           // after kNone

 private:
  // The steps, in the order in which they run.
  void DoTryCalendars();
  void DoTryContacts();
  void FindPlace(DavService service, const std::string& typed, std::function<void(const webdav::ServerPlace&)> then);
  void Answer(Fault fault, DavService service, const std::string& host = "");

  std::string user_, password_;
  Callback callback_;
  std::unique_ptr<webdav::ServerSearch> search_;
  std::unique_ptr<CalDavDiscovery> discovery_;
  std::unique_ptr<AddressBookLocator> locator_;
  entity::CalendarConfig calendar_server_;
  CalDavServer found_calendars_;
  entity::ContactConfig contact_server_;
};

}  // namespace qx
