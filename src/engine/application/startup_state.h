#pragma once

#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "platform/base/exit_manager.h"
#include "storage/base/damaged_databases.h"

namespace qx {

// An account of the user that could not be loaded. Its data stay as they are.
struct UnavailableAccount {
  std::string email, folder;
  bool folder_missing = false;  // perhaps its disk is not there today
  bool in_use = false;          // by another client
  bool is_later = false;        // a later version of the client has written it; else the data cannot be read
};

// What the start found out, for the first window. UI thread.
struct StartupState {
  static StartupState* GetInstance() { return platform::Lazy<StartupState>::Get(); }
  bool no_account = false;                  // none was loaded, nor imported since
  bool migration_pending = false;           // an import was interrupted
  bool contacts_need_repair = false;        // there are stored cards that were never made contacts
  bool first_run = false;                   // there was no application database
  bool migration_found_no_account = false;  // an import ended without any
  bool goes_without_import = false;         // that the program was started for
  std::vector<UnavailableAccount> unavailable_accounts;
  std::vector<entity::MailKey> interrupted_mails;           // the last run ended while it sent them
  std::vector<storage::DamagedDatabase> damaged_databases;  // put aside at this start: the user must be told
};

}  // namespace qx
