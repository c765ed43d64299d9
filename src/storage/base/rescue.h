#pragma once

#include <string>

namespace storage {

// Reads every page of a database that nobody has open. One that is damaged is put aside, and a new one made of the rows
// that can still be read; when none can, none is made. Whatever else is wrong shows when the database is opened. False:
// the new one cannot be written, as on a full disk. Then nothing is lost yet, as long as nobody opens the path.
struct RescueOptions {
  bool damage_has_shown = false;  // it may also be an index that does not fit its table, which takes longer to find
  bool leave_unreadable = false;  // a file of which nothing can be read stays in its place
};
bool RescueIfDamaged(const std::string& path, const RescueOptions& options);

}  // namespace storage
