/*
 * Names the kinds of databases and their files.
 */
#pragma once

#include <string>

namespace storage {

// The order counts: VacuumAsRequested takes these as numbers, and VacuumKind checks the range from
// first to last.
enum class Database { kApp, kMail, kContent, kSearch, kCalendar, kContacts };

// "app.db", "mail.db" …
std::string GetDatabaseFileName(Database kind);

}  // namespace storage
