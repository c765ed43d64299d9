#pragma once

#include <string>

namespace qx {

// Brings the settings of the client and of its accounts into step with the cloud account. First all that is new there
// is fetched and joined to what was changed here, then the changes go. UI thread.
class CloudSyncer {
 public:
  static void Run();   // a call during a run makes it run once more
  static void Stop();  // after a logout; what is still to come is dropped
};

// Everything that travels: settings, signatures, templates and the cloud account's address book.
class CloudSyncOccasion {
 public:
  // now: at once, and from then on every hour. Else in a while, once for all calls. Nothing without a login.
  static void SyncCloudContacts(bool now);
  // Whoever has sent or fetched a part of it. After a failure nothing else may tell that the cloud can be reached
  // again: everything is tried again soon, and then less and less often.
  static void DidRun(const std::string& part, bool complete);
  static void Stop();
};

}  // namespace qx
