#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "protocol/exchange/wbxml.h"
#include "tests/peers/http_server.h"

namespace test {

// A small ActiveSync server that keeps to the protocol where SOGo does not: each folder knows its last two keys, and
// answers an older one with status 3; a policy has to be accepted; two commands at once are noticed.
// Tests lay answers before its own.
class StrictExchange {
 public:
  struct Mail {
    std::string message;
    bool is_read = false, is_flagged = false;
  };

  static constexpr char kCommands[] =
      "Sync,SendMail,FolderSync,FolderCreate,FolderDelete,FolderUpdate,MoveItems,Settings,Ping,ItemOperations,"
      "Provision";

  explicit StrictExchange(std::optional<Certificate> certificate = std::nullopt)
      : http_([this](const HttpRequest& request) { return Answer(request); }, std::move(certificate)) {}
  uint16_t port() const { return http_.port(); }
  // The next command of that name gets this answer; with `does_it` the server has done it all the same.
  void AnswerNext(const std::string& command, HttpAnswer answer, bool does_it = false);
  void DoNext(const std::string& command, int times);           // before it gives the answers that are laid after that
  void SetPolicy(const std::string& key, bool told_by_status);  // the clients have yet to accept it
  void ForgetClients();                                         // no key is known any more
  void Deliver(const std::string& folder, const std::string& message);
  void Remove(const std::string& folder, const std::string& subject, bool tells_it = true);
  void SetFindsMails(bool finds);                  // when it is asked for single ones
  void SetTellsFoldersOnce(bool once);             // whatever key the client names
  void SetTellsMissingTargets(bool tells);         // of moves; else it says that the mail is not there
  std::string AddFolder(const std::string& name);  // its id
  void RemoveFolder(const std::string& id);
  void RenameFolder(const std::string& id, const std::string& name);

  std::vector<std::string> Subjects(const std::string& folder);  // "*": flagged, "!": unread
  std::vector<std::string> FolderNames();
  std::vector<std::string> sent();
  std::vector<as::Element> Requests(const std::string& command);  // so far
  bool has_overlapped();

 private:
  struct Change {
    enum Kind { kAdd, kUpdate, kDelete } kind;
    std::string id;
  };
  struct Key {
    std::string text;
    size_t position = 0;  // in the changes
  };
  struct Folder {
    std::string name;
    int type = 12;
    std::map<std::string, Mail> mails;  // by id
    std::vector<Change> changes;
    Key current, previous;
    size_t told = 0;  // changes: to an older key a listing has them again, but other commands answer a key behind them
  };

  HttpAnswer Answer(const HttpRequest& request);
  HttpAnswer Do(const std::string& command, const HttpRequest& request);
  void NoticeOverlaps(std::unique_lock<std::mutex>* lock);
  std::string Sync(as::Element* request);
  std::string SyncFolder(const std::string& id, as::Element* request);
  std::string SyncFolders(as::Element* request);
  std::string ChangeFolders(const std::string& command, as::Element* request);
  std::string Move(as::Element* request);
  std::string FetchItems(as::Element* request);
  std::string TellUser();
  std::string Provision(as::Element* request);
  void AddMail(Folder* folder, Mail mail);
  std::string NextKey() { return "k" + std::to_string(++last_key_); }

  std::mutex mutex_;
  std::map<std::string, Folder> folders_ = {{"in", {"Inbox", 2}}, {"bin", {"Trash", 4}}, {"out", {"Sent", 5}}};
  std::vector<Change> folder_changes_ = {{Change::kAdd, "in"}, {Change::kAdd, "bin"}, {Change::kAdd, "out"}};
  Key folder_key_;
  int last_key_ = 0, last_id_ = 0;
  std::string policy_ = "0";
  bool tells_policy_by_status_ = false, is_busy_ = false, has_overlapped_ = false, finds_mails_ = true,
       tells_folders_once_ = false, tells_missing_targets_ = true;
  std::vector<std::string> sent_;
  std::set<std::string> sent_ids_;  // that the clients gave them
  std::map<std::string, std::deque<std::pair<std::optional<HttpAnswer>, bool>>> next_;
  std::vector<std::pair<std::string, std::string>> requests_;
  HttpServer http_;
};

}  // namespace test
