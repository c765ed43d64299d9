#pragma once

#include <functional>
#include <string>
#include <vector>

#include "model/lookup/flow_types.h"
#include "protocol/cloud/cloud_replies.h"

namespace qx {

// What the cloud account can be asked for: logins, and the user's mail addresses that belong to it. UI thread; each
// call is answered once, later. A refusal has cloud::kCloudErrorDomain.
class CloudService {
 public:
  template <class T>
  using Callback = std::function<void(const shared::ErrorPtr& error, const T& result)>;
  using Addresses = std::vector<std::string>;

  enum BindStep { kBindNow = 1, kProveAddress = 2, kRebuild = 3 };
  enum BindType { kFirstLogin = 0, kOneMoreLogin = 1, kOtherMobile = 2 };

  static void SendSMS(const std::string& mobile, DoneCallback done);
  static void VerifySMS(const std::string& mobile, const std::string& code, const Addresses& emails,
                        Callback<xqp::cloud::BindStep> callback);
  // The token that the page of another service has given, and that service's name.
  static void ThirdLogin(const std::string& access_token, const std::string& state,
                         Callback<xqp::cloud::BindUserInfo> callback);
  static void Bind(const std::string& account, BindType bind_type, bool force, const std::string& old_mobile,
                   DoneCallback done);
  static void UnBind(int kind, DoneCallback done);  // a cache::CloudBinding::Kind
  static void RebuildCloud(const std::string& account, const std::string& dev_info,
                           Callback<std::string> bound_account);
  static void SendAuthMail(const std::string& email, const std::string& mobile, const std::string& muid,
                           const std::string& dev_info, int auth_type, Callback<std::string> verify_code);
  static void CheckAuthStatus(const std::string& verify_code, Callback<bool> verified);
  static void RetrieveCloudAccount(const std::string& mobile, const std::string& email, Callback<std::string> muid);

  // The user's mail addresses that belong to the cloud account, as it knows them now.
  static void GetRelateEmails(Callback<Addresses> callback);
  // At once here; taken back when the cloud account does not take it. What it could not be told goes with the next
  // synchronisations.
  static void HandleRelateEmails(const Addresses& add, const Addresses& remove, DoneCallback done);

  static void ReportNewUser(const std::string& email);  // to the maker's service for new users
};

std::string GetBindTypeName(int kind);  // as the cloud account spells it: "mobile" …
std::string GetDeviceInfoJson();

}  // namespace qx
