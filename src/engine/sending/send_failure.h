#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/send_state.h"
#include "shared/error.h"

namespace qx {

// Of a mail that waits until the disk takes its state.
inline constexpr char kNotStoredReason[] = "原因：发送状态无法写入磁盘，请检查磁盘空间。腾出空间后会自动发送";
// Of a mail that the server has got whole, before the connection broke.
inline constexpr char kUnconfirmedReason[] = "原因：服务器没有确认，邮件可能已经送达，请核实后再重新发送";

// An error after which the server may have the mail all the same. Null stays null.
shared::ErrorPtr AddDoubt(const shared::ErrorPtr& error);
bool IsInDoubt(const shared::ErrorPtr& error);

inline constexpr uint32_t kNoSendingServer = ~0u - 1;  // a code: the account has none

// Why a mail was not sent, for its sender.
struct SendFailure {
  // Pages of the window that tells it.
  enum Page {
    kInvalidRecipient = 2,
    kInvalidAttachment = 3,
    kServerConnection = 4,
    kVerifyCode = 5,
    kVerifyCodeAgain = 6,
    kSchedule = 7,
    kRejected = 8,
    kRejectedWithAppeal = 9,
    kRejectedWithEdit = 10,
    kOther = 11
  };
  std::string reason, details;
  int page = kOther;
  entity::SendFailureKind kind = entity::kOtherFailure;  // kLoginRefused: the user is asked for the login instead
};
SendFailure DescribeSendFailure(const shared::Error& error);

// The windows fill these at the start. UI thread.
struct SendFailureWindows {
  std::function<void(int64_t account, int64_t mail, const std::string& subject, const SendFailure& failure)> show;
  std::function<void(int64_t account, int64_t mail)> ask_login;  // without it, `show` tells of a wrong password, too
};
SendFailureWindows& GetSendFailureWindows();

}  // namespace qx
