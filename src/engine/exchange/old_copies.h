#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "engine/exchange/mail_finder.h"
#include "entity/mail_meta.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Some servers do not always tell that another device has moved a mail away, and here it would stand twice. So when a
// mail comes that is here already, its folders are listed, and the server is asked for the copies that are left: those
// that it says it does not have go, if it has shown another one. Whoever has a mail twice keeps both. UI thread.
class OldCopies {
 public:
  static OldCopies* Of(int64_t account);
  explicit OldCopies(int64_t account) : account_(account) {}

  // After each listing of a folder, with the mails that are new. What could not be asked before is asked now.
  void Look(const entity::MailMetas& come);

 private:
  struct Copies {
    std::set<std::string> asked;   // Message-IDs
    std::set<std::string> moving;  // of these: the user has moved a copy, whose id has yet to come
    std::vector<storage::ServerPlace> places;
  };
  // QX_DB. Of the mails with these Message-IDs that are here more than once; also of the last ones that came.
  static Copies FindCopies(int64_t account, std::set<std::string> message_ids, bool with_last);

  // The steps, in the order in which they run.
  void Begin();
  void DoFindCopies();
  void DoListFolders(std::set<std::string> folders);
  void DoAsk(const std::vector<storage::ServerPlace>& places);
  void DoRemove(const MailFinder::Answer& answer);
  void End(const shared::ErrorPtr& error);

  const int64_t account_;
  std::set<std::string> waiting_, checking_;  // Message-IDs
  std::set<std::string> later_;               // could not be settled: they wait for the next listing
  bool is_running_ = false, has_listed_ = false;
  bool has_last_ = false;  // the client may have ended before it could ask for them
  MailFinder finder_;
  platform::WeakBinder weak_;
};

}  // namespace qx
