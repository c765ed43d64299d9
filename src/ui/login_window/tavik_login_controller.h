#pragma once

#include <functional>
#include <string>

#include "engine/cloud/cloud_service.h"
#include "model/cache/app_cloud_cache.h"
#include "platform/base/weak.h"

namespace ui {

// Logs the user in to the cloud account, or gives that one more login: by a phone and the code that it is sent, or by
// an account of another service. Answers that come after its end are dropped.
class TavikLoginController {
 public:
  // A phone number must begin with 1 and have 11 characters. "": it does; else the text that says what is wrong.
  static std::string CheckMobileNumber(const std::string& mobile);

  // Of an error that is none of the cloud account's.
  static const char* GetNetErrorTextId();

  // prove: the user has to show first that an address of that cloud account is his. Then DidProve or DidRebuild.
  explicit TavikLoginController(std::function<void(const xqp::cloud::BindStep& step)> prove);

  const std::string& mobile() const { return mobile_; }
  int kind() const { return kind_; }                                      // a cache::CloudBinding::Kind
  void SetOldMobile(const std::string& mobile) { old_mobile_ = mobile; }  // which the new one replaces

  void SendSMS(const std::string& mobile, qx::DoneCallback done);
  void VerifySMS(const std::string& code, qx::DoneCallback done);
  void ThirdLogin(int kind, const std::string& access_token, qx::DoneCallback done);
  void RetryBind();  // after a refusal: takes the login from the cloud account that has it
  void DidRebuild(const std::string& account) { DidBind({account, "", ""}, nullptr); }

 private:
  void Begin(int kind, qx::DoneCallback done);
  void Bind(const cache::CloudBinding& login, bool force);
  void DidBind(const cache::CloudBinding& login, const shared::ErrorPtr& error);

  const std::function<void(const xqp::cloud::BindStep& step)> prove_;
  int kind_ = cache::CloudBinding::kMobile;
  std::string old_mobile_;
  std::string mobile_;
  cache::CloudBinding login_;  // that was refused
  const bool was_logged_in_;   // before the first attempt
  qx::DoneCallback done_;      // stays, for another attempt
  platform::WeakBinder weak_;
};

}  // namespace ui
