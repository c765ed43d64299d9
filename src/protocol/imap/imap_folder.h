#pragma once

#include <cstdint>
#include <string>

#include "entity/mail.h"

namespace mail {

enum FolderFlag : uint32_t {
  kFolderMarked = 1,
  kFolderUnmarked = 2,
  kFolderNoSelect = 4,
  kFolderNoInferiors = 8,
  kFolderInbox = 16,
  kFolderSent = 32,
  kFolderStarred = 64,
  kFolderAllMail = 128,
  kFolderTrash = 256,
  kFolderDrafts = 512,
  kFolderSpam = 1024,
  kFolderImportant = 2048,
  kFolderArchive = 4096,
};
uint32_t FolderFlagOfAttribute(std::string_view attribute);  // of LIST: "\Sent"; 0: it says nothing of interest

// A folder as LIST names it. Every operation takes this path as it is.
struct IMAPFolder {
  std::string path;    // "INBOX" in these letters
  char delimiter = 0;  // 0: the server has no levels
  uint32_t flags = 0;
  bool IsSelectable() const { return !(flags & kFolderNoSelect); }
  std::string GetLastComponent() const;  // after the last delimiter; the whole path when that is its last character
  std::string GetParentPath() const;     // before it; "" at the top
  std::string GetDisplayName() const;    // the last component, decoded
};

enum MessageFlag : uint32_t {
  kSeen = 1,
  kAnswered = 2,
  kFlagged = 4,
  kDeleted = 8,
  kDraft = 16,
  kMDNSent = 32,
  kForwarded = 64,
  kSubmitPending = 128,
  kSubmitted = 256,
};
// With their names, in the order in which servers get them.
constexpr std::pair<uint32_t, const char*> kMessageFlagNames[] = {
    {kSeen, "\\Seen"},          {kFlagged, "\\Flagged"},    {kDeleted, "\\Deleted"}, {kAnswered, "\\Answered"},
    {kDraft, "\\Draft"},        {kForwarded, "$Forwarded"}, {kMDNSent, "$MDNSent"},  {kSubmitPending, "$SubmitPending"},
    {kSubmitted, "$Submitted"},
};
uint32_t ImapFlagsOfMail(const entity::Mail* mail);  // Seen unless unread, Answered, Flagged, Deleted; null: 0

}  // namespace mail
