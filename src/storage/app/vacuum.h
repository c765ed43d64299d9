#pragma once

#include <cstdint>
#include <string_view>

#include "storage/base/database_files.h"

// Gives the room of deleted data back to the disk; what the databases hold stays. It opens the files by itself, so no
// storage may have them open: this is a start of its own. Blocks for long.
//
// A file that is not there counts as done. False: one could not be compacted, or app.db does not tell where the
// accounts are; those before it stay compacted.
namespace storage {

bool VacuumAll();
bool VacuumKind(Database kind);  // of all accounts but the deleted ones
bool VacuumAccount(int64_t account_id);
// As a command line asks. 0: all; 1: `value` is the id of an account; 2: it is the number of a Database.
bool VacuumAsRequested(int type, std::string_view value);
// Any thread: what was requested last fails soon. The file at which it was stays as it is.
void InterruptVacuum();

}  // namespace storage
