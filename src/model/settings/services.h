#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "shared/error.h"

namespace entity {
struct AccountMeta;
}

namespace qx {

// What the engine asks of parts of the client that it does not know: each a small interface, handed in when the
// application is built. Who adds a function here hears from the compiler who still lacks it. UI thread, unless said
// otherwise; order, conditions and delays are the engine's.

class PushChannel {
 public:
  virtual ~PushChannel() = default;
  // QX_MAIL, while the UI thread waits. It is also stopped after a start that failed before it.
  virtual void Start(const std::string& client_id) = 0;
  virtual void Stop() = 0;
};

// What the cloud tells a running client.
struct CloudPushHandlers {
  using Handler = std::function<void(const std::vector<std::string>& names)>;
  Handler deleted_emails, global_settings, account_settings;
};

class CloudAccount {
 public:
  virtual ~CloudAccount() = default;
  virtual void SetPushHandlers(CloudPushHandlers handlers) = 0;
  virtual void AfterLogin() = 0;    // that of an earlier run
  virtual void SyncSettings() = 0;  // in a while: the cloud has told of a change, or there is one here
  virtual void AfterAddAccount(const entity::AccountMeta& account) = 0;  // relates its address with the cloud account
  // The user's mail addresses that belong to the cloud account.
  virtual void HandleRelateEmails(const std::vector<std::string>& add, const std::vector<std::string>& remove,
                                  std::function<void(const shared::ErrorPtr& error)> done) = 0;
};

class CalendarService {
 public:
  virtual ~CalendarService() = default;
  using SyncDone = std::function<void(const shared::ErrorPtr& error)>;
  virtual void Sync(int64_t account, SyncDone done) = 0;  // at once. `done` may be empty
  virtual void SyncLater(int64_t account) = 0;            // after 5 s without another call: more may change
  virtual void GenerateAlerts(bool anew) = 0;             // anew: the clock was set, or the computer has slept
  virtual void StartReminders() = 0;
};

class LoginService {
 public:
  virtual ~LoginService() = default;
  // Tries the stored login of an account that was activated or imported, once.
  virtual void LoginOrVerify(const entity::AccountMeta& account) = 0;
  virtual void OnLoginRefused(const entity::AccountMeta& account) = 0;  // in the background: asks the user
  // Of webmail accounts: for which address the server has given the token. "": there is none.
  virtual std::string FindTokenAddress(int64_t account) = 0;
  virtual void LogOut(int64_t account) = 0;
};

// The import of the earlier product's data.
class DataImport {
 public:
  virtual ~DataImport() = default;
  virtual bool IsRunning() const = 0;
  virtual void Quit() = 0;
};

class Updater {
 public:
  virtual ~Updater() = default;
  virtual void Schedule() = 0;
};

struct Services {
  Services(std::unique_ptr<PushChannel> push, std::unique_ptr<CloudAccount> cloud,
           std::unique_ptr<CalendarService> calendars, std::unique_ptr<LoginService> logins,
           std::unique_ptr<DataImport> import, std::unique_ptr<Updater> updater);
  ~Services();

  // Never null.
  std::unique_ptr<PushChannel> push;
  std::unique_ptr<CloudAccount> cloud;
  std::unique_ptr<CalendarService> calendars;
  std::unique_ptr<LoginService> logins;
  std::unique_ptr<DataImport> import;
  std::unique_ptr<Updater> updater;
};

// Before the client starts. They live as long as the exit manager.
void SetServices(std::unique_ptr<Services> services);
Services& GetServices();

}  // namespace qx
