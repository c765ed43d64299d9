#pragma once

#include "ui/contacts/group_list.h"

namespace ui {

// The companies of the user's accounts, each followed by its departments, below a heading. None without such accounts.
ContactGroupInfos MakeCompanyGroups();
// Who works there. A department has its own people, the company everybody.
qx::ContactInfos GetDepartmentContacts(const ContactGroupInfo& department);

// People of a company, whose cards are not the user's.
inline bool IsOfCompany(const qx::ContactInfos& contacts) {
  return !contacts.empty() && contacts.front()->contact.ContactType == entity::kEnterpriseContact;
}

}  // namespace ui
