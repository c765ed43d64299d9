#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "entity/contact.h"
#include "entity/search_hit.h"

namespace storage {

class Connection2;
class ContactAddressTable;

class ContactAddressProvider {  // LocalContact, RecentContact
 public:
  explicit ContactAddressProvider(Connection2* connection);
  virtual ~ContactAddressProvider();
  virtual bool Initialize() = 0;
  void Close();
  bool ReadAll(std::vector<entity::ContactAddress>* addresses);
  bool GetNewest(int limit, std::vector<entity::ContactAddress>* addresses);
  // Name, initials or pinyin contain the text, or the address begins with it; newest first.
  bool MatchContacts(const std::string& text, std::vector<qx::MatchContactResult>* addresses);
  // A positive LocalId replaces that row. Without one a row of the same account, address and name gets the later date,
  // or `used_at`.
  bool InsertAll(const std::vector<entity::ContactAddress>& addresses, std::optional<int64_t> used_at = std::nullopt);
  bool KeepNewest(int count);
  bool Delete(const std::string& email, std::optional<int64_t> account_id);
  bool DeleteByAccount(int64_t account_id);

 protected:
  bool OpenTable(std::unique_ptr<ContactAddressTable> table);
  Connection2* connection() const { return connection_; }

 private:
  Connection2* const connection_;
  std::unique_ptr<ContactAddressTable> table_;  // null: not open; then every call answers false
};
class LocalContactProvider final : public ContactAddressProvider {  // collected from mail
 public:
  using ContactAddressProvider::ContactAddressProvider;
  bool Initialize() override;
};
class RecentContactProvider final : public ContactAddressProvider {  // written to lately
 public:
  using ContactAddressProvider::ContactAddressProvider;
  bool Initialize() override;
};
// The newest rows of RecentContact.
bool QueryRecentContacts(int limit, std::vector<qx::MatchContactResult>* addresses);

}  // namespace storage
