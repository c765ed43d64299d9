#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "protocol/channel/response.h"

namespace rorav {

using PromotionSenders = std::set<std::string>;

struct GetRulesResult final : xqp::JsonResult {
  std::string version, rules;
};

struct SysFilterDatasResult final : xqp::JsonResult {
  std::string version;
  std::set<std::string> common_domains, subjects;  // of no advertising
  std::set<std::string> domains, senders;          // of advertising
};

struct UserFilterDatasResult final : xqp::JsonResult {
  bool authorised = false;  // else nothing of this is to be believed
  std::string version;
  PromotionSenders white, black;
};

struct UpdateUserFilterDatasResult final : xqp::JsonResult {
  bool authorised = false;  // else nothing was stored
};

// Whose lists are meant.
struct PromotionUser {
  std::string uid;       // the account's address
  std::string main_uid;  // for an account of the maker's own mail: with which it logs in
  std::string session;   // likewise: the cookie BRLN_SESS
};

// What is advertising, as the maker tells and as the user has corrected it. A version that is known already may come
// back without the rest; "0" asks for all of it. Any thread with a runner, which hears the answer, once.
class PromotionCall {
 public:
  template <class Result>
  using Callback = std::function<void(const std::shared_ptr<Result>& result)>;  // success false: it failed

  static void GetRules(const std::string& version, Callback<GetRulesResult> callback);
  static void GetSysFilterDatas(const std::string& version, Callback<SysFilterDatasResult> callback);
  static void GetUserFilterDatas(const std::string& system_version, const std::string& version,
                                 const PromotionUser& user, Callback<UserFilterDatasResult> callback);
  static void UpdateUserFilterDatas(const PromotionUser& user, const PromotionSenders& white,
                                    const PromotionSenders& black, Callback<UpdateUserFilterDatasResult> callback);
};

}  // namespace rorav
