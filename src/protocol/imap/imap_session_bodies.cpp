/*
 * Fetches messages and their parts by UID, and writes the bytes of a message that is sent. Long
 * texts reach the caller through the reader's body_sink, small ones inside the response. What did
 * not come may be asked for once more, after AskForNews has brought the connection up to date.
 * body_sink belongs to the reader and not to a command, so it is set right before a command and
 * cleared right after.
 */
#include <algorithm>
#include <vector>

#include "protocol/imap/body_structure.h"
#include "protocol/imap/imap_session.h"

// How an IMAP session brings messages and their parts, and sends one.
namespace mail {
namespace {

// A longer one is no mail.
constexpr uint64_t kLongestMessage = uint64_t{1} << 30;

// Digits and dots alone keep brackets and line breaks out of the command: "1.2" passes, "1]" does
// not. An empty id passes, too.
bool IsPartId(std::string_view id) {
  return id == kWholeText || std::ranges::all_of(id, [](char c) { return (c >= '0' && c <= '9') || c == '.'; });
}

// The fourth value of a fetch response is a list of names and values in turn, as in (UID 7
// RFC822.SIZE 990). 0 stands for not found, which suits UIDs, as 0 is no valid one.
uint64_t FindNumber(const std::vector<IMAPValue>& fetch, const char* name) {
  if (fetch.size() < 4 || !fetch[2].Is("FETCH")) return 0;
  for (size_t i = 0; i + 1 < fetch[3].list.size(); i += 2) {
    if (fetch[3].list[i].Is(name)) return fetch[3].list[i + 1].Number();
  }
  return 0;
}

uint32_t FindUid(const std::vector<IMAPValue>& fetch) {
  return static_cast<uint32_t>(FindNumber(fetch, "UID"));
}

const mime::Part* FindPart(const mime::Part& root, std::string_view id) {
  if (root.id == id) return &root;
  for (const mime::Part& child : root.children) {
    if (const mime::Part* found = FindPart(child, id)) return found;
  }
  return nullptr;
}

}  // namespace

ErrorCode IMAPSession::FetchPart(uint32_t uid, const std::string& part_id,
                                 const std::function<bool(std::string_view piece, uint64_t total)>& sink) {
  if (uid == 0 || !IsPartId(part_id)) return ErrorCode::Fetch;
  bool came = false, empty = false;
  uint64_t size = 0, told_size = 0;
  reader_->body_sink = [&](std::string_view piece, uint64_t total) {
    came = true;
    empty = total == 0;
    size += piece.size();
    return sink(piece, total);
  };
  const char* const items = part_id.empty() ? " (UID RFC822.SIZE BODY.PEEK[" : " (UID BODY.PEEK[";
  const IMAPCommand command("UID FETCH " + std::to_string(uid) + items + part_id + "])");
  const ErrorCode code = Run(command, ErrorCode::Fetch, [&](const Response& response) {
    if (FindUid(response) == uid) told_size = FindNumber(response, "RFC822.SIZE");
  });
  // The sink refers to variables of this call and must not outlive it. The reader is gone if the
  // connection was lost.
  if (reader_) reader_->body_sink = nullptr;
  if (code != ErrorCode::None) return code;
  // The connection may just not have heard of the message yet. AskForNews sets is_current_ when it
  // succeeds, so the second pass does not ask again.
  if (!came) return is_current_ || AskForNews() != ErrorCode::None ? ErrorCode::Fetch : FetchPart(uid, part_id, sink);
  // With 1000 bytes told and 990 received, ConfirmEnd asks for one byte at offset 990. For a
  // single part no size is asked, and told_size stays 0.
  if (!empty) return size < told_size ? ConfirmEnd(uid, size) : ErrorCode::None;
  if (part_id.empty()) return ErrorCode::Fetch;  // every message has a header
  // Some servers give an empty text for a part that does not exist.
  mime::Part structure;
  const ErrorCode known = FetchStructure(uid, &structure);
  if (known != ErrorCode::None) return known;
  const mime::Part* const part = FindPart(structure, part_id);
  return part && part->size == 0 ? ErrorCode::None : ErrorCode::Fetch;
}

ErrorCode IMAPSession::ConfirmEnd(uint32_t uid, uint64_t size) {
  bool more = false;
  reader_->body_sink = [&](std::string_view, uint64_t total) {
    more = more || total > 0;
    return true;
  };
  const IMAPCommand command("UID FETCH " + std::to_string(uid) + " (UID BODY.PEEK[]<" + std::to_string(size) + ".1>)");
  const ErrorCode code = Run(command, ErrorCode::Fetch);
  if (reader_) reader_->body_sink = nullptr;
  // A byte from beyond the received end means that the message was cut short. If none comes, the
  // server's size was just inexact.
  return code == ErrorCode::None && more ? ErrorCode::Fetch : code;
}

ErrorCode IMAPSession::FetchStructure(uint32_t uid, mime::Part* structure) {
  bool read = false;
  const IMAPCommand command("UID FETCH " + std::to_string(uid) + " (UID BODYSTRUCTURE)");
  const ErrorCode code = Run(command, ErrorCode::Fetch, [&](const Response& response) {
    if (FindUid(response) != uid) return;
    const std::vector<IMAPValue>& items = response[3].list;
    for (size_t i = 0; i + 1 < items.size(); i += 2) {
      if (items[i].Is("BODYSTRUCTURE")) read = ReadBodyStructure(items[i + 1], structure);
    }
  });
  // An OK without a readable structure, as for a message that is gone, must not pass for success.
  return code == ErrorCode::None && !read ? ErrorCode::Fetch : code;
}

ErrorCode IMAPSession::FetchParts(
    const shared::IndexSet& uids, const std::vector<std::string>& part_ids,
    const std::function<void(uint32_t uid, std::string_view part_id, std::string text)>& take) {
  std::string items = " (UID";
  for (const std::string& id : part_ids) {
    if (!IsPartId(id)) return ErrorCode::Fetch;
    items += " BODY.PEEK[" + id + "]";
  }
  items += ")";
  shared::IndexSet missing = uids;
  const Untagged read = [&](Response& response) {
    const uint32_t uid = FindUid(response);
    if (uid == 0 || !uids.ContainsIndex(uid)) return;
    std::vector<IMAPValue>& values = response[3].list;
    for (size_t i = 0; i + 1 < values.size(); i += 2) {
      const std::string_view name = values[i].text;
      if (!name.starts_with("BODY[") || !name.ends_with(']')) continue;
      // A BODY item shows that the server knows the message, so it is not asked for again even if
      // the part itself is absent.
      missing.RemoveIndex(uid);
      if (values[i + 1].kind != IMAPValue::String) continue;
      // In "BODY[1.2]", 9 characters long, skipping 5 and taking 3 leaves "1.2".
      take(uid, name.substr(5, name.size() - 6), std::move(values[i + 1].text));
    }
  };
  ErrorCode code = FetchTexts(uids, items, read);
  // Passed as a copy, since read takes UIDs out of missing while the commands run.
  if (!missing.IsEmpty() && MayComeNow(&code)) code = FetchTexts(shared::IndexSet(missing), items, read);
  return code;
}

ErrorCode IMAPSession::FetchWhole(
    const shared::IndexSet& uids,
    const std::function<bool(uint32_t uid, std::shared_ptr<const std::string> raw)>& message) {
  // The UID may stand behind the text, so that a message is complete with its answer only.
  std::string body;
  bool came = false, stopped = false;
  const auto take = [&](std::string_view piece, uint64_t total) {
    if (stopped || total > kLongestMessage) return false;
    if (body.empty()) body.reserve(std::min<uint64_t>(total, 64 << 20));  // the server may not mean what it says
    body += piece;
    came = true;
    return true;
  };
  shared::IndexSet missing = uids;
  const Untagged read = [&](const Response& response) {
    const uint32_t uid = FindUid(response);
    // The body is taken out before the checks, so that a text nobody asked for cannot run into the
    // next message. A UID leaves missing with its first text, and a duplicate is dropped.
    auto raw = std::make_shared<std::string>(std::exchange(body, {}));
    if (!std::exchange(came, false) || uid == 0 || !missing.ContainsIndex(uid)) return;
    missing.RemoveIndex(uid);
    stopped = stopped || !message(uid, std::move(raw));
  };
  constexpr const char* kItems = " (UID BODY.PEEK[])";
  ErrorCode code = FetchTexts(uids, kItems, read, take);
  if (stopped || missing.IsEmpty() || !MayComeNow(&code)) return code;
  body.clear();  // the connection may have ended in the midst of one
  came = false;
  return FetchTexts(shared::IndexSet(missing), kItems, read, take);
}

ErrorCode IMAPSession::FetchTexts(const shared::IndexSet& uids, const std::string& items, const Untagged& read,
                                  const BodySink& sink) {
  for (const std::string& set : SplitUids(uids)) {
    reader_->body_sink = sink;
    const IMAPCommand command("UID FETCH " + set + items);
    // On a current connection a hang-up is blamed on the messages, and Fetch tries to reopen.
    // Otherwise the connection may have died at rest: Connection goes back as it is, and
    // MayComeNow may reconnect.
    const ErrorCode code = is_current_ ? Fetch(command, read) : Run(command, ErrorCode::Fetch, read);
    if (reader_) reader_->body_sink = nullptr;
    if (code != ErrorCode::None) return code;
  }
  return ErrorCode::None;
}

// If there is no point in asking, code keeps the result of the first try; a failed AskForNews puts
// its own error there.
bool IMAPSession::MayComeNow(ErrorCode* code) {
  if (is_current_ || cancelled()) return false;
  *code = AskForNews();
  return *code == ErrorCode::None;
}

// Copies the source to the stream in pieces of up to 64 KiB. 0 from Read is the end, less than 0
// an error, and progress hears of a piece after it was written.
ErrorCode IMAPSession::SendMessage(MessageSource* message, const Progress& progress) {
  std::vector<char> buffer(64 * 1024);
  for (uint64_t sent = 0;;) {
    const ptrdiff_t count = message->Read(buffer.data(), buffer.size());
    if (count == 0) return ErrorCode::None;
    if (count < 0) {  // half a message must not become one
      Disconnect();
      return ErrorCode::File;
    }
    const ErrorCode code = Write({buffer.data(), static_cast<size_t>(count)});
    if (code != ErrorCode::None) return code;
    sent += count;
    if (progress) progress(sent, message->size());
  }
}

}  // namespace mail
