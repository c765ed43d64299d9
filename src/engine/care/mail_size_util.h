#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// How much room stored mails take. UI thread; what cannot be read is left out.
class MailSizeUtil {
 public:
  using Metas = std::vector<entity::MailSizeMetaPtr>;
  using Callback = std::function<void(const Metas& metas)>;  // the oldest first

  // Bounds in ms, exclusive. before 0 or less: none.
  static void GetMailboxMetasSize(int64_t account, const std::string& mailbox, int64_t after, int64_t before,
                                  Callback callback);
  // Those that the server has, too, and that are older than `before`: none while the clock can't be trusted.
  static void GetBackupMetasSize(int64_t account, int64_t after, int64_t before, Callback callback);
  static std::string FormatSize(int64_t bytes);  // "1.5G", "12M"
};

// Old mail of such a mailbox may leave the server: not what the user has written.
bool IsFreeableMailbox(const entity::Mailbox& mailbox);

}  // namespace qx
