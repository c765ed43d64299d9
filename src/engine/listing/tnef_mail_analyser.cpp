/*
 * Goes through the attachments of the mails one at a time: the derived class fetches a packed one,
 * a task of QX_FILE unpacks it, and the result goes into the mail. mail_index_ and part_index_
 * keep the place between these steps. Failures also lead back to FetchNextTNEFPart, which runs
 * done_ when nothing is left.
 */
#include "engine/listing/tnef_mail_analyser.h"

#include "entity/reading_number.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/files/path.h"
#include "platform/system/crash_mark.h"
#include "protocol/mime/tnef_parser.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"

namespace qx {

void TNEFMailAnalyser::Start(std::function<void()> done) {
  done_ = std::move(done);
  FetchNextTNEFPart();
}

void TNEFMailAnalyser::FetchNextTNEFPart() {
  // The part index is reset only on the way to the next mail, so a later call resumes in the
  // middle of the current one.
  for (; mail_index_ < mails_.size(); ++mail_index_, part_index_ = 0) {
    const entity::Mail& mail = *mails_[mail_index_];
    for (; part_index_ < mail.attachments.size(); ++part_index_) {
      const entity::MailAttachment& attachment = *mail.attachments[part_index_];
      // One with a file was looked into by the parser of whole messages.
      if (attachment.download_path.empty() && mime::IsTNEFContentType(attachment.ContentType)) {
        return FetchTNEFPart(*mail.meta, attachment);
      }
    }
  }
  std::exchange(done_, nullptr)();
}

void TNEFMailAnalyser::DidFetchTNEFPart(const std::shared_ptr<const std::string>& data) {
  const std::string receive_folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account_.id);
  if (!data || receive_folder.empty()) return DidUnpack({});
  // The task holds its own references to data and mail and does not touch this object; only the
  // weakly bound answer does. The new folder name keeps equal file names of different mails apart.
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE,
      [data, kind = account_.kind, mail = mails_[mail_index_],
       folder = platform::JoinPath(receive_folder, platform::NewGuid())] {
        Unpacked unpacked;
        const uint64_t number = entity::GetReadingNumber(*data);
        if (platform::CrashMark::IsSuspect(number)) return unpacked;
        // Lives until the task returns and so spans the parsing. Data with a suspect number is not
        // parsed and counts as failed.
        const platform::CrashMark mark(number);
        unpacked.done =
            mime::TNEFParser(*data, kind, mail.get()).Unpack(folder, &unpacked.attachments, &unpacked.contents);
        return unpacked;
      },
      weak_.Bind([this](const Unpacked& unpacked) { DidUnpack(unpacked); }));
  if (!posted) DidUnpack({});
}

void TNEFMailAnalyser::DidUnpack(const Unpacked& unpacked) {
  entity::Mail* const mail = mails_[mail_index_].get();
  if (unpacked.done) {
    mail->contents.insert(mail->contents.end(), unpacked.contents.begin(), unpacked.contents.end());
    mail->attachments.erase(mail->attachments.begin() + part_index_);
    mail->attachments.insert(mail->attachments.begin(), unpacked.attachments.begin(), unpacked.attachments.end());
    mail->UpdateHasAttachments();
    mail->meta->HugeAttachmentChecked = false;  // nobody has looked into these bodies
    // Skips what was unpacked. With index 2 of four attachments and three unpacked, erasing leaves
    // three, inserting in front makes six, and the former number 3 is now at 2 + 3 = 5.
    part_index_ += unpacked.attachments.size();
  } else {
    LOG(ERROR) << "TNEFMailAnalyser: Mail " << mail->meta->RemoteId << " failed, ignore";
    ++part_index_;
  }
  FetchNextTNEFPart();
}

}  // namespace qx
