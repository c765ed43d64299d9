#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "shared/error.h"

namespace qx {

// The reason stored with a mail that the server has refused together with the login.
inline constexpr char kWrongLoginReason[] = "原因：帐号或密码错误，请检查帐号密码或手动修改发信服务器设置";
// Of a mail that waits until the disk takes its state.
inline constexpr char kNotStoredReason[] = "原因：发送状态无法写入磁盘，请检查磁盘空间。腾出空间后会自动发送";
// Of a mail that the server has got whole, before the connection broke.
inline constexpr char kUnconfirmedReason[] = "原因：服务器没有确认，邮件可能已经送达，请核实后再重新发送";

// An error after which the server may have the mail all the same. Null stays null.
shared::ErrorPtr AddDoubt(const shared::ErrorPtr& error);
bool IsInDoubt(const shared::ErrorPtr& error);

// The account has no server that sends.
inline constexpr char kNoServerReason[] = "原因：没有设置发信服务器，请在帐号设置中填写";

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
  bool asks_login = false;  // the password or the server's settings are wrong: the user is asked for these instead
};
SendFailure DescribeSendFailure(const shared::Error& error);

// The windows fill these at the start. UI thread.
struct SendFailureWindows {
  std::function<void(int64_t account, int64_t mail, const std::string& subject, const SendFailure& failure)> show;
  std::function<void(int64_t account, int64_t mail)> ask_login;  // without it, `show` tells of a wrong password, too
};
SendFailureWindows& GetSendFailureWindows();

}  // namespace qx
