#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "platform/window/window.h"
#include "protocol/rorav/account_calls.h"
#include "shared/error.h"

namespace ui {

// Takes back a mail that was sent to others of the same provider. Each recipient has an outcome of his own, which the
// pages list that show the mail. UI thread.
class MailRecallHelper {
 public:
  static void RecallMail(platform::WindowId owner, const entity::MailMetaPtr& mail);  // after a question
  // What became of it is asked of the server; where nobody has tried to take the mail back nothing shows. expand: the
  // list opens.
  static void QueryRecallStatus(const entity::MailMetaPtr& mail, bool expand);

 private:
  struct RecipientStatus {
    std::string address, name;
    bool supported = true;
    int state = 0;
  };
  using RecipientStatuses = std::vector<RecipientStatus>;

  static void StartRecall(platform::WindowId owner, const entity::MailMetaPtr& mail);
  static void SendRecallRequest(platform::WindowId owner, const entity::MailMetaPtr& mail);
  static void DidRecallMail(platform::WindowId owner, const entity::MailMetaPtr& mail, const shared::ErrorPtr& error,
                            const rorav::RecallResults& results);
  // It is asked again, up to so many times, while the server is still at it.
  static void AskServer(const entity::MailMetaPtr& mail, bool expand, int questions);
  static void AskAgain(const entity::MailMetaPtr& mail, bool expand, int questions);
  static void DidAskServer(const entity::MailMetaPtr& mail, const rorav::DeliveryRecords& records, bool expand,
                           int questions);
  static void OpenRecallSwitch(platform::WindowId owner, int64_t account);
  static RecipientStatuses MakeRecipientStatuses(const entity::MailMeta& mail, int state);
  static void PublishRecallStatus(const entity::MailKey& mail, const RecipientStatuses& statuses, bool expand);
};

}  // namespace ui
