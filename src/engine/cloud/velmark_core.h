#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "platform/base/weak.h"
#include "protocol/rorav/request_context.h"
#include "protocol/services/velmark_cookie.h"

// The web session of an account of the enterprise mail. Its address book and the space for large files want one; it
// begins with the account's password, and maybe with a code that the service sends to the user's telephone. UI thread.
namespace qx {

class VelmarkCore;

// Waits for the outcome of a check. Each start is answered by exactly one callback, unless this ends before.
class VelmarkLoginObserver {
 public:
  struct Callbacks {
    std::function<void()> verified;
    // A window has to show this page, with these cookies to begin with. It ends at the address that the marker names.
    std::function<void(const std::string& url, const std::string& marker, const std::string& cookies)> need_sms;
    std::function<void()> need_open_sms;                     // the user has to switch such codes on, on the web
    std::function<void(const std::string& message)> failed;  // "": nothing is known of it
  };
  VelmarkLoginObserver(int64_t account, Callbacks callbacks);
  ~VelmarkLoginObserver();
  VelmarkLoginObserver(const VelmarkLoginObserver&) = delete;
  void Start();

 private:
  friend class VelmarkCore;
  VelmarkCore* const core_;  // null: the account has no such session
  const Callbacks callbacks_;
  bool waiting_ = false;
};

// Its cookies are in the account's record.
class VelmarkCore {
 public:
  explicit VelmarkCore(int64_t account) : account_(account) {}

  void CheckLogin();           // answers every waiting observer once
  bool HasJustFailed() const;  // a service that is asked all the time takes us for an intruder
  static bool AcceptCookies(const std::vector<std::string>& cookies);  // they hold a session
  void SetCookies(const std::vector<std::string>& cookies);
  void Invalidate() { stale_ = true; }   // the service has refused the session
  rorav::TokenInfoPtr GetToken() const;  // null: there is no session

  void AddObserver(VelmarkLoginObserver* observer) { observers_.insert(observer); }
  void RemoveObserver(VelmarkLoginObserver* observer) { observers_.erase(observer); }

 private:
  using Answer = std::function<void(const VelmarkLoginObserver::Callbacks& callbacks)>;
  void DidAnswer(bool answered, const xqp::VelmarkCookieResult& result);
  void Tell(const Answer& answer);

  const int64_t account_;
  bool stale_ = false, asking_ = false;
  int64_t failed_at_ = 0;  // TicksMs
  std::set<VelmarkLoginObserver*> observers_;
  platform::WeakBinder weak_;
};

VelmarkCore* GetVelmarkCore(int64_t account);  // null: it is gone, or no account of the enterprise mail

// The login that the company's address book wants. True for an account without one. It asks the user nothing.
void VelmarkContactsLogin(int64_t account, std::function<void(bool ready)> callback);

// For requests to the webmail service in the name of such an account.
std::shared_ptr<rorav::RequestContext> MakeVelmarkContext(int64_t account);

}  // namespace qx
