#pragma once

#include "shared/json.h"

namespace cache {

// Joins what two clients made of the same settings. `base` is what both had before; null: not known. Members and items
// of lists that only one of them has changed are as he made them; of two changes of one thing ours counts.
shared::Json MergeSettings(const shared::Json& base, const shared::Json& ours, const shared::Json& theirs);
// In a mail rule of `base` that the user has edited since: the timestamp which it has got by that.
inline constexpr char kEditedAt[] = "edited_at";
// Of `base`, what both still have. Joined with that as the base both keep what only one has deleted.
shared::Json KeepCommon(const shared::Json& base, const shared::Json& ours, const shared::Json& theirs);

}  // namespace cache
