#include "qx/util/listable_mailbox.h"

namespace qx {
namespace {

constexpr uint8_t kWebmail = 1, kPOP3 = 3;

}  // namespace

bool IsListableRemoteMailbox(const entity::Mailbox& mailbox) {
  switch (mailbox.SyncState) {
    case 1:
    case 2:
    case 4:
    case 6:
      return false;
  }
  if (mailbox.account_kind == kPOP3) return false;
  switch (mailbox.Type) {
    case 0:
    case -10:
    case -20:
    case -21:
    case -22:
      return false;
    case -5:
      return mailbox.account_kind == kWebmail;
  }
  return true;
}

bool CanListNewMails(const entity::Mailbox& mailbox) {
  constexpr int kInbox = 1;
  return mailbox.account_kind == kPOP3 ? mailbox.Type == kInbox : IsListableRemoteMailbox(mailbox);
}

}  // namespace qx
