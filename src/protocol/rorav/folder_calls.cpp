#include "protocol/rorav/folder_calls.h"

#include <charconv>

#include "shared/json.h"

namespace rorav {
namespace {

using shared::Json;

std::optional<int32_t> ParseFolderId(const std::string& text) {
  int32_t id = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, id);
  return error == std::errc() && rest == end ? std::optional(id) : std::nullopt;
}

// {"id": …, "parent": …, "name": …}, each where it is given. None: an id is no number.
std::optional<Json> MakeItem(const FolderChange& folder) {
  Json item = Json::MakeObject();
  for (const auto& [name, text] : {std::pair("id", &folder.id), std::pair("parent", &folder.parent)}) {
    if (text->empty()) continue;
    const auto id = ParseFolderId(*text);
    if (!id) return {};
    item.Set(name, *id);
  }
  if (!folder.name.empty()) item.Set("name", folder.name);
  return item;
}

std::string WriteItems(Json::Array items) {
  return shared::JsonWrite(Json::Object{{"items", std::move(items)}});
}

Json MakeFlags(const MessageChange& change, bool opposite) {
  Json flags;
  const auto set = [&](const char* name, const std::optional<bool>& value) {
    if (value) flags.Set(name, *value != opposite);
  };
  set("read", change.read);
  set("attached", change.attached);
  set("replied", change.replied);
  set("forwarded", change.forwarded);
  return flags;
}

}  // namespace

std::optional<std::string> CreateFolderBody(const std::string& parent, const std::string& name) {
  const auto item = MakeItem({parent, "", name});
  return item ? std::optional(WriteItems({*item})) : std::nullopt;
}

std::optional<std::string> UpdateFolderBody(const FolderChange& change) {
  const auto item = change.id.empty() ? std::nullopt : MakeItem(change);
  return item ? std::optional(WriteItems({*item})) : std::nullopt;
}

std::optional<std::string> DeleteFolderBody(const std::string& folder) {
  const auto id = ParseFolderId(folder);
  if (!id) return {};
  return shared::JsonWrite(Json::Object{{"ids", Json::Array{*id}}});
}

std::optional<std::string> EmptyFolderBody(const std::string& folder) {
  const auto id = ParseFolderId(folder);
  if (!id) return {};
  return shared::JsonWrite(Json::Object{{"id", *id}, {"permanently", true}});
}

bool ReadFolders(const std::string& json, std::vector<FolderEntry>* folders) {
  const Json list = shared::JsonRead(json);
  for (const Json& item : list.items()) {
    int32_t id = 0;
    if (!item.Get("id", &id)) continue;
    FolderEntry& folder = folders->emplace_back();
    folder.id = std::to_string(id);
    item.Get("name", &folder.name);
    if (const Json* const system = item.FindPath("flags.system")) system->Read(&folder.system);
    item.Get("auth2Locked", &folder.locked);
  }
  return list.IsArray();
}

bool ReadCreatedFolder(const std::string& json, std::string* id) {
  const Json list = shared::JsonRead(json);
  int32_t number = 0;
  if (list.items().size() != 1 || !list.items()[0].Read(&number) || number <= 0) return false;
  *id = std::to_string(number);
  return true;
}

std::string DeleteMessagesBody(const std::vector<std::string>& ids) {
  return shared::JsonWrite(Json::Object{{"ids", ids}});
}

std::string UpdateMessageInfosBody(const std::vector<std::string>& ids, const MessageChange& change) {
  Json attributes = Json::MakeObject();
  if (Json flags = MakeFlags(change, false); !flags.IsNull()) attributes.Set("flags", std::move(flags));
  if (change.starred) attributes.Set("label0", *change.starred ? 1 : 0);
  if (change.folder) attributes.Set("fid", *change.folder);
  Json body = Json::Object{{"ids", ids}, {"attrs", std::move(attributes)}};
  if (change.spam) {
    body.Set("reportType", *change.spam ? "spam" : "notspam");
    body.Set("spamType ", *change.spam ? "1" : "0");  // so the server calls it
  }
  return shared::JsonWrite(body);
}

std::string MarkAllReadBody(int32_t folder) {
  const MessageChange change = {.read = true};
  return shared::JsonWrite(Json::Object{
      {"fids", folder},
      {"attrs", Json::Object{{"flags", MakeFlags(change, false)}}},
      {"filter", Json::Object{{"flags", MakeFlags(change, true)}}},  // only those that differ
  });
}

}  // namespace rorav
