#pragma once

#include <functional>
#include <string>
#include <vector>

namespace storage {

// What the user must be told about a database that cannot be read as a whole.
struct DamagedDatabase {
  std::string name;     // "app.db" …; the whole path of one that the next start will see to
  std::string kept_as;  // where the old file lies, since a new one has its place; "": it is still there
};

// Any thread.
void NoteDamagedDatabase(DamagedDatabase database);
std::vector<DamagedDatabase> TakeDamagedDatabases();  // those noted since the last call
// Called with each that is noted from now on, on the thread that met it, and at once when some wait to be taken.
void WatchDamagedDatabases(std::function<void()> on_noted);

// A mark beside a database whose damage showed while it was in use: the next start rescues what can be read.
void MarkForRescue(const std::string& path);
bool IsMarkedForRescue(const std::string& path);
void RemoveRescueMark(const std::string& path);

// A later version of the client has written it, and this one leaves it as it is.
void NoteLaterDatabase(const std::string& path);
bool HoldsLaterDatabase(const std::string& folder);  // as far as somebody has tried to open it

}  // namespace storage
