#include "protocol/exchange/mail_commands.h"

#include <algorithm>

#include "platform/base/ids.h"
#include "protocol/exchange/wbxml.h"

namespace as {
namespace {

// Without a place for anything else.
bool TakesBareMails(const entity::ActiveSyncServerConfig& server) {
  return static_cast<uint32_t>(server.supported_version) < kVersion14_0;
}

}  // namespace

SendEmailRequestSerializer::SendEmailRequestSerializer() : client_id(platform::NewGuid()) {}

// Unless it is told to, the server keeps no copy.
std::string SendEmailRequestSerializer::GetParameters() const {
  return TakesBareMails(*server) && save_in_sent_items ? "&SaveInSent=T" : "";
}

RequestBody SendEmailRequestSerializer::MakeBody() const {
  if (TakesBareMails(*server)) return {"message/rfc822", *mime};
  WbxmlWriter body;
  body.Add("ComposeMail:SendMail", [&] {
    body.Add("ComposeMail:ClientId", client_id);
    if (save_in_sent_items) body.Add("ComposeMail:SaveInSentItems");
    body.AddOpaque("ComposeMail:Mime", *mime);
  });
  return {kWbxmlType, body.Take()};
}

std::optional<SendEmailResponse> SendEmailRequestSerializer::Parse(std::string_view body) const {
  SendEmailResponse response;
  if (body.empty()) return response;
  std::optional<Element> root = ReadWbxml(body);
  if (!root) return {};
  root->Read("ComposeMail:Status", &response.status);
  return response;
}

// A request that came twice, through a relay or after a repair, was taken the first time.
shared::ErrorPtr SendEmailRequestSerializer::MakeError(const SendEmailResponse& response) const {
  constexpr int kSent = 1, kSentBefore = 118;
  const bool is_sent = response.status == kSent || response.status == kSentBefore;
  return is_sent ? nullptr : CreateStatusError(StatusOf::kGlobal, response.status);
}

RequestBody MoveItemsRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Move:MoveItems", [&] {
    for (const MailMove& move : moves) {
      body.Add("Move:Move", [&] {
        body.Add("Move:SrcMsgId", move.source_message_id);
        body.Add("Move:SrcFldId", move.source_folder_id);
        body.Add("Move:DstFldId", move.destination_folder_id);
      });
    }
  });
  return {kWbxmlType, body.Take()};
}

std::optional<MoveItemsResponse> MoveItemsRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Move:MoveItems")) return {};
  MoveItemsResponse response;
  root->Read("Move:Status", &response.status);
  for (Element& each : root->children) {
    if (each.tag != Tag("Move:Response")) continue;
    MoveItemsResponse::Item& item = response.items.emplace_back();
    each.Take("Move:SrcMsgId", &item.source_message_id);
    each.Take("Move:DstMsgId", &item.destination_message_id);
    each.Read("Move:Status", &item.status);
  }
  return response;
}

RequestBody PingRequestSerializer::MakeBody() const {
  WbxmlWriter body;
  body.Add("Ping:Ping", [&] {
    body.Add("Ping:HeartbeatInterval", heartbeat_interval);
    if (folders.empty()) return;
    body.Add("Ping:Folders", [&] {
      for (const Folder& folder : folders) {
        body.Add("Ping:Folder", [&] {
          body.Add("Ping:Id", folder.id);
          body.Add("Ping:Class", FolderClassName(folder.type));
        });
      }
    });
  });
  return {kWbxmlType, body.Take()};
}

int PingRequestSerializer::GetIdleLimit() const {
  return heartbeat_interval + 60;
}

std::optional<PingResponse> PingRequestSerializer::Parse(std::string_view body) const {
  std::optional<Element> root = ReadWbxml(body);
  if (!root || root->tag != Tag("Ping:Ping")) return {};
  PingResponse response;
  root->Read("Ping:Status", &response.status);
  root->Read("Ping:HeartbeatInterval", &response.heartbeat_interval);
  root->Read("Ping:MaxFolders", &response.max_folders);
  if (Element* const folders = root->Find("Ping:Folders")) {
    for (Element& folder : folders->children) response.changed_folders.push_back(std::move(folder.text));
  }
  return response;
}

}  // namespace as
