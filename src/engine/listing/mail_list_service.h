#pragma once

#include "model/lookup/flow_types.h"

namespace qx {

// Lists mails of the server, and of the store. filter: a MailFilter. UI thread.
void ListNewMails(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
                  ListMailCallback callback, ProgressCallback progress = {});
void ListOldMails(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
                  ListMailCallback callback, ProgressCallback progress = {});

// One page from the store, newest first. `before`: received date in ms, 0 from the newest.
void ListLocalMails(const entity::Mailbox& mailbox, int64_t before, int count, int filter, ListMailCallback callback);

}  // namespace qx
