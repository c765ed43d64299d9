#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "shared/json.h"
#include "ui/mail_read_window/mail_read_types.h"

namespace ui {

// What the read page is told of mails, and how it names them. UI thread.
class MailReadViewHelper {
 public:
  struct Traits {
    bool translation = false, external = false;
  };
  // The document of a set: its kind, its title and its mails. "" for no mails. It may come at once.
  static void PrepareMailInfos(const MailReadViewData& data, Traits traits,
                               std::function<void(const std::string& document)> callback);
  static void RequestPhotos(const entity::MailMetas& mails);  // of their senders; who shows them hears of each
  // The head of a mail that is shown already.
  static shared::Json BuildMailHeadJson(const entity::MailMeta& mail, Traits traits);
  static std::string MakeReadViewTitle(const MailReadViewData& data);
  static std::string GetAccountUser(
      int64_t account);  // the address by which the page knows the account; "": it is gone

  static bool ParseMailKey(const shared::Json& request, entity::MailKey* mail);
  static shared::Json BuildMailKeysJson(const std::vector<entity::MailKey>& mails);
};

}  // namespace ui
