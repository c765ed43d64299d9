#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/base/weak.h"
#include "shared/error.h"

namespace ui {

// What the security check asks of the cloud account's service. Each request is answered once, on the UI thread.
class SecurityAuthService {
 public:
  template <class T>
  using Callback = std::function<void(const shared::ErrorPtr& error, const T& result)>;

  virtual ~SecurityAuthService() = default;
  virtual std::string GetDeviceInfoJson() = 0;
  virtual void RetrieveCloudAccount(const std::string& mobile, const std::string& email,
                                    Callback<std::string> muid) = 0;
  virtual void SendAuthMail(const std::string& email, const std::string& mobile, const std::string& muid,
                            const std::string& dev_info, int auth_type, Callback<std::string> verify_code) = 0;
  virtual void CheckAuthStatus(const std::string& verify_code, Callback<bool> verified) = 0;
  virtual void RebuildCloud(const std::string& account, const std::string& dev_info,
                            Callback<std::string> bound_account) = 0;
};

// The window of the security check, as its controller sees it.
class SecurityAuthView {
 public:
  enum Result { kClosed, kReadsMail, kVerified, kRebuilt };

  virtual ~SecurityAuthView() = default;
  virtual void ShowError(const shared::ErrorPtr& error) = 0;  // ends the busy state, too
  virtual void EndBusy() = 0;
  virtual void ShowMailSent(const std::string& address) = 0;
  virtual void ShowNotVerified() = 0;
  virtual void OnComplete(Result result, const std::string& account) = 0;  // tells its caller, and closes with 1
};

// The user proves that an address is theirs by the link in a mail, or has the cloud account rebuilt. The window decides
// which step comes next; this makes the requests and keeps what later ones need. It belongs to the window, and answers
// that come after its end are dropped.
class TavikSecurityAuthController {
 public:
  TavikSecurityAuthController(SecurityAuthView* window, std::shared_ptr<SecurityAuthService> service)
      : window_(window), service_(std::move(service)) {}

  void SetMobile(const std::string& mobile) { mobile_ = mobile; }
  void SetMuid(const std::string& muid) { muid_ = muid; }

  void RetrieveCloudAccount(const std::string& mobile, const std::string& address);  // and then sends the mail
  void SendAuthMail(const std::string& address, bool follows_retrieval);
  void CheckAuthStatus();
  void RebuildCloud();

 private:
  SecurityAuthView* const window_;
  const std::shared_ptr<SecurityAuthService> service_;
  std::string muid_, mobile_, verify_code_;
  platform::WeakBinder weak_;
};

}  // namespace ui
