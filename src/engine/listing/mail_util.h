#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/mail_meta.h"

// Questions of windows to the store of an account. UI thread.
namespace storage {

class MailUtil {
 public:
  // All mails of a conversation but deleted ones, in every folder, newest first. An empty id: none.
  static void LoadSessionMails(int64_t account, const std::string& conversation_id,
                               std::function<void(const entity::MailMetas& mails)> callback);
};

class ContentUtil {
 public:
  // Answers those of the mails whose content is not stored.
  static void CheckExist(int64_t account, const entity::MailMetas& mails,
                         std::function<void(const entity::MailMetas& missing)> callback);
};

}  // namespace storage
