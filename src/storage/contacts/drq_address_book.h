#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace storage {

struct DRQDepartment {
  std::string id, parent_id, name;
};
struct DRQOrganisation {
  int32_t id = 0;
  std::string name, domain, etag;
  std::vector<DRQDepartment> departments;
};
struct DRQCard {
  std::string email, department_id;
};

// Gets what the file holds, in this order of kinds.
class DRQAddressBookVistor {
 public:
  virtual ~DRQAddressBookVistor() = default;
  virtual void OnHeader(int version, int organisation, int cards, int64_t time) = 0;
  virtual void OnCard(const DRQCard& card) = 0;
  virtual void OnLiteCard(const DRQCard& card) = 0;  // somebody without a card of their own
  virtual void OnOrganisation(const DRQOrganisation& organisation) = 0;
};

// False: unreadable; the visitor has been told nothing.
bool ReadDRQAddressBook(const std::string& path, DRQAddressBookVistor* visitor);
bool WriteDRQAddressBook(const std::string& path, int64_t time, const std::vector<DRQCard>& cards,
                         const std::vector<DRQCard>& lite_cards, const DRQOrganisation& organisation);

}  // namespace storage
