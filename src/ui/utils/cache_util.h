#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "model/cache/calendar_cache.h"
#include "model/cache/search_mail_cache.h"

// The windows' way to the caches of folders, calendars and found mails. UI thread.
namespace ui {

class MailboxCacheUtil {
 public:
  static entity::Mailboxes GetMailboxes(int64_t account);                          // with the starred view
  static entity::Mailbox GetMailbox(int64_t account, const std::string& mailbox);  // a default record: none
  static entity::Mailbox GetMailboxByType(int64_t account, int type);              // likewise
  static void RemoveMailbox(int64_t account, const entity::Mailbox& mailbox);      // and tells the folder observers
  // The folder is only here, or waits for its id on the server. None: there is no such folder.
  static std::optional<bool> IsSpecialSyncStateMailbox(int64_t account, const std::string& mailbox);
};

// As in the folder tree; those of one type keep their order.
void SortMailboxesByTypeOrder(entity::Mailboxes* mailboxes);
entity::Mailboxes GetSortedMailboxes(int64_t account);

// All lists are in the order of the calendars' ids.
class CalendarCacheUtil {
 public:
  using CalendarPtr = cache::CalendarCache::CalendarPtr;
  using Calendars = std::vector<CalendarPtr>;

  static CalendarPtr GetCalendar(int64_t id);  // null: none
  static Calendars GetAccountCalendars(int64_t account);
  static std::map<int64_t, Calendars> GetCalendarsByAccount();
  static Calendars GetAllCalendars();
  // A colour without alpha is made opaque. A calendar that is there stays as it is.
  static void AddCalendar(const ical::CalendarMetaPtr& calendar) { AddCalendars({calendar}); }
  static void AddCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);
  static void ResetCalendars(const std::vector<ical::CalendarMetaPtr>& calendars);
  static void RemoveCalendar(int64_t id);
  static void UpdateCalendar(const CalendarPtr& calendar);  // one that is not there is not added
};

// The mails exchanged with somebody. They lie in the second cache of found mails, so that a search can run meanwhile.
class CorrespondenceMailCacheUtil {
 public:
  static void AddMails(const cache::SearchResults& results);            // one that is there stays as it is
  static cache::SearchResultPtr FindMail(const entity::MailKey& mail);  // null: none
  static std::vector<entity::MailKey> CollectMailsInMailboxes(const std::set<std::string>& mailboxes);
  static void ClearMails();
};

}  // namespace ui
