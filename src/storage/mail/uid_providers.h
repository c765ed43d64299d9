#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "entity/mail_address.h"
#include "storage/base/table.h"

namespace storage {

class PopUidProvider {  // POP3
 public:
  PopUidProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool GetAllUids(std::unordered_set<std::string>* uids);
  // Received now, or when its mail was (ms) if the clock is behind that.
  bool InsertUid(const std::string& uid, int64_t mail_date);
  bool Insert(const std::set<std::string>& uids, int64_t received_time);  // seconds
  // Without a time; known ones keep theirs. with_mails: theirs are here now, so that damage may take them.
  bool InsertImported(const std::set<std::string>& uids, bool with_mails);
  bool Remove(const std::vector<std::string>& uids);
  bool Has(const std::string& uid);
  // Those with a time, and those whose mail was deleted here.
  bool FindReceived(const std::set<std::string>& uids, std::set<std::string>* received);
  // Of messages that came before that time (seconds), and of which no mail is here any more: the user has deleted them.
  // What an import brought along has no time, and is not among them. None while the clock is far ahead.
  bool GetUidsWithoutMail(int64_t before, std::set<std::string>* uids);
  bool ForgetTimes(const std::set<std::string>& uids);  // once the server has none of them; they stay known as deleted
  // After damage: their messages come again. Of the rest nobody can be sure, and the server, which may have the only
  // copy, is to keep it.
  bool ForgetLostMails();

 private:
  Connection2* const connection_;
  const std::unique_ptr<SchemaTable> table_;
};
PopUidProvider* GetPopUidProvider(int64_t account_id);

class RoravUidProvider {  // webmail
 public:
  RoravUidProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool Find(const std::set<std::string>& ids, std::set<std::string>* found);  // Uid or Emid
  bool GetIds(const std::string& id, std::set<std::string>* ids);             // both of the mail that has it as one
  bool Insert(const std::map<std::string, std::string>& emids_by_uid);
  bool Remove(const std::vector<std::string>& ids);  // Uid or Emid

 private:
  Connection2* const connection_;
  const std::unique_ptr<SchemaTable> table_;
  KeptStatement by_id_;
};
RoravUidProvider* GetRoravUidProvider(int64_t account_id);

}  // namespace storage
