/*
 * Searches, fetches, flags, expunges, copies and appends messages, which are named by UID. Long
 * sets are mostly split over several commands, and answers come back through callbacks or, for
 * searches, through reader_->search_result. The code of the last answer stands in status_ and must
 * be read before the next command. A move without the MOVE capability is a copy followed by
 * DeleteMessages, which marks and then expunges; without UIDPLUS the expunge has to spare the
 * marks of others by a detour.
 */
#include <algorithm>
#include <unordered_map>

#include "platform/base/ascii.h"
#include "protocol/imap/body_structure.h"
#include "protocol/imap/imap_session.h"
#include "shared/text.h"

// What an IMAP session does with the messages of the selected folder, but for bringing their bodies.
namespace mail {
namespace {

constexpr const char* kListedFields = "DATE FROM SENDER REPLY-TO TO CC BCC SUBJECT MESSAGE-ID IN-REPLY-TO REFERENCES";

// Extra names go into the command unquoted, where a space or a parenthesis would change its
// meaning. Names that fail here are left out without an error.
bool IsFieldName(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
  });
}

std::string GetFetchItems(int kind, const std::vector<std::string>& extra_headers) {
  if (kind == kFetchFlags) return "(UID INTERNALDATE FLAGS RFC822.SIZE)";
  if (kind == kFetchDates) return "(UID INTERNALDATE RFC822.SIZE)";
  if (kind == kFetchIdentity) {
    // PEEK keeps the server from marking the message as seen. LeaveOutOthers compares these few
    // items with what is known of a message.
    return "(UID INTERNALDATE RFC822.SIZE BODY.PEEK[HEADER.FIELDS (DATE MESSAGE-ID X-CUSTOM-QUOR-VANE-SENT-ID)])";
  }
  std::string fields = kListedFields;
  for (const std::string& name : extra_headers) {
    if (IsFieldName(name)) fields += " " + name;
  }
  return "(UID FLAGS INTERNALDATE RFC822.SIZE BODYSTRUCTURE BODY.PEEK[HEADER.FIELDS (" + fields + ")])";
}

// Flags that are not in kMessageFlagNames are dropped. ReadItem assigns the result, so a later
// FLAGS item replaces an earlier one.
uint32_t ReadFlags(const IMAPValue& value) {
  uint32_t flags = 0;
  for (const IMAPValue& each : value.list) {
    for (const auto& [flag, name] : kMessageFlagNames) {
      if (platform::EqualsIgnoringCase(each.text, name)) flags |= flag;
    }
  }
  return flags;
}

// One pair of a FETCH answer. False: it cannot be read.
bool ReadItem(const IMAPValue& name, IMAPValue& value, IMAPMessage* message) {
  if (name.Is("FLAGS")) {
    message->flags = ReadFlags(value);
  } else if (name.Is("INTERNALDATE")) {
    message->internal_date = ParseIMAPDate(value.text);
  } else if (name.Is("RFC822.SIZE")) {
    message->size = value.Number();
  } else if (name.Is("BODYSTRUCTURE")) {
    // On false, FetchMessages empties the type of the structure, which marks the message as
    // unreadable.
    return ReadBodyStructure(value, &message->structure);
  } else if (platform::EqualsIgnoringCase(name.text.substr(0, 5), "BODY[")) {
    // The answer names the item without PEEK and with the list of fields behind the bracket, so
    // only its beginning is compared.
    message->header = std::move(value.text);
  }
  return true;
}

// The keywords "a" and "b" without flags give "(a b)"; nothing at all gives "()", which is still a
// valid list.
std::string FormatFlags(uint32_t flags, const std::vector<std::string>& keywords) {
  std::string text;
  for (const auto& [flag, name] : kMessageFlagNames) {
    if (flags & flag) text.append(text.empty() ? "" : " ").append(name);
  }
  for (const std::string& keyword : keywords) text.append(text.empty() ? "" : " ").append(keyword);
  return "(" + text + ")";
}

// Keywords are sent unquoted, so one with a space, a control character, a byte beyond ASCII or a
// special character of IMAP is refused, as is an empty one. An empty list passes.
bool AreAtoms(const std::vector<std::string>& keywords) {
  return std::ranges::all_of(keywords, [](const std::string& keyword) {
    return !keyword.empty() && std::ranges::all_of(keyword, [](char c) {
      return c > ' ' && c < 0x7F && !std::string_view("(){%*\"\\]").contains(c);
    });
  });
}

// The numbers of "304,319:320", in their order. A hostile one ends at `most`.
std::vector<uint32_t> ListNumbers(std::string_view set, size_t most) {
  std::vector<uint32_t> numbers;
  // Each part is parsed alone, since one set for the whole would sort the numbers and lose their
  // order. In "304,319:320" the first part ends at 3 and the second starts at 4; with no further
  // comma, `at` becomes 12, past the 11 characters, and the loop ends with 304, 319, 320.
  for (size_t at = 0; at < set.size(); at = std::min(set.find(',', at), set.size()) + 1) {
    const shared::IndexSet range = ParseIndexSet(set.substr(at, set.find(',', at) - at));
    for (shared::IndexSetIterator each(range); each.Next();) {
      if (numbers.size() >= most) return numbers;
      numbers.push_back(static_cast<uint32_t>(each.value()));
    }
  }
  return numbers;
}

// Whole ranges that hold at least 50 messages together.
std::vector<shared::IndexSet> SplitForMove(const shared::IndexSet& uids) {
  constexpr uint64_t kLeast = 50;
  std::vector<shared::IndexSet> pieces;
  for (const shared::Range& range : uids.AllRanges()) {
    // Ranges of 30, 30 and 10 give a piece of 60 and one of 10. A range is never cut, so one of
    // 1000 stays a single piece, and the last piece may be smaller than 50.
    if (pieces.empty() || pieces.back().Count() >= kLeast) pieces.emplace_back();
    pieces.back().AddRange(range);
  }
  return pieces;
}

}  // namespace

ErrorCode IMAPSession::Search(const IMAPSearchExpression& key, shared::IndexSet* uids) {
  // A UID key without numbers cannot be written as a command. `uids` is left as it is.
  if (key.kind == IMAPSearchExpression::Uids && key.uids.IsEmpty()) return ErrorCode::None;
  ErrorCode code = AskForNews();
  if (code != ErrorCode::None) return code;
  // Cleared before the command, not after it, so that a mark set while the answers come in would
  // stay.
  has_news_ = false;
  code = SearchOnce(key, uids);
  // BAD counts as well, as a server may not know the CHARSET argument at all. The second try goes
  // without it, and without_charset_ stays set, so later searches skip the first try.
  const bool charset_refused = bad_ || platform::EqualsIgnoringCase(status_.code, "BADCHARSET");
  if (code == ErrorCode::Search && charset_refused && !without_charset_ && !IsAscii(key)) {
    without_charset_ = true;
    code = SearchOnce(key, uids);
  }
  // Numbers outside the bound of the key are dropped, whatever the server named.
  uids->IntersectsIndexSet(GetSearchBound(key));
  return code;
}

ErrorCode IMAPSession::SearchOnce(const IMAPSearchExpression& key, shared::IndexSet* uids) {
  std::string begin = "UID SEARCH ";
  // With this the server answers in ranges instead of naming each number.
  if (Has("ESEARCH")) begin += "RETURN (ALL) ";
  if (!without_charset_ && !IsAscii(key)) begin += "CHARSET UTF-8 ";
  std::vector<IMAPCommand> commands;
  if (key.kind == IMAPSearchExpression::Uids) {
    // A long set becomes several commands whose results go to the same `uids`. When one fails the
    // rest are not sent, and `uids` may hold a part.
    for (const std::string& set : SplitUids(key.uids)) commands.push_back(IMAPCommand(begin + "UID " + set));
  } else {
    AddSearchKey(key, &commands.emplace_back(begin));
  }
  ErrorCode code = ErrorCode::None;
  for (const IMAPCommand& command : commands) {
    reader_->search_result = uids;
    code = RunLong(command, ErrorCode::Search);
    // The set belongs to the caller, so the reader must not keep the pointer beyond the command.
    // The reader itself may be gone after a failure.
    if (reader_) reader_->search_result = nullptr;
    if (code != ErrorCode::None) break;
  }
  return code;
}

// Gathers the answers by UID, so that several for one message fill the same object. `messages`
// keeps the order in which they first came. `modifier` goes behind the items, as with
// CHANGEDSINCE.
ErrorCode IMAPSession::FetchMessages(const shared::IndexSet& uids, int kind,
                                     const std::vector<std::string>& extra_headers,
                                     std::vector<std::shared_ptr<IMAPMessage>>* messages, const std::string& modifier) {
  std::unordered_map<uint32_t, std::shared_ptr<IMAPMessage>> by_uid;
  const auto read = [&](Response& response) {
    if (response.size() < 4 || !response[2].Is("FETCH")) return;
    std::vector<IMAPValue>& items = response[3].list;
    uint32_t uid = 0;
    // The UID may stand anywhere among the items, so it is looked up before the others are read.
    for (size_t i = 0; i + 1 < items.size(); i += 2) {
      if (items[i].Is("UID")) uid = static_cast<uint32_t>(items[i + 1].Number());
    }
    // Servers also send FETCH answers that nobody asked for. Those for other messages, or without
    // a UID, are passed over.
    if (uid == 0 || !uids.ContainsIndex(uid)) return;
    // A change of flags comes as an answer of its own.
    std::shared_ptr<IMAPMessage>& message = by_uid[uid];
    if (!message) {
      message = std::make_shared<IMAPMessage>();
      message->uid = uid;
      messages->push_back(message);
    }
    for (size_t i = 0; i + 1 < items.size(); i += 2) {
      if (!ReadItem(items[i], items[i + 1], message.get())) message->structure.type.clear();
    }
  };
  const std::string items = " " + GetFetchItems(kind, extra_headers) + modifier;
  ErrorCode code = AskForNews();
  if (code != ErrorCode::None) return code;
  bool lacks_deleted = false;
  for (const std::string& set : SplitUids(uids)) {
    code = Fetch(IMAPCommand("UID FETCH " + set + items), read);
    // Gathered over the sets, because the next command overwrites status_.
    lacks_deleted |= platform::EqualsIgnoringCase(status_.code, "EXPUNGEISSUED");
    if (code != ErrorCode::None) break;
  }
  // The other kinds ask for no BODYSTRUCTURE, so its absence says nothing of whether a message
  // could be read.
  if (kind != kFetchListing) return code;
  // Of what another client has deleted just now some servers tell the size at most. What is there comes next time.
  if (lacks_deleted) std::erase_if(*messages, [](const auto& message) { return message->header.empty(); });
  // This comes after the deleted ones are out, or they would count as unreadable and turn a good
  // answer into Parse. Messages that could be read stay in the result even then.
  const bool unreadable =
      std::erase_if(*messages, [](const auto& message) { return message->structure.type.empty(); }) > 0;
  return code == ErrorCode::None && unreadable ? ErrorCode::Parse : code;
}

// With `changed` the server is asked to report the new flags, and the UIDs it names are added
// there. Without it, .SILENT spares that traffic.
ErrorCode IMAPSession::StoreFlags(const shared::IndexSet& uids, StoreKind kind, uint32_t flags,
                                  const std::vector<std::string>& keywords, shared::IndexSet* changed) {
  // StoreKind is the index, so the order here has to follow its values.
  static constexpr const char* kItems[] = {" +FLAGS", " -FLAGS", " FLAGS"};
  if (!AreAtoms(keywords)) return ErrorCode::Store;
  // A change of the deleted mark prepares or surrounds an expunge, which cannot be undone, so it
  // takes ConfirmFolder instead of AskForNews.
  const ErrorCode ready = flags & kDeleted ? ConfirmFolder() : AskForNews();
  if (ready != ErrorCode::None) return ready;
  // " +FLAGS" with the keyword x and no `changed` gives " +FLAGS.SILENT (x)".
  const std::string change =
      kItems[static_cast<int>(kind)] + std::string(changed ? " " : ".SILENT ") + FormatFlags(flags, keywords);
  const auto read = [&](const Response& response) {
    if (!changed || response.size() < 4 || !response[2].Is("FETCH")) return;
    const std::vector<IMAPValue>& items = response[3].list;
    for (size_t i = 0; i + 1 < items.size(); i += 2) {
      if (items[i].Is("UID")) changed->AddIndex(items[i + 1].Number());
    }
  };
  for (const std::string& set : SplitUids(uids)) {
    const ErrorCode code = Run(IMAPCommand("UID STORE " + set + change), ErrorCode::Store, read);
    if (code != ErrorCode::None) return code;
  }
  return ErrorCode::None;
}

// Removes messages that carry the deleted mark already; UID EXPUNGE passes over those in the set
// that lack it. So the mark has to be stored first, as DeleteMessages does.
ErrorCode IMAPSession::Expunge(const shared::IndexSet& uids) {
  if (uids.IsEmpty()) return ErrorCode::None;
  if (!Has("UIDPLUS")) return ExpungeAll(uids);
  for (const std::string& set : SplitUids(uids)) {
    const ErrorCode code = RunLong(IMAPCommand("UID EXPUNGE " + set), ErrorCode::Expunge);
    if (code != ErrorCode::None) return code;
  }
  return ErrorCode::None;
}

// EXPUNGE takes all that is marked, so what others have marked loses its mark meanwhile.
ErrorCode IMAPSession::ExpungeAll(const shared::IndexSet& uids) {
  // With 3, 5 and 8 marked and 5 to go, 3 and 8 lose their mark, EXPUNGE takes 5, and 3 and 8 are
  // marked again.
  shared::IndexSet others;
  reader_->search_result = &others;
  ErrorCode code = RunLong(IMAPCommand("UID SEARCH DELETED"), ErrorCode::Expunge);
  if (reader_) reader_->search_result = nullptr;
  if (code != ErrorCode::None) return code;
  others.RemoveIndexSet(uids);
  code = StoreFlags(others, StoreKind::Remove, kDeleted, {});
  // Not sent unless the marks of the others are off, for it would take those messages as well.
  if (code == ErrorCode::None) code = RunLong(IMAPCommand("EXPUNGE"), ErrorCode::Expunge);
  if (others.IsEmpty()) return code;
  // The marks are put back even when EXPUNGE failed. If the connection is lost, the folder is
  // selected anew for one more try. An error of the expunge itself outweighs one of the restoring.
  ErrorCode restored = stream() ? StoreFlags(others, StoreKind::Add, kDeleted, {}) : ErrorCode::Connection;
  if (restored == ErrorCode::Connection && Reselect() == ErrorCode::None) {
    restored = StoreFlags(others, StoreKind::Add, kDeleted, {});
  }
  return code == ErrorCode::None ? restored : code;
}

// Can be repeated after a broken connection: what is marked gets the same mark, and what is gone
// stays gone.
ErrorCode IMAPSession::DeleteMessages(const shared::IndexSet& uids) {
  const ErrorCode code = StoreFlags(uids, StoreKind::Add, kDeleted, {});
  return code == ErrorCode::None ? Expunge(uids) : code;
}

// Where the server hangs up again and again, it cannot read that message: its date and size have to do. When it does
// not tell those either, nothing is done.
ErrorCode IMAPSession::LeaveOutOthers(const std::map<uint32_t, KnownMessage>& known, shared::IndexSet* uids) {
  constexpr int kMostFailures = 2;
  // Known messages that are also in `uids`. Those in `uids` that are not known are not checked and
  // stay in.
  shared::IndexSet untold;
  for (const auto& [uid, message] : known) {
    if (uids->ContainsIndex(uid)) untold.AddIndex(uid);
  }
  ErrorCode code = untold.IsEmpty() ? ErrorCode::None : ConfirmFolder();
  uint64_t failed_at = 0;
  for (int failures = 0; code == ErrorCode::None && !untold.IsEmpty();) {
    const uint64_t first = untold.AllRanges().front().location;
    // Counts how often the same message was the first one left. If 7 stays first, `failures` goes
    // 0, 1, 2, and the third round asks for 7 alone, by date and size. Once another is first, it
    // starts at 0 again.
    failures = std::exchange(failed_at, first) == first ? failures + 1 : 0;
    const bool unreadable = failures == kMostFailures;
    std::vector<std::shared_ptr<IMAPMessage>> messages;
    code = FetchMessages(unreadable ? shared::IndexSet::CreateWithIndex(first) : untold,
                         unreadable ? kFetchDates : kFetchIdentity, {}, &messages);
    for (const auto& message : messages) {
      if (message->header.empty() && message->size == 0) continue;  // only its flags have changed just now
      untold.RemoveIndex(message->uid);
      // It has the UID but is another message than the known one, so the caller must not touch it.
      if (!known.at(message->uid).IsSame(*message)) uids->RemoveIndex(message->uid);
    }
    if (code == ErrorCode::None && !unreadable) break;  // the others are gone
    // That round asked for this one alone, so the loop goes on with the rest.
    if (unreadable) untold.RemoveIndex(first);
    // These failures are worth another round. Others, such as a lost connection, end the loop, as
    // does any failure of the round for a single message.
    if (!unreadable && (code == ErrorCode::Fetch || code == ErrorCode::Parse)) code = ErrorCode::None;
  }
  return code;
}

ErrorCode IMAPSession::CopyMessages(const shared::IndexSet& uids, const std::string& target, bool move,
                                    MovedResult* moved) {
  if (target.empty() || HasControlCharacter(target)) return ErrorCode::Copy;
  // A move deletes from the folder, so it takes the same check as storing the deleted mark.
  if (const ErrorCode code = move ? ConfirmFolder() : AskForNews(); code != ErrorCode::None) return code;
  moved->uid_validity = uid_validity_;
  // `moved` grows with each piece, so after a failure it still tells of the pieces before.
  for (const shared::IndexSet& piece : SplitForMove(uids)) {
    const ErrorCode code = CopyPiece(piece, target, move, moved);
    if (code != ErrorCode::None) return code;
  }
  return ErrorCode::None;
}

ErrorCode IMAPSession::CopyPiece(const shared::IndexSet& uids, const std::string& target, bool move,
                                 MovedResult* moved) {
  const auto read = [&](const Status& status) {  // "38505 304,319:320 3956:3958"
    if (!platform::EqualsIgnoringCase(status.code, "COPYUID")) return;
    const std::vector<std::string_view> words = shared::SplitAndTrim(status.argument, ' ');
    if (words.size() != 3) return;
    // The example gives UIDVALIDITY 38505 and the pairs 304 to 3956, 319 to 3957 and 320 to 3958.
    const std::vector<uint32_t> validity = ListNumbers(words[0], 1);
    // No more numbers than were sent can be right, so the count bounds what a huge range could
    // fill.
    const std::vector<uint32_t> from = ListNumbers(words[1], uids.Count()), to = ListNumbers(words[2], uids.Count());
    // Lists of different length cannot be paired. The copy still counts as done, only the new
    // numbers stay unknown.
    if (validity.empty() || from.size() != to.size()) return;
    moved->target_uid_validity = validity[0];
    for (size_t i = 0; i < from.size(); ++i) moved->uids.emplace_back(from[i], to[i]);
  };
  const bool at_once = move && Has("MOVE");
  IMAPCommand command((at_once ? "UID MOVE " : "UID COPY ") + FormatUids(uids) + " ");
  command.AddText(target);
  const auto run = [&] {
    return RunLong(command, ErrorCode::Copy, [&](const Response& response) {
      // For a MOVE the COPYUID may come in an untagged OK ahead of the final answer; for a COPY it
      // is in the final one, read from status_ below.
      if (response.size() == 3 && response[1].Is("OK")) read(ParseStatus(response));
    });
  };
  ErrorCode code = run();
  // One of them was expunged by another client just now, and none was copied. Once we have heard of it, it is left out.
  constexpr int kMostRepetitions = 3;
  for (int i = 0; i < kMostRepetitions && code == ErrorCode::Copy; ++i) {
    // Another refusal would only come again, so it ends the attempts.
    if (!platform::EqualsIgnoringCase(status_.code, "EXPUNGEISSUED")) break;
    // During NOOP the server may report expunged messages, which it may not do in answer to every
    // command.
    code = Run(IMAPCommand("NOOP"), ErrorCode::None);
    if (code == ErrorCode::None) code = run();
  }
  if (code != ErrorCode::None) return code;
  read(status_);
  if (!move || at_once) return ErrorCode::None;
  // The copies are there. Broken off here, a repetition would make them once more.
  code = DeleteMessages(uids);
  // The copy itself is not repeated, only the deletion, and only once.
  if (code == ErrorCode::Connection && Reselect() == ErrorCode::None) code = DeleteMessages(uids);
  return code;
}

// Sends the command up to the announced size, then the message, then the line end that completes
// the command. `result` is filled only when the server answers with APPENDUID.
ErrorCode IMAPSession::AppendMessage(const std::string& folder, MessageSource* message, uint32_t flags,
                                     const std::vector<std::string>& keywords, int64_t date, const Progress& progress,
                                     AppendResult* result) {
  if (folder.empty() || HasControlCharacter(folder)) return ErrorCode::NonExistantFolder;
  if (!AreAtoms(keywords)) return ErrorCode::Append;
  IMAPCommand command("APPEND ");
  command.AddText(folder).Add(" " + FormatFlags(flags, keywords) + " ");
  // With -1 no date is sent, and the server takes the current time.
  if (date != -1) command.Add("\"" + FormatIMAPDate(date) + "\" ");
  // A small message is sent without asking; a large one should not travel in vain.
  constexpr uint64_t kSmall = 64 * 1024;
  // With LITERAL+ a message of 65536 bytes is announced as {65536+} and follows at once. One of
  // 65537 bytes, or any without LITERAL+, waits for the server to ask for it.
  const bool waits = !Has("LITERAL+") || message->size() > kSmall;
  command.Add("{" + std::to_string(message->size()) + (waits ? "}" : "+}"));
  bool answered = false, go_ahead = !waits;
  ErrorCode code = Send(command, ErrorCode::Append, {}, &answered);
  if (code == ErrorCode::None && waits) code = ReadAnswer(ErrorCode::Append, {}, &go_ahead);
  // An answer that does not ask for the message means that it must not be sent, even when no error
  // came with it.
  if (code == ErrorCode::None && !go_ahead) code = ErrorCode::Append;
  if (code == ErrorCode::None) code = SendMessage(message, progress);
  if (code == ErrorCode::None) {
    code = AllowLong([&] {
      const ErrorCode written = Write("\r\n");
      return written == ErrorCode::None ? ReadAnswer(ErrorCode::Append, {}, nullptr) : written;
    });
  }
  // Reported as a missing folder, so that the caller can tell it from a refused message.
  if (code == ErrorCode::Append && platform::EqualsIgnoringCase(status_.code, "TRYCREATE")) {
    return ErrorCode::NonExistantFolder;
  }
  if (code != ErrorCode::None || !platform::EqualsIgnoringCase(status_.code, "APPENDUID")) return code;
  const std::vector<std::string_view> words = shared::SplitAndTrim(status_.argument, ' ');
  if (words.size() != 2) return code;
  // At most one number comes back, so the loop sets the field once or, when the word cannot be
  // read, not at all.
  for (const uint32_t number : ListNumbers(words[0], 1)) result->uid_validity = number;
  for (const uint32_t number : ListNumbers(words[1], 1)) result->uid = number;
  return code;
}

}  // namespace mail
