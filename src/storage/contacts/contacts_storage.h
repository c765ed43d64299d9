#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/contact.h"
#include "platform/base/exit_manager.h"
#include "storage/base/single_thread_storage.h"

namespace storage {

class ContactExDataProvider;
class ContactExProvider;
class ContactViewProvider;
class LocalContactProvider;
class QunMemberProvider;
class QunProvider;
class RecentContactProvider;
class VCardSyncProvider;

// Owns contacts.db: cards as the servers have them, what was read from them, addresses collected from mail, and mail
// groups. QX_DB.
class ContactsStorage final : public SingleThreadStorage {
 public:
  static ContactsStorage* GetInstance();
  bool Initialize();
  void Close();

  // Null: not open.
  VCardSyncProvider* vcard_provider() const { return vcard_provider_.get(); }
  ContactExProvider* contact_ex_provider() const { return contact_ex_provider_.get(); }
  ContactExDataProvider* contact_ex_data_provider() const { return contact_ex_data_provider_.get(); }
  LocalContactProvider* local_contact_provider() const { return local_contact_provider_.get(); }
  RecentContactProvider* recent_contact_provider() const { return recent_contact_provider_.get(); }
  ContactViewProvider* contact_view_provider() const { return contact_view_provider_.get(); }
  QunProvider* qun_provider() const { return qun_provider_.get(); }
  QunMemberProvider* qun_member_provider() const { return qun_member_provider_.get(); }

  // Stores a card and what it says. One that cannot be read is kept as it is. CID 0: new, gets its id.
  bool SaveContact(entity::VCard* vcard, bool in_transaction);
  // Reads a stored card again. False, and nothing changes: it cannot be read, or is not stored.
  bool RebuildContact(entity::VCard* vcard);
  // Null: the card cannot be read. A group card makes the row's Type 3.
  std::unique_ptr<entity::ContactDetail> MakeContactDetail(entity::VCard* vcard) const;

  int64_t GetHighestAccountId();  // that anything here belongs to; 0: none

  // Each is one transaction.
  // A card that the server has is only marked until it is deleted there, unless `force`.
  bool DeleteContacts(const std::vector<int64_t>& cids, bool force);
  // Groups that also hold contacts of others stay, and belong to no account.
  bool DeleteAccountContacts(int64_t account_id);
  // Personal contacts stay and belong to no account.
  bool DetachAccounts(const std::set<int64_t>& account_ids);
  // Cards to be uploaded are then new ones for the server, others are fetched again.
  bool ClearEtags(const std::vector<int64_t>& cids);
  // The account gets another server. What that one lacks goes only when the user says so.
  bool LeaveServer(int64_t account_id);
  // All that belongs to one account belongs to the other, whose server may be another one, too.
  bool GiveTo(int64_t account_id, int64_t from);

 private:
  friend class platform::Lazy<ContactsStorage>;
  ContactsStorage();
  ~ContactsStorage();

  void GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) override;
  bool Upgrade20To30(int* version);
  bool Upgrade30To36(int* version);
  bool Upgrade36To442(int* version);
  bool InitializeProviders();
  void CloseProviders();
  bool DetachSharedGroups(int64_t account_id);
  bool DeleteContactRows(int64_t cid);
  bool WriteContactDetail(const entity::VCard& vcard, const entity::ContactDetail* detail);  // null: nothing to write

  std::string path_;
  std::unique_ptr<VCardSyncProvider> vcard_provider_;
  std::unique_ptr<ContactExProvider> contact_ex_provider_;
  std::unique_ptr<ContactExDataProvider> contact_ex_data_provider_;
  std::unique_ptr<LocalContactProvider> local_contact_provider_;
  std::unique_ptr<RecentContactProvider> recent_contact_provider_;
  std::unique_ptr<ContactViewProvider> contact_view_provider_;
  std::unique_ptr<QunProvider> qun_provider_;
  std::unique_ptr<QunMemberProvider> qun_member_provider_;
};

}  // namespace storage
