#pragma once

#include <cstdint>
#include <vector>

#include "model/lookup/flow_types.h"

namespace qx {

// What is missing of one mail: its bodies and, unless content_only, its inline pictures. UI thread.
void FetchMail(int64_t account, int64_t mail, bool content_only, int priority, FetchMailCallbacks callbacks);

// Fetches bodies in the background, one mail after the other for each account. POP3 mails have them already.
class MailFetchService {
 public:
  static MailFetchService* GetInstance();
  void PrefetchContents(int64_t account, const std::vector<int64_t>& mails, int priority);
  void PrefetchContents(const entity::MailMetas& mails, int priority);
};
inline MailFetchService* GetMailFetchService() {
  return MailFetchService::GetInstance();
}

// Downloads one attachment, once: a second request waits with the first.
void FetchAttachment(int64_t account, int64_t mail, int64_t attachment, int priority, DoneCallback done);
int64_t GetAttachmentProgress(int64_t account, int64_t mail, int64_t attachment);  // bytes so far; -1: none runs
void CancelAttachmentFetch(int64_t account, int64_t mail, int64_t attachment);     // who waits gets an error

// The record names a file, and it is still there.
bool IsAttachmentDownloaded(const entity::MailAttachment& attachment);

}  // namespace qx
