#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "model/lookup/flow_types.h"

// What the writing window does with its mail. UI thread.
namespace qx {

// A manual save is a draft that the user finds in its folder, and on the server. The answer may be another row than
// before: take its id over.
void SaveDraft(bool automatic, const entity::MailPtr& mail, const WriteMailAssociation& association,
               WriteMailCallback saved);
void SaveMailToOutbox(const entity::MailPtr& mail, const WriteMailAssociation& association, WriteMailCallback saved);
void CleanWriteMail(int64_t account, int64_t mail, std::function<void()> done);  // drops an unwanted local draft
// The association keeps its ids: they name mails of the old account, which later calls take care of.
void SwitchWriteMailAccount(const entity::MailPtr& mail, const WriteMailAssociation& association, int64_t old_account,
                            int64_t new_account, WriteMailCallback stored);

// Sends a mail that stands in the outbox. `reported` gets the results of everything sent since the last report.
using SendReportCallback = std::function<void(const std::vector<SendMailResult>& results)>;
void SendMail(const entity::MailPtr& mail, const WriteMailAssociation& association, const std::string& verify_code,
              SendReportCallback reported);
bool IsSendingMails();  // or one waits for its turn, or is on its way to the outbox
// none_failed: the user was told of no failure meanwhile.
void AwaitSentMails(std::function<void(bool none_failed)> ended);

// Sends one scheduled mail whose time has come.
class ScheduleMailSender {
 public:
  ScheduleMailSender(int64_t account, int64_t mail) : key_{account, mail} {}
  void Start();  // once; the object may go at once

 private:
  const entity::MailKey key_;
};

}  // namespace qx
