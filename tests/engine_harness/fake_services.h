/*
 * Stands in for the services around the client, so that a test can see what is asked of them and
 * decide what they answer. The overrides pass their arguments through Tell to function fields that
 * the test may set. MakeFakeServices puts one fake of each kind into a qx::Services, and
 * FakeServices gives typed pointers into such a set. Client::Start installs a set before it opens
 * the works.
 */
#pragma once

#include "entity/account.h"
#include "model/settings/services.h"

namespace test {

// Services that tell a test what is asked of them. Each function may be empty.
template <class... A, class... B>
void Tell(const std::function<void(A...)>& listener, B&&... arguments) {
  // Calling an empty std::function would throw, hence the check. The listener runs on the caller's
  // thread, before the faked call returns. A and B are deduced apart, so a string literal can go
  // to a listener that takes a std::string.
  if (listener) listener(std::forward<B>(arguments)...);
}

struct FakePushChannel final : qx::PushChannel {
  void Start(const std::string& client_id) override { Tell(start, client_id); }
  void Stop() override { Tell(stop); }
  std::function<void(const std::string&)> start;
  std::function<void()> stop;
};

struct FakeCloudAccount final : qx::CloudAccount {
  // Kept so that a test can call them itself, as if a push had come.
  void SetPushHandlers(qx::CloudPushHandlers value) override { handlers = std::move(value); }
  void AfterLogin() override { Tell(after_login); }
  void SyncSettings() override { Tell(sync_settings); }
  void AfterAddAccount(const entity::AccountMeta& account) override { Tell(after_add_account, account); }
  // Succeeds at once: `done` runs before this returns, so it must not be empty. Adding "a" and
  // removing "b" tells `other` first "relate a" and then "drop b".
  void HandleRelateEmails(const std::vector<std::string>& add, const std::vector<std::string>& remove,
                          std::function<void(const shared::ErrorPtr&)> done) override {
    for (const std::string& address : add) Tell(other, "relate " + address);
    for (const std::string& address : remove) Tell(other, "drop " + address);
    done(nullptr);
  }
  qx::CloudPushHandlers handlers;
  std::function<void()> after_login, sync_settings;
  std::function<void(const entity::AccountMeta&)> after_add_account;
  std::function<void(const std::string& what)> other;
};

struct FakeCalendarService final : qx::CalendarService {
  // Does not finish by itself: the test has to take `done` from `waiting` and call it. The
  // listener is told first, so it does not find this call's entry there yet. Calls without a
  // `done` leave no entry, so `waiting` can be shorter than the number of syncs.
  void Sync(int64_t account, SyncDone done) override {
    Tell(sync, account);
    if (done) waiting.push_back(std::move(done));
  }
  void SyncLater(int64_t account) override { Tell(sync_later, account); }
  void GenerateAlerts(bool anew) override { Tell(other, anew ? "new alerts" : "alerts"); }
  void StartReminders() override { Tell(other, "reminders"); }
  std::function<void(int64_t)> sync, sync_later;
  std::function<void(const std::string& what)> other;
  std::vector<SyncDone> waiting;
};

struct FakeLoginService final : qx::LoginService {
  void LoginOrVerify(const entity::AccountMeta& account) override { Tell(login_or_verify, account); }
  void OnLoginRefused(const entity::AccountMeta& account) override { Tell(login_refused, account); }
  // The account is ignored: all accounts get the same address.
  std::string FindTokenAddress(int64_t) override { return token_address; }
  void LogOut(int64_t account) override { Tell(log_out, account); }
  std::string token_address;
  std::function<void(const entity::AccountMeta&)> login_or_verify, login_refused;
  std::function<void(int64_t)> log_out;
};

// The test alone sets `running`. Quit only tells, so the import still counts as running until the
// test changes that.
struct FakeDataImport final : qx::DataImport {
  bool IsRunning() const override { return running; }
  void Quit() override { Tell(quit); }
  bool running = false;
  std::function<void()> quit;
};

struct FakeUpdater final : qx::Updater {
  void Schedule() override { Tell(schedule); }
  std::function<void()> schedule;
};

inline std::unique_ptr<qx::Services> MakeFakeServices() {
  return std::make_unique<qx::Services>(std::make_unique<FakePushChannel>(), std::make_unique<FakeCloudAccount>(),
                                        std::make_unique<FakeCalendarService>(), std::make_unique<FakeLoginService>(),
                                        std::make_unique<FakeDataImport>(), std::make_unique<FakeUpdater>());
}

// The fakes of one client.
struct FakeServices {
  // The casts are not checked, so the services have to come from MakeFakeServices. Since Install
  // is called by the client, a test can make its own view with FakeServices(&qx::GetServices()).
  explicit FakeServices(qx::Services* services)
      : push(static_cast<FakePushChannel*>(services->push.get())),
        cloud(static_cast<FakeCloudAccount*>(services->cloud.get())),
        calendars(static_cast<FakeCalendarService*>(services->calendars.get())),
        logins(static_cast<FakeLoginService*>(services->logins.get())),
        import(static_cast<FakeDataImport*>(services->import.get())),
        updater(static_cast<FakeUpdater*>(services->updater.get())) {}
  // The set belongs to qx; the result only points into it. Pointers from an earlier call still
  // refer to the former set.
  static FakeServices Install() {  // a fresh set
    qx::SetServices(MakeFakeServices());
    return FakeServices(&qx::GetServices());
  }

  FakePushChannel* push;
  FakeCloudAccount* cloud;
  FakeCalendarService* calendars;
  FakeLoginService* logins;
  FakeDataImport* import;
  FakeUpdater* updater;
};

}  // namespace test
