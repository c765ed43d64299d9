/*
 * Gives windows access to the cached folders and calendars. The folder functions look one up or
 * sort a list by type; the calendar functions work on the one calendar cache. Lists by account are
 * not kept but grouped anew from all calendars at each call.
 */
#include "ui/utils/cache_util.h"

#include <algorithm>
#include <climits>

#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_types.h"

namespace ui {

std::optional<bool> IsSpecialSyncStateMailbox(int64_t account, const std::string& mailbox) {
  const cache::MailboxCache* const mailboxes = cache::GetMailboxCache(account);
  // An account without a cache gives an empty Mailbox, so the one test of Id covers it as well as
  // an unknown folder.
  const entity::Mailbox found = mailboxes ? mailboxes->GetMailbox(mailbox) : entity::Mailbox();
  if (found.Id.empty()) return std::nullopt;
  return found.SyncState == entity::kNotOnServer || found.SyncState == entity::kAwaitsServerId;
}

void SortMailboxesByTypeOrder(entity::Mailboxes* mailboxes) {
  std::ranges::stable_sort(*mailboxes, {}, [](const entity::Mailbox& mailbox) {
    const int position = qx::GetMailboxTypePosition(mailbox.Type);
    // Types without a position go to the end instead of the front: positions 2, -1, 0 are sorted
    // as 0, 2, -1.
    return position < 0 ? INT_MAX : position;
  });
}

entity::Mailboxes GetSortedMailboxes(int64_t account) {
  entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  SortMailboxesByTypeOrder(&mailboxes);
  return mailboxes;
}

CalendarCacheUtil::CalendarPtr CalendarCacheUtil::GetCalendar(int64_t id) {
  return cache::GetCalendarCache()->GetCalendar(id);
}

CalendarCacheUtil::Calendars CalendarCacheUtil::GetAccountCalendars(int64_t account) {
  // For an account without calendars the [] adds an empty list, but only to the temporary map.
  return GetCalendarsByAccount()[account];
}

std::map<int64_t, CalendarCacheUtil::Calendars> CalendarCacheUtil::GetCalendarsByAccount() {
  std::map<int64_t, Calendars> calendars;
  for (const CalendarPtr& calendar : GetAllCalendars()) calendars[calendar->AccountId].push_back(calendar);
  return calendars;
}

CalendarCacheUtil::Calendars CalendarCacheUtil::GetAllCalendars() {
  return cache::GetCalendarCache()->GetAllCalendars();
}

void CalendarCacheUtil::AddCalendars(const std::vector<ical::CalendarMetaPtr>& calendars) {
  constexpr uint32_t kAlpha = 0xFF000000;
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    // Only an alpha of zero is replaced: 0x003366CC becomes 0xFF3366CC, while 0x803366CC stays
    // translucent. The calendar is changed in place, so the caller's object changes too.
    if ((calendar->Color & kAlpha) == 0) calendar->Color |= kAlpha;
  }
  cache::GetCalendarCache()->AddCalendars(calendars);
}

void CalendarCacheUtil::ResetCalendars(const std::vector<ical::CalendarMetaPtr>& calendars) {
  // Must come first: adding leaves calendars that are already there as they are, so old entries
  // would survive.
  cache::GetCalendarCache()->Clear();
  AddCalendars(calendars);
}

void CalendarCacheUtil::RemoveCalendar(int64_t id) {
  cache::GetCalendarCache()->RemoveCalendar(id);
}

void CalendarCacheUtil::UpdateCalendar(const CalendarPtr& calendar) {
  cache::GetCalendarCache()->UpdateCalendar(calendar);
}

}  // namespace ui
