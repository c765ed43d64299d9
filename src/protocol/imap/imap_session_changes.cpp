#include <algorithm>

#include "platform/base/ascii.h"
#include "protocol/imap/imap_session.h"

// What an IMAP session learns of the changes that others make.
namespace mail {
namespace {

void ReadItems(const std::vector<IMAPValue>& response, FolderStatus* status) {
  const std::vector<IMAPValue>& items = response.back().list;
  for (size_t i = 0; i + 1 < items.size(); i += 2) {
    const uint64_t value = items[i + 1].Number();
    if (items[i].Is("UIDVALIDITY")) status->uid_validity = static_cast<uint32_t>(value);
    if (items[i].Is("UIDNEXT")) status->uid_next = static_cast<uint32_t>(value);
    if (items[i].Is("MESSAGES")) status->messages = value;
    if (items[i].Is("UNSEEN")) status->unseen = value;
    if (items[i].Is("HIGHESTMODSEQ")) status->change = value;
  }
}

}  // namespace

ErrorCode IMAPSession::ReadNextUid(const std::string& folder, uint32_t* uid_validity, uint32_t* uid_next) {
  if (folder.empty() || HasControlCharacter(folder)) return ErrorCode::None;
  FolderStatus status;
  IMAPCommand command("STATUS ");
  command.AddText(folder).Add(" (UIDVALIDITY UIDNEXT)");
  const ErrorCode code = Run(command, ErrorCode::None, [&](const Response& response) {
    if (response[1].Is("STATUS")) ReadItems(response, &status);
  });
  *uid_validity = status.uid_validity;
  *uid_next = status.uid_next;
  return code;
}

std::string IMAPSession::GetStatusItems() const {
  const bool counts = Has("CONDSTORE") || Has("QRESYNC");
  return std::string("(MESSAGES UIDNEXT UIDVALIDITY UNSEEN") + (counts ? " HIGHESTMODSEQ)" : ")");
}

// Of the folder that is selected a server may tell what it has told already, until it was asked for news.
ErrorCode IMAPSession::ReadStatus(const std::string& folder, FolderStatus* status) {
  if (folder.empty() || HasControlCharacter(folder)) return ErrorCode::NonExistantFolder;
  if (folder == selected_) {
    is_current_ = false;
    if (const ErrorCode code = AskForNews(); !stream()) return code;
  }
  IMAPCommand command("STATUS ");
  return Run(command.AddText(folder).Add(" " + GetStatusItems()), ErrorCode::None, [&](const Response& response) {
    if (response[1].Is("STATUS")) ReadItems(response, status);
  });
}

// One answer for all, as far as it goes: the server may refuse it for a single folder, or leave out those of others.
ErrorCode IMAPSession::ReadStatuses(const std::vector<std::string>& folders, bool one_by_one,
                                    std::map<std::string, FolderStatus>* statuses) {
  constexpr size_t kFew = 2;
  if ((folders.size() > kFew || !one_by_one) && Has("LIST-STATUS")) {
    is_current_ = false;
    ErrorCode code = selected_.empty() ? ErrorCode::None : AskForNews();
    if (!stream()) return code;
    const IMAPCommand command(R"(LIST "" "*" RETURN (STATUS )" + GetStatusItems() + ")");
    code = RunLong(command, ErrorCode::NonExistantFolder, [&](const Response& response) {
      if (response.size() < 4 || !response[1].Is("STATUS")) return;
      FolderStatus status;
      ReadItems(response, &status);
      const std::string& path = response[2].text;
      if (status.uid_validity != 0) (*statuses)[platform::EqualsIgnoringCase(path, "INBOX") ? "INBOX" : path] = status;
    });
    if (!stream()) return code;
  }
  if (!one_by_one) return ErrorCode::None;
  for (const std::string& folder : folders) {
    if (statuses->contains(folder)) continue;
    FolderStatus status;
    const ErrorCode code = ReadStatus(folder, &status);
    if (code != ErrorCode::None && code != ErrorCode::NonExistantFolder) return code;
    if (status.uid_validity != 0) (*statuses)[folder] = status;
  }
  return ErrorCode::None;
}

ErrorCode IMAPSession::SearchMarked(const char* mark, shared::IndexSet* uids) {
  reader_->search_result = uids;
  const ErrorCode code = RunLong(
      IMAPCommand(std::string("UID SEARCH ") + (Has("ESEARCH") ? "RETURN (ALL) " : "") + mark), ErrorCode::Search);
  if (reader_) reader_->search_result = nullptr;
  return code;
}

// Three sets of numbers are less than the flags of each message.
ErrorCode IMAPSession::FetchMarks(const FolderStatus& since, ChangesResult* result) {
  ErrorCode code = AskForNews();
  if (code != ErrorCode::None) return code;
  result->all_marks = since.change == 0;
  if (!result->all_marks) {
    return FetchMessages(shared::IndexSet::CreateWithRange(shared::MakeFullRange()), kFetchFlags, {}, &result->marked,
                         " (CHANGEDSINCE " + std::to_string(since.change) + ")");
  }
  code = SearchMarked("UNSEEN", &result->unseen);
  if (code == ErrorCode::None) code = SearchMarked("FLAGGED", &result->flagged);
  if (code == ErrorCode::None) code = SearchMarked("ANSWERED", &result->answered);
  return code;
}

ErrorCode IMAPSession::ReadChanges(const FolderStatus& since, const std::optional<shared::IndexSet>& seen,
                                   ChangesResult* result) {
  const IMAPSearchExpression all{.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())};
  if (since.change == 0) {  // first the messages: the marks of one that comes after that are not known
    const ErrorCode code = Search(all, &result->uids.emplace());
    return code == ErrorCode::None ? FetchMarks(since, result) : code;
  }
  if (const ErrorCode code = FetchMarks(since, result); code != ErrorCode::None) return code;
  // Who has seen a message that came after that status would not learn that it went again.
  const bool has_come =
      result->status.uid_next != since.uid_next ||
      std::ranges::any_of(result->marked, [&](const auto& message) { return message->uid >= since.uid_next; });
  if (!has_come && exists_ == since.messages) return ErrorCode::None;
  // A new message has changed, too. So it is known of each that is there; when their number is right, none has gone.
  if (seen) {
    result->uids = seen;
    for (const auto& message : result->marked) result->uids->AddIndex(message->uid);
    if (result->uids->Count() == exists_) {
      has_news_ = false;
      return ErrorCode::None;
    }
  }
  return Search(all, &result->uids.emplace());
}

}  // namespace mail
