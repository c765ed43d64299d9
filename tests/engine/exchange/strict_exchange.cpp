/*
 * An ActiveSync server in memory that holds a client strictly to its sync keys. Answer takes each
 * request, notes it, serves an answer the test has prepared, if any, and otherwise lets Do pass it
 * to the handler of the command. Mails and folders have lists of changes, and a sync key is a name
 * for a position in such a list, so a handler tells what lies behind the key it was given. The
 * test changes the content and reads the results from its own thread; mutex_ guards the state, and
 * Do and what it calls expect it to be held.
 */
#include "tests/engine/exchange/strict_exchange.h"

#include <unistd.h>

#include <algorithm>

namespace test {
namespace {

using as::Element;
using as::Tag;
using as::WbxmlWriter;

// The text is empty when the element is null or Take finds no such child, so handlers can treat a
// missing value like an empty one.
std::string TextOf(Element* element, Tag child) {
  std::string text;
  if (element) element->Take(child, &text);
  return text;
}

// "Subject: one\r\n" gives "one". The message needs this header with a CRLF line end.
std::string SubjectOf(const std::string& message) {
  const size_t subject = message.find("Subject: ") + 9;
  return message.substr(subject, message.find('\r', subject) - subject);
}

// A listing cuts long ones.
void WriteMail(const std::string& id, const StrictExchange::Mail& mail, bool whole, WbxmlWriter* body) {
  // A message of 150'000 bytes is listed with its first 100'000 and marked as truncated; one of
  // exactly 100'000 is not cut. With whole set, as for a Fetch, nothing is cut.
  constexpr size_t kMostListed = 100'000;
  const bool is_cut = !whole && mail.message.size() > kMostListed;
  body->Add("AirSync:ServerId", id);
  body->Add("AirSync:ApplicationData", [&] {
    body->Add("Email:Subject", SubjectOf(mail.message));
    body->Add("Email:DateReceived", "2026-02-02T10:00:00.000Z");
    body->Add("Email:Read", mail.is_read);
    // Status 2 is a star and 0 none; SyncFolder reads the client's changes by the same rule.
    body->Add("Email:Flag", [&] { body->Add("Email:Status", mail.is_flagged ? 2 : 0); });
    body->Add("AirSyncBase:Body", [&] {
      // Type 4 is MIME: the data is the message with its headers, not just a text.
      body->Add("AirSyncBase:Type", 4);
      if (is_cut) body->Add("AirSyncBase:Truncated", 1);
      body->AddOpaque("AirSyncBase:Data", mail.message.substr(0, is_cut ? kMostListed : std::string::npos));
    });
  });
}

}  // namespace

// Answers wait in a queue for each command, first in, first out. With does_it the command is
// carried out and its own answer dropped, as if that had been lost on the way.
void StrictExchange::AnswerNext(const std::string& command, HttpAnswer answer, bool does_it) {
  const std::lock_guard lock(mutex_);
  next_[command].emplace_back(std::move(answer), does_it);
}

// Queues normal handling in front of a later prepared answer: DoNext("Sync", 2) and then
// AnswerNext("Sync", ...) leaves two Syncs alone and meets the third.
void StrictExchange::DoNext(const std::string& command, int times) {
  const std::lock_guard lock(mutex_);
  for (int i = 0; i < times; ++i) next_[command].emplace_back(std::nullopt, true);
}

// From now on a request with another policy key is refused until the client has fetched this one
// by Provision. told_by_status chooses between a status in the body and an HTTP code.
void StrictExchange::SetPolicy(const std::string& key, bool told_by_status) {
  const std::lock_guard lock(mutex_);
  policy_ = key;
  tells_policy_by_status_ = told_by_status;
}

// With false, ItemOperations reports every mail as not found, while Sync goes on as before.
void StrictExchange::SetFindsMails(bool finds) {
  const std::lock_guard lock(mutex_);
  finds_mails_ = finds;
}

// With true, FolderSync takes any key and goes on from the last position, so a change is told once
// even if the client never got the answer.
void StrictExchange::SetTellsFoldersOnce(bool once) {
  const std::lock_guard lock(mutex_);
  tells_folders_once_ = once;
}

void StrictExchange::SetTellsMissingTargets(bool tells) {
  const std::lock_guard lock(mutex_);
  tells_missing_targets_ = tells;
}

// Mails and folders stay, but the keys the clients hold match nothing now: Sync answers with
// status 3 and FolderSync with 9, unless it tells folders once.
void StrictExchange::ForgetClients() {
  const std::lock_guard lock(mutex_);
  folder_key_ = {};
  for (auto& [id, folder] : folders_) folder.current = folder.previous = {};
}

// Each mail gets a fresh id, also one that is moved here, since the counter never goes back. Move
// relies on last_id_ being the id of the mail added last.
void StrictExchange::AddMail(Folder* folder, Mail mail) {
  const std::string id = "m" + std::to_string(++last_id_);
  folder->mails[id] = std::move(mail);
  folder->changes.push_back({Change::kAdd, id});
}

void StrictExchange::Deliver(const std::string& folder, const std::string& message) {
  const std::lock_guard lock(mutex_);
  AddMail(&folders_.at(folder), {message});
}

// Takes out all mails with that subject. Without tells_it no change is noted, so a client that
// knows the mail hears nothing of it.
void StrictExchange::Remove(const std::string& folder, const std::string& subject, bool tells_it) {
  const std::lock_guard lock(mutex_);
  Folder& from = folders_.at(folder);
  std::erase_if(from.mails, [&](const auto& mail) {
    if (SubjectOf(mail.second.message) != subject) return false;
    if (tells_it) from.changes.push_back({Change::kDelete, mail.first});
    return true;
  });
}

// The id returned here is what the other methods want as the folder. Mails and folders share one
// counter and differ in the letter in front.
std::string StrictExchange::AddFolder(const std::string& name) {
  const std::lock_guard lock(mutex_);
  const std::string id = "f" + std::to_string(++last_id_);
  folders_[id].name = name;
  folder_changes_.push_back({Change::kAdd, id});
  return id;
}

// The mails go with the folder, without changes of their own; a later Sync of this id gets status
// 12.
void StrictExchange::RemoveFolder(const std::string& id) {
  const std::lock_guard lock(mutex_);
  folders_.erase(id);
  folder_changes_.push_back({Change::kDelete, id});
}

void StrictExchange::RenameFolder(const std::string& id, const std::string& name) {
  const std::lock_guard lock(mutex_);
  folders_.at(id).name = name;
  folder_changes_.push_back({Change::kUpdate, id});
}

std::vector<std::string> StrictExchange::Subjects(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> subjects;
  for (const auto& [id, mail] : folders_.at(folder).mails) {
    // Uses marks for the state on the server: "one!*" is unread and starred.
    subjects.push_back(SubjectOf(mail.message) + (mail.is_read ? "" : "!") + (mail.is_flagged ? "*" : ""));
  }
  return subjects;
}

std::vector<std::string> StrictExchange::FolderNames() {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> names;
  for (const auto& [id, folder] : folders_) names.push_back(folder.name);
  return names;
}

std::vector<std::string> StrictExchange::sent() {
  const std::lock_guard lock(mutex_);
  return sent_;
}

std::vector<Element> StrictExchange::Requests(const std::string& command) {
  const std::lock_guard lock(mutex_);
  std::vector<Element> requests;
  for (const auto& [name, body] : requests_) {
    // The noted bytes are read anew on each call, as handlers may take texts out of the element
    // they work on. A body that cannot be read gives an empty Element, so the number of requests
    // stays right.
    if (name == command) requests.push_back(as::ReadWbxml(body).value_or(Element()));
  }
  return requests;
}

bool StrictExchange::has_overlapped() {
  const std::lock_guard lock(mutex_);
  return has_overlapped_;
}

HttpAnswer StrictExchange::Answer(const HttpRequest& request) {
  if (request.method == "OPTIONS") {
    return {200, "", {"MS-ASProtocolVersions: 14.1", "MS-ASProtocolCommands: " + std::string(kCommands)}};
  }
  // All that follows "Cmd=" is the command, so it has to be the last parameter:
  // "?User=anna&Cmd=Sync" gives "Sync".
  const std::string command = request.target.substr(request.target.find("Cmd=") + 4);
  std::unique_lock lock(mutex_);
  if (command == "Sync" || command == "MoveItems" || command.starts_with("Folder")) NoticeOverlaps(&lock);
  requests_.emplace_back(command, request.body);  // who hears of it may end the client, and the next one meets nobody
  // There are three cases: an entry without an answer is handled as usual, one with does_it
  // changes the state but sends the prepared answer, and one without it leaves the state alone.
  if (auto& next = next_[command]; !next.empty()) {
    auto [answer, does_it] = std::move(next.front());
    next.pop_front();
    if (!answer) return Do(command, request);
    if (does_it) Do(command, request);
    return *answer;
  }
  return Do(command, request);
}

// Stays busy for 20 ms with the lock released; another such request that comes meanwhile finds
// is_busy_ already set. With the lock held it would just wait outside and never be noticed. The
// caller has the lock before and after.
void StrictExchange::NoticeOverlaps(std::unique_lock<std::mutex>* lock) {
  has_overlapped_ |= std::exchange(is_busy_, true);
  lock->unlock();
  usleep(20'000);
  lock->lock();
  is_busy_ = false;
}

HttpAnswer StrictExchange::Do(const std::string& command, const HttpRequest& request) {
  std::optional<Element> body = as::ReadWbxml(request.body);
  if (!body) return {400};
  // Must come before the check of the policy key, since Provision is how a client gets the key.
  if (command == "Provision") return {200, Provision(&*body)};
  if (request.Header("x-ms-policykey") != policy_) {
    if (!tells_policy_by_status_) return {449};
    WbxmlWriter refusal;
    // The refusal has the root tag of the request, so the client can read it as the answer to its
    // own command; just the status tag differs between Sync and the rest.
    refusal.Add(body->tag,
                [&] { refusal.Add(command == "Sync" ? Tag("AirSync:Status") : Tag("FolderHierarchy:Status"), 142); });
    return {200, refusal.Take()};
  }
  if (command == "Sync") return {200, Sync(&*body)};
  if (command == "FolderSync") return {200, SyncFolders(&*body)};
  if (command == "MoveItems") return {200, Move(&*body)};
  if (command == "ItemOperations") return {200, FetchItems(&*body)};
  // Stands after FolderSync, which begins with the same word and would end up here otherwise.
  if (command.starts_with("Folder")) return {200, ChangeFolders(command, &*body)};
  if (command == "Settings") return {200, TellUser()};
  if (command != "SendMail") return {501};
  // A ClientId counts once: a letter that is repeated because its answer was lost gets a status
  // and is not sent again.
  if (!sent_ids_.insert(TextOf(&*body, "ComposeMail:ClientId")).second) {
    constexpr int kSentBefore = 118;
    WbxmlWriter answer;
    answer.Add("ComposeMail:SendMail", [&] { answer.Add("ComposeMail:Status", kSentBefore); });
    return {200, answer.Take()};
  }
  sent_.push_back(TextOf(&*body, "ComposeMail:Mime"));
  // The copy is marked as read and gets an id and a change like any mail, so the client finds it
  // by syncing "out".
  if (body->Find("ComposeMail:SaveInSentItems")) AddMail(&folders_.at("out"), {sent_.back(), true});
  return {200, ""};
}

// Without the texts.
std::string StrictExchange::FetchItems(Element* request) {
  constexpr int kFound = 1, kNotFound = 6;
  WbxmlWriter body;
  body.Add("ItemOperations:ItemOperations", [&] {
    body.Add("ItemOperations:Status", 1);
    body.Add("ItemOperations:Response", [&] {
      // Each asked mail gets an answer of its own, in the order of the request, so one that is
      // missing does not spoil the others.
      for (Element& fetch : request->children) {
        const std::string id = TextOf(&fetch, "AirSync:ServerId");
        const auto folder = folders_.find(TextOf(&fetch, "AirSync:CollectionId"));
        const bool is_there = finds_mails_ && folder != folders_.end() && folder->second.mails.contains(id);
        body.Add("ItemOperations:Fetch", [&] {
          body.Add("ItemOperations:Status", is_there ? kFound : kNotFound);
          body.Add("AirSync:ServerId", id);
          if (!is_there) return;
          body.Add("ItemOperations:Properties",
                   [&] { body.Add("Email:Subject", SubjectOf(folder->second.mails.at(id).message)); });
        });
      }
    });
  });
  return body.Take();
}

std::string StrictExchange::TellUser() {
  WbxmlWriter body;
  body.Add("Settings:Settings", [&] { body.Add("Settings:Status", 1); });
  return body.Take();
}

std::string StrictExchange::Provision(Element* request) {
  Element* const policies = request->Find("Provision:Policies");
  Element* const policy = policies ? policies->Find("Provision:Policy") : nullptr;
  // Runs in two steps: the first request gets the key "offered", and one that sends "offered" back
  // gets the real policy_. Without a policy in the request nothing is accepted yet.
  const bool accepts = policy && TextOf(policy, "Provision:PolicyKey") == "offered";
  WbxmlWriter body;
  body.Add("Provision:Provision", [&] {
    body.Add("Provision:Status", 1);
    body.Add("Provision:Policies", [&] {
      body.Add("Provision:Policy", [&] {
        body.Add("Provision:PolicyType", "MS-EAS-Provisioning-WBXML");
        body.Add("Provision:Status", 1);
        body.Add("Provision:PolicyKey", accepts ? policy_ : "offered");
      });
    });
  });
  return body.Take();
}

std::string StrictExchange::Sync(Element* request) {
  Element* const collections = request->Find("AirSync:Collections");
  Element* const collection = collections ? collections->Find("AirSync:Collection") : nullptr;
  // Serves the first collection of a request; without one the answer is empty.
  return collection ? SyncFolder(TextOf(collection, "AirSync:CollectionId"), collection) : "";
}

std::string StrictExchange::SyncFolder(const std::string& id, Element* request) {
  // Tells at most three changes at a time. With five, the first answer has 0 to 2 and says that
  // more is available, the next has 3 and 4, and the one after is empty. The current key and the
  // one before are valid, so a client that missed an answer can ask once more from the same place.
  constexpr size_t kWindow = 3;
  const std::string key = TextOf(request, "AirSync:SyncKey");
  const auto found = folders_.find(id);
  WbxmlWriter body;
  // Writes the frame around an answer; an empty next leaves the key out, and add fills in the rest
  // of the collection.
  const auto write = [&](int status, const std::string& next, const auto& add) {
    body.Add("AirSync:Sync", [&] {
      body.Add("AirSync:Collections", [&] {
        body.Add("AirSync:Collection", [&] {
          if (!next.empty()) body.Add("AirSync:SyncKey", next);
          body.Add("AirSync:CollectionId", id);
          body.Add("AirSync:Status", status);
          add();
        });
      });
    });
    return body.Take();
  };
  if (found == folders_.end()) return write(12, "", [] {});
  Folder& folder = found->second;
  if (key == "0") {
    // Starts over: the list is rebuilt from the mails that are there now, and old keys become
    // invalid. The answer has just the new key; the mails come with the next request.
    folder.changes.clear();
    for (const auto& [mail_id, mail] : folder.mails) folder.changes.push_back({Change::kAdd, mail_id});
    folder.previous = {};
    folder.current = {NextKey(), 0};
    folder.told = 0;
    return write(1, folder.current.text, [] {});
  }
  // An unknown key gets status 3, and the client has to begin again with "0".
  if (key != folder.current.text && key != folder.previous.text) return write(3, "0", [] {});
  const Key known = key == folder.current.text ? folder.current : folder.previous;
  size_t position = known.position;
  Element* const wanted = request->Find("AirSync:Commands");
  std::vector<Change> changes;
  if (!wanted) {
    while (position < folder.changes.size() && changes.size() < kWindow) changes.push_back(folder.changes[position++]);
    // With nothing new the body is empty and the keys stay, so the client goes on with the one it
    // has.
    if (changes.empty()) return "";
    // Remembers the furthest place ever told; a repeated request must not set it back.
    folder.told = std::max(folder.told, position);
  } else {
    // A request with commands is told no changes. Its new key stands at the furthest place told,
    // even if the request came with the older key: after position 0 was answered up to 3, it goes
    // on at 3, and a client that missed those three does not get them again.
    position = folder.told;
  }
  folder.previous = known;
  folder.current = {NextKey(), position};
  return write(1, folder.current.text, [&] {
    if (position < folder.changes.size() && !wanted) body.Add("AirSync:MoreAvailable");
    if (wanted) {
      // Only fetched mails and failures are answered; a change or deletion that worked leaves no
      // entry.
      body.Add("AirSync:Responses", [&] {
        for (Element& each : wanted->children) {
          const std::string mail_id = TextOf(&each, "AirSync:ServerId");
          const auto mail = folder.mails.find(mail_id);
          if (each.tag == Tag("AirSync:Fetch")) {
            body.Add("AirSync:Fetch", [&] {
              body.Add("AirSync:Status", mail == folder.mails.end() ? 8 : 1);
              if (mail == folder.mails.end()) return body.Add("AirSync:ServerId", mail_id);
              WriteMail(mail_id, mail->second, true, &body);
            });
          } else if (mail == folder.mails.end()) {
            body.Add(each.tag, [&] {
              body.Add("AirSync:ServerId", mail_id);
              body.Add("AirSync:Status", 8);
            });
          } else if (each.tag == Tag("AirSync:Delete")) {
            // No change is noted, as the client that asked for it knows; an addition still waiting
            // in the list is passed over later because the mail is missing.
            folder.mails.erase(mail);
          } else if (Element* const data = each.Find("AirSync:ApplicationData")) {
            // Starts from the present state, so a command that names only the star leaves "read"
            // as it is, and the other way round.
            int read = mail->second.is_read, flag = mail->second.is_flagged ? 2 : 0;
            data->Read("Email:Read", &read);
            if (Element* const flagged = data->Find("Email:Flag")) flagged->Read("Email:Status", &flag);
            mail->second.is_read = read == 1;
            mail->second.is_flagged = flag == 2;
          }
        }
      });
      return;
    }
    body.Add("AirSync:Commands", [&] {
      for (const Change& change : changes) {
        const auto mail = folder.mails.find(change.id);
        if (change.kind == Change::kDelete) {
          // The deletion is told even if the addition was not, while an addition whose mail has
          // gone is left out.
          body.Add("AirSync:Delete", [&] { body.Add("AirSync:ServerId", change.id); });
        } else if (mail != folder.mails.end()) {
          body.Add("AirSync:Add", [&] { WriteMail(change.id, mail->second, false, &body); });
        }
      }
    });
  });
}

std::string StrictExchange::SyncFolders(Element* request) {
  const std::string key = TextOf(request, "FolderHierarchy:SyncKey");
  WbxmlWriter body;
  const bool is_full = key == "0";
  // The position is that of the last key, so it has to be read before a new key is set below. Only
  // one key is valid here: an older one gets status 9, unless folders are told once.
  const size_t known = is_full ? 0 : folder_key_.position;
  const bool is_known = is_full || tells_folders_once_ || key == folder_key_.text;
  if (is_known) folder_key_ = {NextKey(), folder_changes_.size()};
  body.Add("FolderHierarchy:FolderSync", [&] {
    body.Add("FolderHierarchy:Status", is_known ? 1 : 9);
    if (!is_known) return;
    body.Add("FolderHierarchy:SyncKey", folder_key_.text);
    body.Add("FolderHierarchy:Changes", [&] {
      for (size_t i = known; i < folder_changes_.size(); ++i) {
        const Change& change = folder_changes_[i];
        const auto folder = folders_.find(change.id);
        // Who starts from "0" knows no folders, so deletions are left out. A folder that was added
        // and has gone since is left out, too, and a renamed one has its present name in each
        // entry.
        if (change.kind == Change::kDelete && !is_full) {
          body.Add("FolderHierarchy:Delete", [&] { body.Add("FolderHierarchy:ServerId", change.id); });
        }
        if (change.kind == Change::kDelete || folder == folders_.end()) continue;
        body.Add(change.kind == Change::kAdd ? Tag("FolderHierarchy:Add") : Tag("FolderHierarchy:Update"), [&] {
          body.Add("FolderHierarchy:ServerId", change.id);
          body.Add("FolderHierarchy:ParentId", "0");
          body.Add("FolderHierarchy:DisplayName", folder->second.name);
          body.Add("FolderHierarchy:Type", folder->second.type);
        });
      }
    });
  });
  return body.Take();
}

std::string StrictExchange::ChangeFolders(const std::string& command, Element* request) {
  constexpr int kDone = 1, kExists = 2, kUnknownKey = 9;
  const std::string name = TextOf(request, "FolderHierarchy:DisplayName");
  const bool is_new = command == "FolderCreate";
  std::string id = TextOf(request, "FolderHierarchy:ServerId");
  // Without the current key nothing is changed, and the client has to do a FolderSync first.
  int status = TextOf(request, "FolderHierarchy:SyncKey") == folder_key_.text ? kDone : kUnknownKey;
  const bool exists = std::ranges::any_of(folders_, [&](const auto& each) { return each.second.name == name; });
  // Only a new folder is refused for its name; a rename is not checked.
  if (status == kDone && is_new && exists) status = kExists;
  if (status == kDone) {
    if (is_new) id = "f" + std::to_string(++last_id_);
    if (command == "FolderDelete") {
      folders_.erase(id);
    } else {
      folders_[id].name = name;
    }
    folder_changes_.push_back({is_new                      ? Change::kAdd
                               : command == "FolderUpdate" ? Change::kUpdate
                                                           : Change::kDelete,
                               id});
    // The new key stands behind this change, so the next FolderSync does not tell it back to the
    // client that made it.
    folder_key_ = {NextKey(), folder_changes_.size()};
  }
  WbxmlWriter body;
  // Answers with the tag of the request, so one code serves all three commands; only a creation
  // has an id to give back.
  body.Add(request->tag, [&] {
    body.Add("FolderHierarchy:Status", status);
    if (status != kDone) return;
    body.Add("FolderHierarchy:SyncKey", folder_key_.text);
    if (is_new) body.Add("FolderHierarchy:ServerId", id);
  });
  return body.Take();
}

std::string StrictExchange::Move(Element* request) {
  constexpr int kNoSource = 1, kNoTarget = 2, kMoved = 3;
  WbxmlWriter body;
  body.Add("Move:MoveItems", [&] {
    for (Element& move : request->children) {
      const std::string id = TextOf(&move, "Move:SrcMsgId");
      const auto from = folders_.find(TextOf(&move, "Move:SrcFldId")),
                 to = folders_.find(TextOf(&move, "Move:DstFldId"));
      int status = kMoved;
      if (from == folders_.end() || !from->second.mails.contains(id)) status = kNoSource;
      // Checked last, so a missing target decides the status even if the source is missing as
      // well.
      if (to == folders_.end()) status = tells_missing_targets_ ? kNoTarget : kNoSource;
      if (status == kMoved) {
        // The mail leaves its folder and gets a new id in the other. Both folders note a change,
        // so the next Sync of each tells it.
        AddMail(&to->second, from->second.mails.extract(id).mapped());
        from->second.changes.push_back({Change::kDelete, id});
      }
      body.Add("Move:Response", [&] {
        body.Add("Move:SrcMsgId", id);
        body.Add("Move:Status", status);
        // The id given by AddMail just now; nothing may raise last_id_ between the two.
        if (status == kMoved) body.Add("Move:DstMsgId", "m" + std::to_string(last_id_));
      });
    }
  });
  return body.Take();
}

}  // namespace test
