#pragma once

#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "protocol/exchange/exchange_request.h"

// The folders of an account. All of these commands take the key of the hierarchy, not that of a folder, and give the
// next one. "" is "0": everything is listed anew.
namespace as {

struct FolderSyncItem {
  std::string server_id, parent_id, display_name;
  int folder_type = 0;  // as the server numbers them
};

struct FolderSyncResponse {
  int status = 1;
  std::string sync_key;
  std::vector<FolderSyncItem> added, updated;
  std::vector<std::string> deleted;  // server ids
};

struct FolderSyncRequestSerializer : CommandSerializer<FolderSyncResponse> {
  Command command() const override { return kFolderSync; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::string sync_key;
};

// Those that hold mails. Their own key is "0".
std::vector<entity::Mailbox> FolderSyncItemsToMailboxes(const std::vector<FolderSyncItem>& items);

struct FolderCreateResponse {
  int status = 1;
  std::string sync_key, server_id;
};

struct FolderCreateRequestSerializer : CommandSerializer<FolderCreateResponse> {
  Command command() const override { return kFolderCreate; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::string sync_key, parent_id, display_name;  // parent "": the top
  int folder_type = 12;                           // a folder of mails that the user has made
};

struct FolderChangeResponse {
  int status = 1;
  std::string sync_key;
};

struct FolderDeleteRequestSerializer : CommandSerializer<FolderChangeResponse> {
  Command command() const override { return kFolderDelete; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::string sync_key, server_id;
};

struct FolderUpdateRequestSerializer : CommandSerializer<FolderChangeResponse> {
  Command command() const override { return kFolderUpdate; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  std::string sync_key, server_id, parent_id, display_name;  // parent "": the top
};

}  // namespace as
