#pragma once

#include <cstdint>

namespace qx {

// A removed account was added again with another kind of server: POP3 in place of IMAP, or the other way round. What is
// kept of it here may be nowhere else. So the mails that the new server has not come along, into folders that are only
// here, and then the old data go. Of webmail nobody knows when all that it has is here: with that they stay where they
// are. UI thread.
void TakeOverKeptMails(int64_t removed, int64_t account);
void GoOnWithKeptMails(int64_t account);  // which the end of the last run has cut off

}  // namespace qx
