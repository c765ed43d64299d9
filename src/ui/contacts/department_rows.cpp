/*
 * Makes the rows of the company address books for the group list and finds the contacts behind a
 * row. MakeCompanyGroups has CompanyRows build one block for each enterprise account, tells equal
 * names apart, sorts the blocks and joins them under one heading. GetDepartmentContacts goes back
 * from a row by its account and uid.
 */
#include "ui/contacts/department_rows.h"

#include <algorithm>
#include <map>
#include <set>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/drq_contacts_cache.h"
#include "model/lookup/contact_order.h"

namespace ui {
namespace {

// Filters its own copy of the list, so the cache stays as it is.
qx::ContactInfos GetCompanyContacts(int64_t account) {
  qx::ContactInfos contacts = cache::GetContactsCache()->GetContactsOfAccount(account);
  std::erase_if(contacts, [](const auto& one) { return one->contact.ContactType != entity::kEnterpriseContact; });
  return contacts;
}

// The constructor does all the work. Each department is followed directly by those below it, one
// level deeper, so the flat list can be read as a tree.
class CompanyRows {
 public:
  explicit CompanyRows(const entity::AccountMeta& account)
      : account_(account.id), book_(*cache::GetDRQContactsCache(account.id)) {
    for (const storage::DRQDepartment& one : book_.GetOrganization().departments)
      children_[one.parent_id].push_back(&one);
    const qx::ContactInfos contacts = GetCompanyContacts(account_);
    // Only the first address stands for a contact. One without addresses counts for the company
    // but for no department: of ten contacts with two such, the top row still says 10.
    for (const qx::ContactInfoPtr& one : contacts) {
      if (!one->emails.empty()) addresses_.insert(one->emails.front());
    }
    const std::string& name = book_.GetOrganization().name;
    // uid stays empty, which is how GetDepartmentContacts knows the row of the whole company.
    rows_.push_back({.kind = ContactGroupInfo::kDepartment,
                     .name = name.empty() ? account.email : name,
                     .count = static_cast<int>(contacts.size()),
                     .account = account_,
                     .has_children = !children_.empty()});
    Add(std::to_string(book_.GetOrganization().id), 1);
  }
  ContactGroupInfos& rows() { return rows_; }

 private:
  void Add(const std::string& parent, int depth) {
    // Taking the entry out also ends circles: if A is below B and B below A, the second visit
    // finds nothing. The extracted node keeps the vector alive while deeper calls change the map.
    const auto children = children_.extract(parent);  // each is there once, whatever a file says
    if (!children) return;
    for (const storage::DRQDepartment* one : children.mapped()) {
      const std::set<std::string>& members = book_.GetDepartmentMembers(one->id);
      const auto is_main = [this](const std::string& address) { return addresses_.contains(address); };
      // has_children must be read before the call of Add below, which takes the entry out. Members
      // count only if they are the main address of a contact: three members with two such give 2.
      rows_.push_back({.kind = ContactGroupInfo::kDepartment,
                       .uid = one->id,
                       .name = one->name,
                       .count = static_cast<int>(std::ranges::count_if(members, is_main)),
                       .account = account_,
                       .depth = depth,
                       .has_children = children_.contains(one->id)});
      Add(one->id, depth + 1);
    }
  }

  const int64_t account_;
  // children_ points into this book, so it must not change while the rows are built.
  const cache::DRQContactsCache& book_;
  std::map<std::string, std::vector<const storage::DRQDepartment*>> children_;  // by their parent
  std::set<std::string> addresses_;                                             // the main one of each contact
  ContactGroupInfos rows_;
};

}  // namespace

ContactGroupInfos MakeCompanyGroups() {
  std::vector<ContactGroupInfos> companies;
  std::map<std::string, int> names;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (!account->config.Enterprise) continue;
    companies.push_back(std::move(CompanyRows(account->meta).rows()));
    ++names[companies.back().front().name];
  }
  if (companies.empty()) return {};
  for (ContactGroupInfos& company : companies) {
    ContactGroupInfo& top = company.front();
    // The names are counted in full beforehand, so with two equal ones both get their address, not
    // just the second.
    if (names[top.name] > 1) top.name += "(" + cache::GetAccountMeta(top.account)->email + ")";
  }
  // Comes after the renaming, so that the added address takes part in the order. Whole blocks are
  // moved, which keeps departments with their company.
  std::ranges::stable_sort(companies, qx::CompareNames, [](const auto& company) { return company.front().name; });
  ContactGroupInfos groups = {{.kind = ContactGroupInfo::kCompanies, .name = "企业通讯录"}};
  for (const ContactGroupInfos& company : companies) groups.insert(groups.end(), company.begin(), company.end());
  return groups;
}

qx::ContactInfos GetDepartmentContacts(const ContactGroupInfo& department) {
  // The row of the company takes all its contacts, including those that are in no department.
  if (department.uid.empty()) return GetCompanyContacts(department.account);
  const cache::DRQContactsCache* const book = cache::GetDRQContactsCache(department.account);
  if (!book) return {};
  return cache::GetContactsCache()->GetEnterpriseContactViews(department.account,
                                                              book->GetDepartmentMembers(department.uid));
}

}  // namespace ui
