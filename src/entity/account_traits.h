#pragma once

#include <span>

#include "entity/account.h"
#include "entity/mailbox.h"

namespace entity {

// What differs between the kinds of accounts, for whoever would otherwise ask which kind one is. Each field is a
// question; a kind says in account_traits.cpp where its answer is yes.
struct AccountTraits {
  const char* name = "Unknown";    // for the log
  const char* icon = "";           // of the provider, whatever the address; "": by the address
  const char* preload_off = "";    // the switch that ends fetching ahead what a list shows; "": there is none to do
  int largest_mail = 25;           // MB
  bool shares_login = false;       // with other addresses of the user
  bool has_earlier_files = false;  // of the earlier product: their mails may have come here

  // Folders of the server.
  std::span<const MailboxType> first_folders = {};  // known before it is asked
  bool keeps_folders = false;                       // else it has an inbox, and all folders are only here
  bool nests_folders = false;                       // one lies in another
  bool folder_ids_are_paths = false;                // with another name a folder has another id
  bool numbers_folders = false;                     // the ids are numbers, those of fixed folders their types
  bool lists_starred_folder = false;                // the starred mails are a folder like others
  bool folder_roles_are_chosen = false;             // the user may say which ones are for drafts and deleted mails

  // How its mails are known.
  bool keeps_ids = false;             // a mail has its id for ever, wherever it lies
  bool ids_count_per_folder = false;  // and only until the server rebuilds the folder (UIDVALIDITY)
  bool moves_change_ids = false;      // in another folder a mail has another id, and its old one is another mail's
  bool has_second_ids = false;        // beside the id, by which other lists know the mail
  bool remembers_past_ids = false;    // here, or mails that were deleted here would come again

  // How mails come.
  bool lists_whole_mails = false;      // with all that belongs to them
  bool fetches_parts = false;          // texts, pictures and files one by one, when they are wanted
  bool listing_tells_changes = false;  // also what others did to known mails
  bool tells_states_apart = false;     // read or unread is asked for behind a listing
  bool can_search = false;

  // What its server learns.
  bool learns_changes = false;   // what the user does to mails; else all that is only here
  bool learns_replies = false;   // which mails were answered, and does not know it by itself
  bool learns_spam = false;      // for a list of its own
  bool takes_messages = false;   // message files, into a folder
  bool frees_space = false;      // mails may leave it and stay here
  bool frees_old_mails = false;  // unasked, after the days that its settings name
  bool has_own_rules = false;    // so ours leave its mails alone

  // Writing.
  bool uploads_drafts = false;
  bool replaces_drafts = false;      // else each version is a mail of its own
  bool reuses_files = false;         // of the mails that it has, in an answer
  bool sends_at_time = false;        // it waits with a scheduled mail; else the client has to run then
  bool files_sent_mails = false;     // always
  bool may_file_sent_mails = false;  // some do, some do not
  bool recalls_mails = false;        // that were sent to others of the same provider
  bool keeps_sender_names = false;   // else the client has one for each account

  // What else the provider has for it.
  bool has_service_settings = false;
  bool collects_accounts = false;   // of other servers, into its inbox
  bool has_own_calendar = false;    // at a known address
  bool has_contact_server = false;  // of its own, which is to be searched for
  bool converts_texts = false;      // into UTF-8: there is no charset to choose
  bool adds_advertising = false;    // below the texts of mails
};
const AccountTraits& TraitsOf(AccountKind kind);

// The settings of the server that receives. Null: the account has none, or is of another kind.
const IMAPServerConfig* GetImapServer(const AccountConfig& config);
const POPServerConfig* GetPopServer(const AccountConfig& config);
const ActiveSyncServerConfig* GetActiveSyncServer(const AccountConfig& config);

}  // namespace entity
