#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace storage {

class Connection2;
class VCardBaseTable;
class VCardTable;

class VCardSyncProvider {  // table VCard
 public:
  explicit VCardSyncProvider(Connection2* connection);
  ~VCardSyncProvider();
  bool Initialize();
  bool GetVCard(int64_t cid, entity::VCard* vcard);  // not one that was deleted here; false: none
  // enterprise: only such ones, else personal ones and groups. Without status: all. Without text: Raw stays empty.
  bool GetVCardsOfAccount(int64_t account_id, bool enterprise, std::optional<entity::CardStatus> status, bool with_text,
                          std::vector<entity::VCard>* vcards);
  bool GetUnprocessedRows(std::vector<entity::VCardPtr>* vcards);  // personal ones, ProcessFlag 0
  bool HasUnprocessedRows();
  // CID 0: new, sets it; else updates the row. One that was in step remembers its text when it is edited.
  bool Save(entity::VCard* vcard);
  // What the server has had from here of a card that was edited, or may have had: its text before, and each that was
  // sent since, one behind the other (vcard::MergeEdits). "": not known, or in step.
  std::string GetBase(int64_t cid);
  bool SetBase(int64_t cid, const std::string& text);
  // Before an upload, so that a lost answer leaves no doubt: where it goes, and what. False: the user has just deleted
  // it.
  bool WillUpload(const entity::VCard& card);
  bool GetEtag(int64_t cid, std::string* etag);
  bool SetEtag(int64_t cid, const std::string& etag);
  bool SetStatus(int64_t cid, entity::CardStatus status);
  bool SetProcessed(int64_t cid);
  bool DeleteByCid(int64_t cid);
  bool DeleteByAccount(int64_t account_id);
  // Personal cards belong to no account from now on, whose server has yet to get them.
  bool DetachAccounts(const std::set<int64_t>& account_ids);

 private:
  bool KeepBase(const entity::VCard& card);
  bool DeleteBases(int64_t account_id);

  Connection2* const connection_;
  const std::unique_ptr<VCardTable> table_;
  const std::unique_ptr<VCardBaseTable> bases_;
};

}  // namespace storage
