#pragma once

#include <set>
#include <string>
#include <vector>

#include "protocol/exchange/exchange_request.h"

namespace as {

// The server takes the recipients from the headers, Bcc among them. When it refuses the mail, the request ends with an
// error.
struct SendEmailResponse {
  int status = 1;
};

struct SendEmailRequestSerializer : CommandSerializer<SendEmailResponse> {
  SendEmailRequestSerializer();
  Command command() const override { return kSendMail; }
  RequestBody MakeBody() const override;
  std::string GetParameters() const override;
  std::optional<Result> Parse(std::string_view body) const override;
  shared::ErrorPtr MakeError(const Result& result) const override;

  std::shared_ptr<const std::string> mime;
  std::string client_id;  // a new one at first. With the same one the server sends a mail only once
  bool save_in_sent_items = true;
};

struct MailMove {
  std::string source_message_id, source_folder_id, destination_folder_id;
};

struct MoveItemsResponse {
  struct Item {
    std::string source_message_id, destination_message_id;
    int status = 0;  // 3: moved
  };
  int status = 1;
  std::vector<Item> items;  // in the order of the moves: the same id may be that of mails in two folders
};

struct MoveItemsRequestSerializer : CommandSerializer<MoveItemsResponse> {
  Command command() const override { return kMoveItems; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::vector<MailMove> moves;
};

struct FindMailsResponse {
  int status = 1;
  std::set<std::string> found, missing;  // ids. Of mails in neither it has said nothing that counts
};

// Asks whether the mails of a folder are there; their texts do not come along.
struct FindMailsRequestSerializer : CommandSerializer<FindMailsResponse> {
  Command command() const override { return kItemOperations; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::string folder_id;
  std::vector<std::string> mail_ids;
};

struct PingResponse {
  int status = 1;  // 1 nothing came, 2 folders changed, 5 another interval, 6 fewer folders, 7 first FolderSync
  std::vector<std::string> changed_folders;
  int heartbeat_interval = 0, max_folders = 0;  // with 5 and 6: what the server allows
};

// Waits at the server until a mail comes or the interval is over.
struct PingRequestSerializer : CommandSerializer<PingResponse> {
  Command command() const override { return kPing; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;
  int GetIdleLimit() const override;

  struct Folder {
    std::string id;
    int type = kEmail;
  };
  int heartbeat_interval = 900;  // seconds
  std::vector<Folder> folders;   // none: as last time
};

}  // namespace as
