#pragma once

#include <memory>

namespace entity {
struct Mail;
}

namespace shared {

// The line under the subject in lists (`Summary`), and the visible text of the body for the search index
// (`plain_text`).
void BuildMailSummary(const std::shared_ptr<entity::Mail>& mail);

// On a mail's way into the store: the same, and what its HTML says of attachments. They get their types, huge ones that
// the mail does not have yet are added, and `HugeAttachmentChecked` is set.
void ExamineMailBodies(entity::Mail* mail);
// What was found in another record of the same mail, on a thread that keeps nobody waiting. Attachments are known by
// their LocalId.
void TakeFindings(const entity::Mail& examined, entity::Mail* mail);

}  // namespace shared
