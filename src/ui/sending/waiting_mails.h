#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "storage/mail/sent_mail.h"
#include "ui/network/network_status_manager.h"

namespace ui {

// Has the mails sent that failed for want of network, server or login, as soon as that is back; which ones wait for it
// stands in the database (storage::FindWaitingMails). While there are some, their server is asked from time to time,
// and a mail leaves only when it has answered: so one that waits for long is neither tried nor told of again and again.
// UI thread.
class WaitingMails {
 public:
  using Mails = std::vector<storage::FailedMail>;
  explicit WaitingMails(std::function<void(int64_t account, const Mails& mails)> send);

  void Try(int64_t account);       // something tells that it may work now
  void TryLater(int64_t account);  // one has failed, or there may be some

 private:
  void Find(int64_t account, std::function<void(const Mails& mails)> found);
  // The steps, in the order in which they run.
  void AskServer(int64_t account);
  void DidAskServer(int64_t account, const shared::ErrorPtr& error);

  struct Attempts {
    platform::Timer next;
    int64_t pause = 0;  // ms; longer each time
  };
  const std::function<void(int64_t account, const Mails& mails)> send_;
  std::map<int64_t, Attempts> attempts_;  // by account
  notify::AccountNotificationDelegate accounts_;
  NetworkStatusDelegate network_;
  platform::WeakBinder weak_;
};

}  // namespace ui
