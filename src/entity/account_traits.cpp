/*
 * Holds one constant table of answers for each kind of account and hands it out by the number of
 * the kind. A field that a table leaves out keeps its default from AccountTraits, so a new trait
 * has that default everywhere until it is set here. The three server getters look at Type first
 * and return null for a record that belongs to another kind.
 */
#include "entity/account_traits.h"

#include <iterator>

namespace entity {
namespace {

// The tables hold only spans of these arrays, which therefore have to live as long as the program.
constexpr MailboxType kFoldersOfWebmail[] = {kInbox, kDrafts,         kSent,         kDeletedItems,
                                             kSpam,  kAdvertisements, kSubscriptions};
// INBOX is the one folder name that IMAP itself reserves; the others differ from server to server.
constexpr MailboxType kFoldersOfImap[] = {kInbox};
constexpr MailboxType kFoldersOfPop[] = {kInbox, kDrafts, kSent, kDeletedItems, kSpam};

constexpr AccountTraits kUnknown;

constexpr AccountTraits kTraitsOfWebmail = {
    .name = "RORAV",
    .preload_off = "no-rorav-preload",
    .largest_mail = 50,
    .shares_login = true,
    .has_earlier_files = true,
    .first_folders = kFoldersOfWebmail,
    .keeps_folders = true,
    .numbers_folders = true,
    .lists_starred_folder = true,
    .keeps_ids = true,
    .has_second_ids = true,
    .tells_states_apart = true,
    .can_search = true,
    .learns_changes = true,
    .learns_spam = true,
    .frees_space = true,
    .uploads_drafts = true,
    .replaces_drafts = true,
    .reuses_files = true,
    .sends_at_time = true,
    .files_sent_mails = true,
    .recalls_mails = true,
    .keeps_sender_names = true,
    .has_service_settings = true,
    .collects_accounts = true,
    .has_own_calendar = true,
    .converts_texts = true,
    .adds_advertising = true,
};

constexpr AccountTraits kTraitsOfImap = {
    .name = "IMAP",
    .preload_off = "no-imap-preload",
    .has_earlier_files = true,
    .first_folders = kFoldersOfImap,
    .keeps_folders = true,
    .nests_folders = true,
    .folder_ids_are_paths = true,
    .folder_roles_are_chosen = true,
    .ids_count_per_folder = true,
    .moves_change_ids = true,
    .fetches_parts = true,
    .can_search = true,
    .learns_changes = true,
    .learns_replies = true,
    .takes_messages = true,
    .frees_space = true,
    .frees_old_mails = true,
    .uploads_drafts = true,
    .may_file_sent_mails = true,
    .has_service_settings = true,
    .has_contact_server = true,
};

// keeps_folders and learns_changes stay false: the five folders above, and what the user does to
// mails, are only here.
constexpr AccountTraits kTraitsOfPop = {
    .name = "POP3",
    .has_earlier_files = true,
    .first_folders = kFoldersOfPop,
    .nests_folders = true,
    .numbers_folders = true,
    .keeps_ids = true,
    .remembers_past_ids = true,
    .lists_whole_mails = true,
    .listing_tells_changes = true,
    .frees_space = true,
    .frees_old_mails = true,
    .has_contact_server = true,
};

constexpr AccountTraits kTraitsOfActiveSync = {
    .name = "Exchange",
    .icon = "exchange",
    .preload_off = "no-exchange-preload",
    .keeps_folders = true,
    .nests_folders = true,
    .moves_change_ids = true,
    .listing_tells_changes = true,
    .learns_changes = true,
    .frees_space = true,
    .frees_old_mails = true,
    .has_own_rules = true,
    .files_sent_mails = true,
    .has_service_settings = true,
};

}  // namespace

const AccountTraits& TraitsOf(AccountKind kind) {
  // The index is the number of the AccountKind, so the pointers have to stand in the order of its
  // values, and a new kind needs its table at the matching place.
  static constexpr const AccountTraits* kTraits[] = {&kUnknown, &kTraitsOfWebmail, &kTraitsOfImap, &kTraitsOfPop,
                                                     &kTraitsOfActiveSync};
  // A number past the end gets the entry of kNoAccountKind instead of a read beyond the array.
  return *kTraits[kind < std::size(kTraits) ? kind : kNoAccountKind];
}

const IMAPServerConfig* GetImapServer(const AccountConfig& config) {
  // The caller does not own the record: the pointer lasts only while an AccountConfig or another
  // owner holds it.
  return config.Type == kImap ? config.IMAPServerConfig.get() : nullptr;
}

const POPServerConfig* GetPopServer(const AccountConfig& config) {
  return config.Type == kPop ? config.POPServerConfig.get() : nullptr;
}

const ActiveSyncServerConfig* GetActiveSyncServer(const AccountConfig& config) {
  return config.Type == kActiveSync ? config.ActiveSyncServerConfig.get() : nullptr;
}

}  // namespace entity
