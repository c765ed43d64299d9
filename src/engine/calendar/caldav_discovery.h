#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "engine/calendar/caldav_server.h"
#include "entity/account.h"
#include "platform/base/weak.h"
#include "protocol/dav/server_search.h"

namespace qx {

// Finds the calendars of an account: their server by the address alone, and on it the user's own. What it finds is
// stored, so later runs begin there. UI thread; who drops it hears nothing more.
class CalDavDiscovery {
 public:
  // Neither a server nor an error: the account's provider has no calendars.
  using Callback = std::function<void(const CalDavServer* server, const shared::ErrorPtr& error)>;

  CalDavDiscovery(int64_t account, Callback callback);
  // anew: the stored place of the calendars is not right any more.
  void Start(bool anew);
  // Instead of it, for a server that the user has typed: whether it opens to this login. Nothing is stored.
  void Try(const webdav::ServerPlace& place, const std::string& user, const std::string& password);

 private:
  // The steps, in the order in which they run.
  void DoFindServer(const entity::AccountConfig& account);
  void DoStoreServer(const entity::CalendarConfig& config);
  void DoGetToken();
  void DidGetToken();
  void DoGetPrincipal(const std::string& path);
  void DidFailPrincipal(const std::string& path, const shared::ErrorPtr& error);
  void DoGetHomeSet();
  void DoGetOptions();
  void DoStoreHomeSet();
  bool MayLogIn(const webdav::ServerPlace& place) const;
  bool MayBeSwitchedOn(const shared::ErrorPtr& error) const;
  void Finish(const shared::ErrorPtr& error) { Answer(nullptr, error); }
  void Answer(const CalDavServer* server, const shared::ErrorPtr& error);

  const int64_t account_;
  const Callback callback_;
  bool anew_ = false, found_by_address_ = false, only_tries_ = false;
  std::unique_ptr<webdav::ServerSearch> search_;
  std::string configured_path_;
  CalDavServer server_;
  DavRequests requests_;
  platform::WeakBinder weak_;
};

}  // namespace qx
