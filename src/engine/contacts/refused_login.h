#pragma once

#include <cstdint>

namespace qx {

enum class DavService { kCalendars, kContacts };

// A server that was found by the address alone, and does not take the account's login. Many have their calendars and
// contacts elsewhere, under another password; asked at each start, such a server would take us for an intruder. UI
// thread.
void NoteRefusal(int64_t account, DavService service);
bool IsRefused(int64_t account, DavService service);  // lately: it may open one day
void ForgetRefusals(int64_t account);                 // there is a new login, or the user wants it

}  // namespace qx
