/*
 * Keeps the rows of a list that are stored but not yet listed, and reads them from the store part
 * by part. RowReader makes one row per conversation or gathering, and UnlistedRows removes rows as
 * they get listed or vanish; its searches rely on the order newest first.
 */
#include "ui/mail_commands/unlisted_rows.h"

#include <algorithm>
#include <tuple>

#include "model/lookup/mail_util.h"
#include "storage/mail/mail_meta_provider.h"

namespace ui {
namespace {

// Equal times are ordered by the larger id first, which gives each face one definite place.
bool IsBefore(const UnlistedRows::Row& a, const UnlistedRows::Row& b) {
  return std::tie(a.time, a.mail) > std::tie(b.time, b.mail);
}

}  // namespace

int UnlistedRows::CountBefore(int64_t time) const {
  // For times 9, 7, 7, 5 and time 7 this gives 3.
  const auto end = std::ranges::partition_point(rows_, [time](const Row& row) { return row.time >= time; });
  return static_cast<int>(end - rows_.begin());
}

void UnlistedRows::Drop(const entity::MailMetas& listed) {
  std::vector<size_t> found;
  for (const entity::MailMetaPtr& mail : listed) {
    const Row face{mail->ReceivedDate, mail->LocalId};
    const auto row = std::ranges::lower_bound(rows_, face, IsBefore);
    if (row == rows_.end() || IsBefore(face, *row)) continue;
    found.push_back(row - rows_.begin());
  }
  if (found.empty()) return;
  // Marked first and erased together, since erasing singly would shift the remaining indices.
  for (const size_t index : found) rows_[index].mail = 0;
  std::erase_if(rows_, [](const Row& row) { return row.mail == 0; });
}

bool UnlistedRows::Drop(const Span& listed) {
  return std::erase_if(rows_, [&](const Row& row) { return listed.Contains(row.time); }) > 0;
}

bool UnlistedRows::Drop(const std::unordered_set<int64_t>& mails) {
  return std::erase_if(rows_, [&](const Row& row) { return mails.contains(row.mail); }) > 0;
}

bool RowReader::ReadPart(storage::MailMetaProvider* provider) {
  constexpr int kPart = 2000;
  int64_t oldest = 0;
  const bool read = provider->VisitPage(mailbox_, before_, kPart, filter_, [&](const entity::MailMeta& mail) {
    oldest = mail.ReceivedDate;
    std::string name = gather_ ? gather_(mail) : "";
    if (!name.empty()) gathered_.push_back(mail.LocalId);
    if (name.empty() && conversations_) name = qx::MailUtil::GetConversationId(mail);
    // An empty name means a row of its own; otherwise just the first mail met makes the row.
    if (name.empty() || known_.insert(std::hash<std::string>()(name)).second) {
      rows_.push_back({mail.ReceivedDate, mail.LocalId});
    }
  });
  before_ = oldest;
  return read && oldest != 0;
}

}  // namespace ui
