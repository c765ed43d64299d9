#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/send_state.h"
#include "storage/base/table.h"

namespace storage {

// Values of one mail, by kind. What they say: entity/send_state.h.
class MailPropertyProvider {
 public:
  enum Kind : int32_t {  // as stored
    kDraft = 1,          // from which the mail was made
    kReference = 2,      // the mail that it answers or forwards, and entity::ReferenceType
    kSendState = 3,      // entity::SendState
    kSendError = 4,      // the reason of the failure, and entity::SendFailureKind
    kMeeting = 5,        // has yet to be entered into the calendar, once the mail is sent
    kUpload = 6,         // the server may have got it as a draft, and has not answered
    kSorted = 7,         // imported, and moved by the user before it has met its server, which is to follow
    kUnlisted = 8,       // the user has moved it, and its new folder has not been listed since
  };

  MailPropertyProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();
  bool GetDraftId(int64_t mail_id, int64_t* draft_id);  // each read: false when there is none
  bool GetReference(int64_t mail_id, int64_t* type, int64_t* referenced_mail_id);
  // begun: a server may have got it.
  bool GetSendState(int64_t mail_id, int64_t* state, int64_t* begun = nullptr);
  // draft_date: of its draft then. Whoever edits that changes it, whatever the clock says.
  bool GetSendError(int64_t mail_id, std::string* reason, int64_t* draft_date = nullptr,
                    entity::SendFailureKind* kind = nullptr);
  bool SetDraftId(int64_t mail_id, int64_t draft_id);
  bool SetReference(int64_t mail_id, int64_t type, int64_t referenced_mail_id);
  bool SetSendState(int64_t mail_id, int64_t state, int64_t begun = 0);
  bool SetSendError(int64_t mail_id, const std::string& reason, int64_t draft_date = 0,
                    entity::SendFailureKind kind = entity::kOtherFailure);
  bool SetMeetingToEnter(int64_t mail_id, bool on);
  bool FindMeetingsToEnter(std::vector<int64_t>* mail_ids);
  // versions: how it looked each time (NoteDraftUpload).
  bool SetUploadBegun(int64_t mail_id, const std::string& versions);
  bool HasUploadBegun(int64_t mail_id, std::string* versions = nullptr);
  bool SetSorted(int64_t mail_id);
  bool IsSorted(int64_t mail_id);
  bool SetUnlisted(int64_t mail_id);
  bool FindUnlisted(std::vector<int64_t>* mail_ids);
  bool DeleteProperty(int64_t mail_id, int kind);
  bool GetProperties(const std::vector<int64_t>& mail_ids,
                     std::map<int64_t, int64_t>* send_states);  // kSendDone for a mail without one
  bool FindMailsByDraft(int64_t draft_id, std::vector<int64_t>* mail_ids);
  bool FindSavedDrafts(std::vector<int64_t>* mail_ids);  // each is its own draft
  bool ReplaceDraftId(int64_t old_draft_id, int64_t new_draft_id);

  // Of a mail that goes to each recipient separately: who has it. Sending it again makes another row, so it is known by
  // its Message-ID, and by a fingerprint of its text.
  bool GetReached(const std::string& message_id, const std::string& text, std::set<std::string>* recipients);
  bool AddReached(const std::string& message_id, const std::string& text, const std::string& recipient);
  bool CopyReached(const std::string& message_id, const std::string& new_message_id);
  bool CopyReachedTo(MailPropertyProvider* other, const std::string& message_id);  // another account sends it now
  bool ForgetReached(const std::string& message_id);                               // and whatever is old

  // The old mails that came up in imports, by fingerprints, also when they are no longer here: each import has a
  // number, and leaves out what those before it had.
  bool AddImported(const std::set<int64_t>& fingerprints, int32_t import);
  bool FindImported(const std::set<int64_t>& fingerprints, int32_t before_import, std::set<int64_t>* found);
  bool ForgetImported();  // after damage: the next one brings what was lost

 private:
  bool MarkDoubts();
  bool FindMails(int kind, std::vector<int64_t>* mail_ids);
  template <class... T>
  bool Get(int64_t mail_id, int kind, T*... values);
  template <class First, class Second = std::nullptr_t, class Third = std::nullptr_t>
  bool Set(int64_t mail_id, int kind, const First& first, const Second& second = {}, const Third& third = {});

  Connection2* const connection_;
  const std::unique_ptr<SchemaTable> table_;
  const std::unique_ptr<Table> reached_, imported_;
  KeptStatement get_;
};
MailPropertyProvider* GetMailPropertyProvider(int64_t account_id);

}  // namespace storage
