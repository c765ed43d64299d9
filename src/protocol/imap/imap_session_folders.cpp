/*
 * Lists, creates, deletes, subscribes and renames folders on an IMAP session. A full listing
 * passes through List, which settles the spelling of INBOX, then through CloseDeletedParents,
 * which asks for the status of folders whose existence is in doubt. New folders get the user's own
 * prefix from ReadNamespace, so that runs before AddPrefix. The methods judge a refusal by status_
 * and server_text(), which belong to the last command, so both are read before another command is
 * sent.
 */
#include <algorithm>
#include <set>

#include "platform/base/ascii.h"
#include "protocol/imap/imap_session.h"

// What an IMAP session does with folders.
namespace mail {
namespace {

// List writes this spelling whatever the server sent, so that the rest can compare paths byte by
// byte.
constexpr std::string_view kInbox = "INBOX";

// Nothing that the server says of it proves that it is there.
bool IsDoubtful(const IMAPFolder& folder, const std::set<std::string_view>& paths) {
  // A server that calls a folder marked or unmarked has looked into it, so that one is taken to
  // exist.
  const bool tells_news = (folder.flags & (kFolderMarked | kFolderUnmarked)) != 0;
  if (!folder.IsSelectable() || !folder.delimiter || tells_news || folder.path == kInbox) return false;
  // The set is sorted, so the first path not less than "a/" is below "a" if any is. The delimiter
  // has to be part of it: "ab" is no child of "a".
  const std::string below = folder.path + folder.delimiter;
  const auto next = paths.lower_bound(below);
  return next != paths.end() && next->starts_with(below);
}

// As long as there is a folder below it, Dovecot lists a deleted one as if it could be opened.
ErrorCode CloseDeletedParents(IMAPSession* session, std::vector<IMAPFolder>* folders) {
  // These are views into the paths of `folders`. Below, only flags are changed, so they stay
  // valid.
  std::set<std::string_view> paths;
  for (const IMAPFolder& folder : *folders) paths.insert(folder.path);
  std::vector<IMAPFolder*> doubtful;
  for (IMAPFolder& folder : *folders) {
    if (IsDoubtful(folder, paths)) doubtful.push_back(&folder);
  }
  std::map<std::string, FolderStatus> statuses;
  // With no folders named and one_by_one false, this asks with a single LIST-STATUS command or not
  // at all. When nothing comes back there is nothing to compare with, and the list stays as it
  // was.
  ErrorCode code = doubtful.empty() ? ErrorCode::None : session->ReadStatuses({}, false, &statuses);
  if (code != ErrorCode::None || statuses.empty()) return code;
  for (IMAPFolder* const folder : doubtful) {
    // A status with a UIDVALIDITY proves the folder. Those left out are asked for one by one, as
    // the server may have other reasons to omit them.
    if (statuses.contains(folder->path)) continue;
    FolderStatus status;
    code = session->ReadStatus(folder->path, &status);
    // Other errors are refusals of this one folder and must not end the whole listing.
    if (code == ErrorCode::Connection || code == ErrorCode::Parse) return code;
    // Any other refusal, such as one for lack of rights, leaves the folder selectable.
    const bool is_gone = status.uid_validity == 0 && session->server_text().starts_with("Mailbox doesn't exist");
    if (is_gone) folder->flags |= kFolderNoSelect;
  }
  return ErrorCode::None;
}

}  // namespace

// Appends to `folders` and never clears it. The name is moved out of the response.
ErrorCode IMAPSession::List(const IMAPCommand& command, std::vector<IMAPFolder>* folders) {
  return Run(command, ErrorCode::NonExistantFolder, [&](Response& response) {
    // "*", LIST, (attributes), delimiter, name
    if (response.size() < 5 || !response[1].Is("LIST") || response[4].text.empty()) return;
    IMAPFolder folder{.path = std::move(response[4].text)};
    if (!response[3].text.empty()) folder.delimiter = response[3].text[0];
    for (const IMAPValue& attribute : response[2].list) folder.flags |= FolderFlagOfAttribute(attribute.text);
    if (platform::EqualsIgnoringCase(folder.path, kInbox)) {
      folder.path = kInbox;
      folder.flags |= kFolderInbox;
    }
    folders->push_back(std::move(folder));
  });
}

ErrorCode IMAPSession::FetchAllFolders(std::vector<IMAPFolder>* folders) {
  // Some servers tell the roles only when they are asked.
  const bool ask_roles = Has("LIST-EXTENDED") && Has("SPECIAL-USE");
  // Without both capabilities the plain form is sent, as a server may refuse RETURN.
  ErrorCode code = List(IMAPCommand(ask_roles ? R"(LIST "" "*" RETURN (SPECIAL-USE))" : R"(LIST "" "*")"), folders);
  const auto has_inbox = [&] { return std::ranges::find(*folders, kInbox, &IMAPFolder::path) != folders->end(); };
  if (code == ErrorCode::None) code = CloseDeletedParents(this, folders);
  if (code != ErrorCode::None || has_inbox()) return code;
  std::vector<IMAPFolder> inbox;
  // A listing may lack INBOX, so it is asked for by name and put first.
  code = List(IMAPCommand(R"(LIST "" "INBOX")"), &inbox);
  folders->insert(folders->begin(), inbox.begin(), inbox.end());
  // Callers delete what is not listed, so an incomplete list is none.
  if (code == ErrorCode::None && has_inbox()) return code;
  folders->clear();
  return code == ErrorCode::None ? ErrorCode::NonExistantFolder : code;
}

// Goes through the paths one after another and keeps a single code for all. After a refusal, a
// later success does not clear it, but SystemBusy or a lost connection replaces it: Delete, None,
// SystemBusy gives SystemBusy.
ErrorCode IMAPSession::ChangeFolders(FolderKind kind, const std::vector<std::string>& paths, FoldersResult* result) {
  ErrorCode code = kind == FolderKind::Subscribe ? ErrorCode::None : LeaveFolder();
  if (code == ErrorCode::None && kind == FolderKind::Create) code = ReadNamespace();
  result->delimiter = delimiter_;
  for (const std::string& path : paths) {
    if (code == ErrorCode::Connection || code == ErrorCode::Parse) break;
    const std::string full_path = kind == FolderKind::Create ? AddPrefix(path) : path;
    const ErrorCode changed = ChangeFolder(kind, full_path);
    // The key is the path that was asked for, the value the one with the prefix, by which the
    // server knows the folder.
    if (changed == ErrorCode::None && kind == FolderKind::Create) result->created[path] = full_path;
    // The others are tried all the same. The answer is a refusal for good only when each refusal was.
    if (code == ErrorCode::None || changed == ErrorCode::SystemBusy || !stream()) code = changed;
  }
  return code;
}

ErrorCode IMAPSession::ChangeFolder(FolderKind kind, const std::string& path) {
  if (path.empty() || HasControlCharacter(path)) return ErrorCode::NonExistantFolder;
  if (kind == FolderKind::Create) return CreateFolder(path);
  if (kind == FolderKind::Subscribe) return Run(IMAPCommand("SUBSCRIBE ").AddText(path), ErrorCode::Subscribe);
  const ErrorCode code = Run(IMAPCommand("DELETE ").AddText(path), ErrorCode::Delete);
  // What is not there needs no deleting, so a repeated deletion succeeds.
  const bool is_gone = code == ErrorCode::Delete && platform::EqualsIgnoringCase(status_.code, "NONEXISTENT");
  return is_gone ? ErrorCode::None : code;
}

ErrorCode IMAPSession::CreateFolder(const std::string& path) {
  const ErrorCode code = Run(IMAPCommand("CREATE ").AddText(path), ErrorCode::Create);
  if (code != ErrorCode::Create || platform::EqualsIgnoringCase(status_.code, "ALREADYEXISTS")) {
    return code == ErrorCode::Create ? ErrorCode::None : code;
  }
  // The text and the weight of the refusal are taken before List sends a command of its own. The
  // text is put back afterwards, for it explains the error that is returned.
  const std::string reason = server_text();
  const bool passes = WeighRefusal() != Refusal::kForGood;
  std::vector<IMAPFolder> existing;
  const ErrorCode listed = List(IMAPCommand(R"(LIST "" )").AddText(path), &existing);
  SetServerText(reason);
  // LIST takes the name as a pattern, where "%" and "*" match other folders too, so the path is
  // compared. A name that cannot be selected does not count as created.
  const bool exists = std::ranges::any_of(
      existing, [&](const IMAPFolder& folder) { return folder.path == path && folder.IsSelectable(); });
  if (listed == ErrorCode::None && exists) return ErrorCode::None;
  if (!stream()) return listed;  // it may exist
  return passes ? ErrorCode::SystemBusy : code;
}

ErrorCode IMAPSession::RenameFolder(const std::string& from, const std::string& to) {
  // Joining both names checks them for control characters in one go.
  if (from.empty() || to.empty() || HasControlCharacter(from + to)) return ErrorCode::NonExistantFolder;
  const ErrorCode code = LeaveFolder();
  return code == ErrorCode::None ? Run(IMAPCommand("RENAME ").AddText(from).Add(" ").AddText(to), ErrorCode::Rename)
                                 : code;
}

// What is done to a selected folder, or to one above it, confuses servers.
ErrorCode IMAPSession::LeaveFolder() {
  // Unlike CLOSE, selecting another folder does not expunge what is marked as deleted.
  return selected_.empty() ? ErrorCode::None : Select(std::string(kInbox), 0);
}

ErrorCode IMAPSession::ReadNamespace() {
  if (knows_namespace_) return ErrorCode::None;
  // An earlier attempt may have failed halfway and left prefixes behind.
  prefixes_.clear();
  own_prefix_.clear();
  delimiter_ = 0;
  ErrorCode code = ErrorCode::None;
  if (Has("NAMESPACE")) {
    code = Run(IMAPCommand("NAMESPACE"), ErrorCode::None, [&](const Response& response) {
      if (!response[1].Is("NAMESPACE")) return;
      // Index 2 holds the user's own namespaces, the later ones those of others and the shared
      // ones. From (("INBOX." ".")) NIL NIL come the own prefix "INBOX." and the delimiter ".".
      // Prefixes of each kind are kept, since AddPrefix must recognise them.
      for (size_t kind = 2; kind < response.size(); ++kind) {
        for (const IMAPValue& each : response[kind].list) {
          if (each.list.size() < 2) continue;
          prefixes_.push_back(each.list[0].text);
          if (kind != 2 || delimiter_ != 0 || each.list[1].text.empty()) continue;
          own_prefix_ = each.list[0].text;
          delimiter_ = each.list[1].text[0];
        }
      }
    });
  }
  // LIST with an empty name lists no folder but tells the delimiter.
  if (code == ErrorCode::None && delimiter_ == 0) {
    code = Run(IMAPCommand(R"(LIST "" "")"), ErrorCode::None, [&](const Response& response) {
      if (response.size() >= 4 && response[1].Is("LIST") && !response[3].text.empty()) delimiter_ = response[3].text[0];
    });
  }
  // After a failure it stays unknown, so the next call asks again.
  knows_namespace_ = code == ErrorCode::None;
  return code;
}

// The user's own folders may have to lie below a given one.
std::string IMAPSession::AddPrefix(const std::string& path) const {
  // With the own prefix "INBOX.", "Work" becomes "INBOX.Work", while "INBOX.Work" stays as it is.
  // An empty prefix is passed over, because each path starts with it and none would get the own
  // one.
  const bool has_prefix = std::ranges::any_of(
      prefixes_, [&](const std::string& prefix) { return !prefix.empty() && path.starts_with(prefix); });
  return has_prefix || path.empty() ? path : own_prefix_ + path;
}

}  // namespace mail
