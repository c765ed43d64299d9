/*
 * Asks the server whether recall is on and sends the request to turn it on only when it is off.
 * Both ways end in Finish, which passes on either no error and true, or an error and false. A
 * request that succeeds but leaves the switch off is turned into a kRecallUnsupported error, so
 * the callback need not know that case.
 */
#include "engine/webmail/mail_recall_switch.h"

#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/mail_response.h"

namespace qx {
namespace {

// What the account may do stands in its login.
void Finish(int64_t account, const OpenMailRecallSwitchCallback& callback, const shared::ErrorPtr& error) {
  // This also follows when the switch was on already, since the login held here may not show it
  // yet.
  if (!error) rorav::Core::GetInstance()->Refresh(account);
  if (callback) callback(error, !error);
}

}  // namespace

void OpenMailRecallSwitch(int64_t account, const OpenMailRecallSwitchCallback& callback) {
  const auto did_open = [account, callback](const shared::ErrorPtr& error, bool enabled) {
    if (error || enabled) return Finish(account, callback, error);
    LOG(ERROR) << "DidOpen: Enable mail recall switchs failed.";
    Finish(
        account, callback,
        shared::MakeNetError(rorav::kRecallUnsupported, rorav::kMailErrorDomain, "Open mail recall switchs failed."));
  };
  rorav::Core::GetInstance()->WithdrawQuery(account,
                                            [account, callback, did_open](const shared::ErrorPtr& error, bool enabled) {
                                              if (error || enabled) return Finish(account, callback, error);
                                              rorav::Core::GetInstance()->WithdrawSet(account, true, did_open);
                                            });
}

}  // namespace qx
