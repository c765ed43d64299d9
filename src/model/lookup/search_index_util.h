#pragma once

#include <cstdint>
#include <vector>

#include "entity/mail_meta.h"

namespace search {

// Tells the search index of an account about mails. The work is posted to QX_DB, where the account's
// storage::SearchProvider queues it.
class SearchIndexUtil {
 public:
  static void AddIndex(int64_t account, const entity::MailMetas& mails);
  static void RemoveIndex(int64_t account, const std::vector<int64_t>& mails);
  // After a move: mails that now lie in the account's folder of deleted mail leave the index, the others are indexed
  // again.
  static void MoveIndex(int64_t account, const entity::MailMetas& moved);
};

}  // namespace search
