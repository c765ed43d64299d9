#pragma once

#include <vector>

#include "shared/json.h"

namespace cache {

// Joins what two clients made of the same settings. `base` is what both had before; null: not known. Members and items
// of lists that only one of them has changed are as he made them; of two changes of one thing ours counts.
shared::Json MergeSettings(const shared::Json& base, const shared::Json& ours, const shared::Json& theirs);
// Of `base`, what both still have. Joined with that as the base both keep what only one has deleted.
shared::Json KeepCommon(const shared::Json& base, const shared::Json& ours, const shared::Json& theirs);
// `base` after an upload of `sent` whose answer was lost: what came from the server since shows which of it that has
// taken. What both sides had by then is none of the changes to be joined.
shared::Json AddTaken(const shared::Json& base, const shared::Json& sent, const shared::Json& theirs);
// Whether `theirs` was made by somebody who had our upload of `sent`, and not at the same time: it has a mail rule that
// we had made or edited since `before`.
bool HasSentRule(const shared::Json& before, const shared::Json& sent, const shared::Json& theirs);
// Of an account's mail rules: those that both sides had, or may have had, and that one of them lacks, were deleted
// there. Where `merged` has them all the same they are switched off: one that deletes mails must not come back unseen.
// False: there are none.
bool SwitchOffReturned(const std::vector<shared::Json>& common, const shared::Json& ours, const shared::Json& theirs,
                       shared::Json* merged);

}  // namespace cache
