#pragma once

// A deleted account is only marked; the cleaners take its files later. Its folder may be any folder of the user, so
// account_files.h deletes by name: a new kind of file in an account's folder needs a line there. A new folder that the
// client empties needs one in IsInThrowawayFolder, so that no account is imported from it.

#include <cstdint>
#include <string>

// What tidies up in the background. Whatever one of them cannot delete, or is interrupted at, waits for the next start.
namespace storage {

// Deletes the files of the accounts that were deleted, and then their rows. UI thread.
void RunAccountCleaner(int64_t delay_ms);

// Notes at once which mails lie in each account's temporary mailbox, and recycles those, and no later ones, after the
// delay. Any thread.
void RunMailboxCleaner(int64_t delay_ms);

// The client's temporary folder begins each run empty: the first moves what it holds aside, before anybody uses it
// (QX_DB, with app.db open); the second deletes that (any thread).
void MoveTmpFolderAside();
void RunTmpFolderCleaner(int64_t delay_ms);

// Whether the folder lies where the client throws things away, as an archive does that was unpacked beside an opened
// attachment. No account can live there. QX_DB.
bool IsInThrowawayFolder(const std::string& folder);

}  // namespace storage
