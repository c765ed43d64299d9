/*
 * Parses a file on the QX_FILE thread and picks one window for what it holds. OpenDataFile posts
 * ReadDataFile, whose finished DataFile comes back as a shared const object to the callback
 * `open`. That callback tests in a fixed order: mail, invitation, one event, one contact, several
 * contacts, and last an error tip. Mails and invitations leave through `otherwise`, an invitation
 * with the account that FindGuest picks.
 */
#include "ui/application/data_file.h"

#include "engine/contacts/address_books.h"
#include "engine/contacts/contact_files.h"
#include "engine/fetching/external_mail_service.h"
#include "entity/ical.h"
#include "entity/login_address.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/contacts/contact_edit_view.h"
#include "ui/contacts/contact_import_window.h"
#include "ui/contacts/contact_window.h"
#include "ui/fields/calendar_util.h"
#include "ui/toast/error_tips.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// The kind decides which of the two others is filled; for a mail both stay empty.
struct DataFile {
  qx::FileKind kind = qx::FileKind::kMail;
  ical::Calendar calendar;
  std::vector<entity::ContactDetail> contacts;
};

// QX_FILE.
std::shared_ptr<const DataFile> ReadDataFile(const std::string& path) {
  constexpr int64_t kLargest = 64 << 20;
  const auto file = std::make_shared<DataFile>();
  file->kind = qx::GetKindOfFile(path);
  if (file->kind == qx::FileKind::kMail) return file;
  // A failed read goes on as empty text and is not reported here: OpenDataFile judges by what was
  // parsed.
  const std::string text = platform::ReadFile(path, kLargest).value_or("");
  if (file->kind == qx::FileKind::kCalendar) file->calendar.Parse(text);
  // False sorts before true, so the series (RecurrenceID 0) comes first and its changed
  // occurrences keep their order: 5, 0, 7 becomes 0, 5, 7. IsOneEvent and OfferEvent rely on this.
  std::ranges::stable_sort(file->calendar.events, {}, [](const ical::EventPtr& one) { return one->RecurrenceID != 0; });
  if (file->kind == qx::FileKind::kContacts) file->contacts = qx::ReadContactCards(text).contacts;
  return file;
}

// A series, and then its changed occurrences, are one event. Without the series each of them is one.
bool IsOneEvent(const std::vector<ical::EventPtr>& events) {
  // A single event passes even if it is a changed occurrence without its series.
  if (events.size() < 2) return !events.empty();
  return events.front()->IsRecurring() && std::ranges::all_of(events, [&](const ical::EventPtr& event) {
           return event->Uid == events.front()->Uid && (event == events.front() || event->RecurrenceID != 0);
         });
}

// As a new one of the user's own: nobody is invited when he keeps it.
ical::Event MakeOwn(const ical::EventPtr& found) {
  // Fields that are not named here, such as Uid, keep their defaults.
  return {.Summary = found->Summary,
          .Location = found->Location,
          .Description = found->Description,
          .Status = found->Status,
          .DTStart = found->DTStart,
          .DTEnd = found->GetEndTime(),
          .RecurrenceID = found->RecurrenceID,
          .and_following = found->and_following,
          .AllDay = found->AllDay,
          .TransparentType = found->TransparentType,
          .TimeZone = found->TimeZone,
          .RRule = found->RRule,
          .RDate = found->RDate,
          .ExDate = found->ExDate,
          .alarms = found->alarms};
}

// Needs at least one event. The first becomes the event of the form, the others its changes: three
// found give one event and two changes.
void OfferEvent(const std::vector<ical::EventPtr>& found) {
  std::vector<ical::Event> changed;
  std::ranges::transform(found, std::back_inserter(changed), MakeOwn);
  ical::Event event = std::move(changed.front());
  changed.erase(changed.begin());
  event.RecurrenceID = 0;  // its series may be missing
  event.and_following = false;
  event.CalendarId = CalendarUtil::GetCalendarForNewEvents();
  ShowEventEditWindow(event, 0, 0, changed);
}

void OfferContact(int64_t account, const entity::ContactDetail& contact) {
  UnsavedContact card{.contact = {.CID = -1, .AccountId = qx::GetBookForNewContact(account)}};
  vcard::WriteVCard(contact, &card.card);
  ShowUnsavedContact(card);
}

// Who is invited answers; else the account whose mails are shown.
int64_t FindGuest(int64_t shown, const ical::Event& event) {
  // A null account counts as not invited.
  const auto is_invited = [&](const cache::AccountInfoPtr& account) {
    return account && std::ranges::any_of(entity::GetOwnAddresses(account->config), [&](const std::string& address) {
             return event.GetAttendeeStatus(address) != ical::kNotInvited;
           });
  };
  // Asked first, so the shown account wins when several of the user's accounts are invited.
  if (is_invited(cache::GetAccount(shown))) return shown;
  const std::vector<cache::AccountInfoPtr> accounts = cache::GetAccounts();
  const auto guest = std::ranges::find_if(accounts, is_invited);
  return guest == accounts.end() ? shown : (*guest)->meta.id;
}

}  // namespace

void OpenDataFile(int64_t account, const std::string& path, std::function<void(int64_t account)> otherwise) {
  const auto open = [=](const std::shared_ptr<const DataFile>& file) {
    const std::vector<ical::EventPtr>& events = file->calendar.events;
    if (file->kind == qx::FileKind::kMail) return otherwise(account);
    // Must come before IsOneEvent, or an invitation to one event would be offered as the user's
    // own.
    if (file->calendar.method != ical::kNoMethod && !events.empty()) {
      return otherwise(FindGuest(account, *events.front()));
    }
    if (IsOneEvent(events)) return OfferEvent(events);
    if (file->contacts.size() == 1) return OfferContact(account, file->contacts.front());
    // The window gets the path, not the contacts parsed here.
    if (file->contacts.size() > 1) return ShowContactImportWindow(GetMainWindowHWND(), ContactFileKind::kVCard, {path});
    // No contacts are left at this point. Without events nothing could be read; with events they
    // are separate ones, such as two with different Uids.
    ShowErrorTips(false, events.empty() ? "STRID_MAIN_FILE_UNREADABLE" : "STRID_CAL_FILE_OF_SEVERAL");
  };
  shared::PostTaskForResult(shared::QX_FILE, std::bind_front(ReadDataFile, path), open);
}

}  // namespace ui
