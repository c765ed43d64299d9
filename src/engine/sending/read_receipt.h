#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/sending/send_mail_flow.h"
#include "entity/mail.h"
#include "model/lookup/flow_types.h"
#include "model/notify/delegates.h"
#include "platform/base/exit_manager.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"

namespace qx {

// What became of the receipt that somebody has asked for with a mail. Only the user's own wish sends one. The first
// five are stored as MailMeta::DispositionNotifycationSent.
enum ReadReceiptState : int {
  kReceiptOpen = 0,
  kReceiptSent = 1,
  kReceiptFailed = 2,
  kReceiptDeclined = 3,
  kReceiptReadElsewhere = 4,  // the mail was read already when it was listed
  kReceiptBeingSent = 5
};

// Tells every read view that shows the mail, and but for kReceiptBeingSent stores it. UI thread.
void SetReadReceiptState(const entity::MailKey& mail, ReadReceiptState state);

struct ReadReceipt {
  entity::MailKey mail;        // that asks for it
  entity::MailAddress sender;  // the user
  std::string html;
  bool chinese = true;      // its subject
  std::string verify_code;  // that a webmail server has asked for
};

// One receipt on its way: an ordinary mail to whom the read one names. UI thread.
class SendReadReceiptHelper final {
 public:
  // Whether a mail is to be answered in Chinese, by its text: also when it has none.
  static void CheckIncludeChinese(const entity::MailKey& mail, std::function<void(bool chinese)> answer);

  // Answers once, and never when it is deleted before.
  void SendReadReceipt(const ReadReceipt& receipt, DoneCallback done);

 private:
  void DidLoadMail(const ReadReceipt& receipt, const entity::MailPtr& mail);

  std::shared_ptr<SendMailFlow> flow_;
  DoneCallback done_;
  platform::WeakBinder weak_;
};

// The receipts that are being sent, one for each mail. Whoever asks for the same again gets the same answer. Who has
// waited for half a minute is told that it failed; a receipt that leaves later corrects the state. UI thread.
class SendReadReceiptManager final {
 public:
  static SendReadReceiptManager* GetInstance() { return platform::Lazy<SendReadReceiptManager>::Get(); }
  explicit SendReadReceiptManager(int64_t patience_ms = 30'000);

  void Send(const ReadReceipt& receipt, DoneCallback done);  // nobody is told when the account is removed meanwhile
  bool IsSending(const entity::MailKey& mail) const;

 private:
  struct Job {
    SendReadReceiptHelper helper;
    std::vector<DoneCallback> waiting;
    platform::Timer patience;
  };
  void DidSend(const entity::MailKey& mail, const shared::ErrorPtr& error);
  static void Answer(const entity::MailKey& mail, Job* job, const shared::ErrorPtr& error);

  const int64_t patience_ms_;
  std::map<entity::MailKey, std::unique_ptr<Job>> jobs_;
  notify::AccountNotificationDelegate account_events_;
  platform::WeakBinder weak_;
};

}  // namespace qx
