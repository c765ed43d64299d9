#pragma once

// A mail that the user sends stands in the outbox (storage/mail/outgoing_mail.h) until the server has taken it. That is
// written down first of all, in one small write on QX_DB; then the mail is filed, with all that hangs on it, now or at
// the next start. So a client that ends at any moment loses no mail and sends none again by itself. Of a mail that goes
// to each recipient separately it is written down who has it (protocol/smtp/reached_recipients.h). When the answer was
// lost, the client looks among the sent ones before it says anything (SendMailFlowScheduler), and before it sends the
// mail again (SettleDoubt); a failed one is settled as soon as its copy is seen (SentAutoSaveManager). While the
// disk is full, the mail that is being sent waits, and all behind it. Its draft is hidden meanwhile, and comes back
// when the mail fails or is taken out of the outbox. A failed mail stays beside its draft, because it may hold text
// that the draft lacks. What failed for want of network, server or login leaves as soon as that is back, unless the
// user cancels it (ui/sending/waiting_mails.h); all others wait for him.

#include <cstdint>
#include <string>

#include "entity/send_state.h"
#include "storage/mail/outgoing_mail.h"

namespace storage {

// What becomes of a mail in the outbox. Its send state: 1 queued or being sent, 2 failed, 0 sent, but not yet filed.
// QX_DB.

// Before it is sent. sent_id: by which its copies are recognised on the server, "" for none. False: it is not there to
// be sent, because the user took it back or it has been sent.
bool BeginSending(AccountStorage* storage, int64_t mail_id, const std::string& sent_id);
// It stands there, neither sent nor failed.
bool IsQueued(AccountStorage* storage, int64_t mail_id);
// At once when the server has taken it, in one small write: whatever happens then, nobody sends it again. False: it
// could not be written, and has to be tried again.
bool RecordSent(AccountStorage* storage, int64_t mail_id);
// The folder of sent mail has a copy of the server's own: whatever became of its answer, it has taken the mail.
bool HasServerCopy(AccountStorage* storage, const entity::MailMeta& mail);
// Whether these are one mail's files, by what the list of them says; several mails may have one subject.
bool HaveSameFiles(const std::vector<entity::MailAttachmentPtr>& some,
                   const std::vector<entity::MailAttachmentPtr>& others);
// It has failed, but for all that was known then the server may have it.
bool MayHaveArrived(AccountStorage* storage, int64_t mail_id);
// Records those of the failed mails as sent of which that is so, and tells which. `listed`: what the server has just
// told of; a mail that it has put together from its parts has another message id there.
std::vector<int64_t> RecordTakenMails(AccountStorage* storage, const entity::MailMetas& listed);
// Mails that uploads of this draft have left in its folder, though their answers were lost: a webmail server makes a
// new one each time. The first is for before each of them: the draft may be changed until its copy is looked for.
bool NoteDraftUpload(AccountStorage* storage, const entity::Mail& draft);
std::vector<int64_t> FindDraftCopies(AccountStorage* storage, const entity::MailMeta& draft);
// Moves the mails that were sent into the folder of sent mail, marks what they answer or forward, and deletes their
// drafts. False: one is still there. That is so as long as the account has no such folder.
bool FileSentMails(AccountStorage* storage, MailChanges* changes);
// Sent mails that the account's server may lack, and that nobody is bringing there. The second queues them to be
// uploaded.
std::vector<int64_t> FindUnsavedSentMails(AccountStorage* storage);
bool QueueUnsavedSentMails(AccountStorage* storage, MailChanges* changes);
// What was sent answers this mail (type 1) or forwards it (2).
bool MarkReferencedMail(AccountStorage* storage, int64_t type, int64_t mail_id, MailChanges* changes);
// For the user to see; its draft is there again.
bool RecordSendFailure(AccountStorage* storage, int64_t mail_id, const std::string& reason, MailChanges* changes,
                       entity::SendFailureKind kind = entity::kOtherFailure);
struct FailedMail {
  int64_t id = 0, draft = 0;  // 0: none
};
// What failed for want of network, server or login, and may go out as it is: the user has not cancelled it since, nor
// gone on with its draft, or sent that.
std::vector<FailedMail> FindWaitingMails(AccountStorage* storage);
bool LeaveToUser(AccountStorage* storage, int64_t mail_id);  // it waits no more: he has cancelled it
// With which the user has gone on since the mail failed, so that he means it when he sends that again. 0: none.
int64_t FindEditedDraft(AccountStorage* storage, int64_t mail_id);
// For the mails that the user took out of the outbox before their sending had ended: their hidden drafts are there
// again, or are deleted when the server has taken the mail all the same.
void SettleWithdrawnMails(AccountStorage* storage, MailChanges* changes);
// At the start, before anything is sent: what the last run was sending when it ended may have been sent or not, and the
// user decides. Where the server's copy is here already, there is nothing to decide.
void FailInterruptedMails(AccountStorage* storage, MailChanges* changes);
std::vector<entity::MailKey> TakeInterruptedMails();  // since the last call
// When an account is loaded, before its queue of changes is read: ends all that was left half done when it was closed.
void SettleOutgoingMails(AccountStorage* storage);

}  // namespace storage
