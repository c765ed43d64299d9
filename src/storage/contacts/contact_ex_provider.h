#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;
class ContactExDataTable;
class ContactExTable;

class ContactExProvider {  // table ContactEx; reads ContactExData for names and addresses
 public:
  explicit ContactExProvider(Connection2* connection);
  ~ContactExProvider();
  bool Initialize();
  bool GetByCid(int64_t cid, entity::ContactEx* contact);  // false: none
  bool GetContactsByType(int type, std::vector<entity::ContactEx>* contacts);
  bool GetAllContacts(std::vector<entity::ContactEx>* contacts);                 // types 1 and 2
  bool GetUidPairs(std::vector<std::pair<int64_t, std::string>>* cid_and_uid);   // every contact
  bool GetUidsByType(bool groups, std::map<int64_t, std::string>* uids_by_cid);  // type 3, or the rest
  // Whose address books have personal contacts with these UIDs.
  bool GetAccountsByUids(const std::set<std::string>& uids, std::set<int64_t>* account_ids);
  bool GetContactEmails(std::vector<std::pair<int64_t, std::string>>* cid_and_email);  // types 1, 2
  bool GetEmailsByCid(int64_t cid, std::vector<std::string>* emails);
  // The names, newest first; limit 0: all.
  bool MatchContacts(const std::string& text, bool groups, int limit, std::vector<entity::ContactExData>* names);
  bool SpellNames();  // Latin ones that former versions have stored, so that "jurgen" finds Jürgen
  bool Insert(entity::ContactEx* contact);
  bool DeleteByCid(int64_t cid);
  bool DeleteByAccount(int64_t account_id);
  bool DetachAccounts(const std::set<int64_t>& account_ids);  // personal ones belong to no account from now on

 private:
  Connection2* const connection_;
  const std::unique_ptr<ContactExTable> table_;
  const std::unique_ptr<ContactExDataTable> values_;
};
class ContactExDataProvider {  // table ContactExData
 public:
  explicit ContactExDataProvider(Connection2* connection);
  ~ContactExDataProvider();
  bool Initialize();
  bool GetByCid(int64_t cid, std::vector<entity::ContactExData>* values);
  bool GetByCids(const std::set<int64_t>& cids, const std::set<int>& mime_ids,
                 std::vector<entity::ContactExData>* values);
  bool Insert(const std::vector<entity::ContactExData>& values);
  bool DeleteByCid(int64_t cid);
  bool DeleteByAccount(int64_t account_id);
  bool DetachAccounts(const std::set<int64_t>& account_ids);  // as above

 private:
  Connection2* const connection_;
  const std::unique_ptr<ContactExDataTable> table_;
};

}  // namespace storage
