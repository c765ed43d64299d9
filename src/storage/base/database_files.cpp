/*
 * Gives the fixed file name of a kind of database. A value outside the enum, as a cast from a
 * number can make, falls through the switch and yields "".
 */
#include "storage/base/database_files.h"

namespace storage {

std::string GetDatabaseFileName(Database kind) {
  switch (kind) {
    case Database::kApp:
      return "app.db";
    case Database::kMail:
      return "mail.db";
    case Database::kContent:
      return "content.db";
    case Database::kSearch:
      return "search.db";
    case Database::kCalendar:
      return "calendar.db";
    case Database::kContacts:
      return "contacts.db";
  }
  return {};
}

}  // namespace storage
