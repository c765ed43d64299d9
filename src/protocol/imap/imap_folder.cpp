/*
 * Interprets what a server lists about folders and turns the state of a stored mail into message
 * flags. The path methods of IMAPFolder cut the raw path at its last delimiter; only the display
 * name is decoded, so paths remain fit to send back.
 */
#include "protocol/imap/imap_folder.h"

#include "platform/base/ascii.h"
#include "protocol/imap/folder_name.h"

namespace mail {

uint32_t FolderFlagOfAttribute(std::string_view attribute) {
  static constexpr std::pair<const char*, uint32_t> kAttributes[] = {
      {"\\Marked", kFolderMarked},
      {"\\Unmarked", kFolderUnmarked},
      {"\\Noselect", kFolderNoSelect},
      {"\\NonExistent", kFolderNoSelect},
      {"\\Noinferiors", kFolderNoInferiors},
      {"\\Inbox", kFolderInbox},
      {"\\Sent", kFolderSent},
      {"\\Starred", kFolderStarred},
      {"\\Flagged", kFolderStarred},
      {"\\AllMail", kFolderAllMail},
      {"\\All", kFolderAllMail},
      {"\\Trash", kFolderTrash},
      {"\\Drafts", kFolderDrafts},
      {"\\Spam", kFolderSpam},
      {"\\Junk", kFolderSpam},
      {"\\Important", kFolderImportant},
      {"\\Archive", kFolderArchive},
  };
  for (const auto& [name, flag] : kAttributes) {
    // Several spellings share one flag, such as \Junk and \Spam, and case does not matter.
    if (platform::EqualsIgnoringCase(name, attribute)) return flag;
  }
  return 0;
}

std::string IMAPFolder::GetLastComponent() const {
  // With '/' as delimiter, "a/b" gives "b", but "a/" stays whole rather than giving an empty name.
  // Without a delimiter the path is one component.
  const size_t last = delimiter ? path.rfind(delimiter) : path.npos;
  return last == path.npos || last + 1 == path.size() ? path : path.substr(last + 1);
}

std::string IMAPFolder::GetParentPath() const {
  const size_t last = delimiter ? path.rfind(delimiter) : path.npos;
  return last == path.npos ? "" : path.substr(0, last);
}

std::string IMAPFolder::GetDisplayName() const {
  std::string name;
  // The result can be ignored: a name that does not decode is shown as it was sent.
  DecodeIMAPFolderName(GetLastComponent(), &name);
  return name;
}

uint32_t ImapFlagsOfMail(const entity::Mail* mail) {
  if (!mail || !mail->meta) return 0;
  const entity::MailMeta& meta = *mail->meta;
  uint32_t flags = 0;
  // Seen is the opposite of Unread, as in IMAPMessage::ToMail.
  if (!meta.Unread) flags |= kSeen;
  if (meta.Replied) flags |= kAnswered;
  if (meta.Starred) flags |= kFlagged;
  if (meta.Deleted) flags |= kDeleted;
  return flags;
}

}  // namespace mail
