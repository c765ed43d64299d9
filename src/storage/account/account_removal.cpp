#include "storage/account/account_removal.h"

#include "entity/account_state.h"
#include "platform/base/log.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace storage {

// The account's own row changes last: whoever is interrupted finds the account again and can remove it once more.
bool LogicallyDeleteAccount(int64_t account_id, bool delete_data) {
  MainStorage* main = MainStorage::GetInstance();
  if (!delete_data) {
    AccountConfigProvider* const config = GetAccountConfigProvider(account_id);
    return (!config || config->ForgetLogin()) && main->DeactivateAccount(account_id);
  }
  entity::AccountMeta account;
  account.id = account_id;
  AccountMetaProvider* rows = main->account_meta_provider();
  if (!rows || !rows->ReadById(&account) || account.valid == entity::kAccountDeleted) return false;
  if (!ContactsStorage::GetInstance()->DeleteAccountContacts(account_id)) {
    LOG(ERROR) << "Clean contacts failed. account=" << account_id;
    return false;
  }
  CalendarProvider* calendars = GetCalendarProvider();
  return calendars && calendars->DeleteAccountCalendars(account_id) && main->DeleteAccount(account_id);
}

}  // namespace storage
