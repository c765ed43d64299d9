/*
 * Looks up folder types in one constant table that gives both the text id and, by the order of its
 * entries, the position in lists. Moving an entry therefore changes where its folder is shown.
 */
#include "model/lookup/mailbox_types.h"

#include <algorithm>
#include <iterator>

namespace qx {
namespace {

struct MailboxType {
  int type;
  std::string_view text_id;
};
// In the order in which they are shown; the last two have no place in it.
constexpr MailboxType kTypes[] = {
    {1, "STRID_MAILBOX_INBOX"},      {-5, "STRID_MAILBOX_FLAG"}, {2, "STRID_MAILBOX_DRAFT"},
    {-10, "STRID_MAILBOX_OUTBOX"},   {3, "STRID_MAILBOX_SENT"},  {20, ""},
    {18, "STRID_MAILBOX_SUBSCRIBE"}, {7, "STRID_MAILBOX_AD"},    {5, "STRID_MAILBOX_SPAM"},
    {4, "STRID_MAILBOX_DELETED"},    {6, "STRID_MAILBOX_VIRUS"}, {15, "STRID_MAILBOX_POPDELETED"},
};
// The number of leading entries that have a position; it must be adapted when an entry is added
// before the last two.
constexpr int kShown = 10;

// Null for a type that is not in the table; both functions below turn that into their own default.
const MailboxType* Find(int type) {
  const auto found = std::ranges::find(kTypes, type, &MailboxType::type);
  return found == std::end(kTypes) ? nullptr : found;
}

}  // namespace

std::string_view GetMailboxTypeTextId(int type) {
  const MailboxType* found = Find(type);
  return found ? found->text_id : "";
}

int GetMailboxTypePosition(int type) {
  const MailboxType* found = Find(type);
  // The distance from the start of the table is the position: type 1 gives 0 and type 4 gives 9,
  // while type 6 at index 10 gives -1.
  return found && found - kTypes < kShown ? found - kTypes : -1;
}

}  // namespace qx
