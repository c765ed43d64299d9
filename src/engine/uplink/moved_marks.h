#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// When the user marks a mail that another device has just moved, its server finds nothing to mark, and most do not say
// so. The copy in the other folder gets the mark then. So a mark has arrived only when its folder, listed later, still
// has the mail; or at once where the server tells. Then it is forgotten: another device may take it back. One for each
// account; UI thread.
class MovedMarks {
 public:
  static MovedMarks* Of(int64_t account);
  explicit MovedMarks(int64_t account) : account_(account) {}

  void DidReplay(const std::vector<entity::SyncInfo>& changes);  // the server may not have found the mails
  // What listings find: mails that have left their folder, those that are new, and the rest. begun: ticks.
  void DidLeave(const entity::MailMetas& mails);
  void DidCome(const entity::MailMetas& mails);  // when lists have been told of them
  void DidList(const std::string& mailbox, int64_t begun);

 private:
  struct Mark {
    std::string mailbox;
    entity::SyncType type = {};
    int64_t time = 0;
  };
  struct Left {
    entity::MailMetaPtr mail;
    std::set<entity::SyncType> marks;
    int64_t time = 0;
  };
  struct Come {
    entity::MailMetaPtr mail;
    int64_t time = 0;
  };
  void ForgetOld();
  void GiveMarks();

  const int64_t account_;
  std::multimap<int64_t, Mark> marks_;     // by mail
  std::multimap<std::string, Left> left_;  // by Message-ID
  std::multimap<std::string, Come> come_;  // likewise
};

}  // namespace qx
