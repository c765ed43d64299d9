#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace rorav {

// The bodies of what changes folders and the state of messages, and the answers.

struct FolderEntry {
  std::string id, name;
  bool system = false;
  bool locked = false;  // asks for a second login
};

struct FolderChange {
  std::string parent;  // "": as it was, or none
  std::string id;
  std::string name;  // "": as it was
};

// Folder ids are numbers; none: one of them is not.
std::optional<std::string> CreateFolderBody(const std::string& parent, const std::string& name);
std::optional<std::string> UpdateFolderBody(const FolderChange& change);
std::optional<std::string> DeleteFolderBody(const std::string& folder);
std::optional<std::string> EmptyFolderBody(const std::string& folder);  // what lies in it is gone for ever

bool ReadFolders(const std::string& json, std::vector<FolderEntry>* folders);
bool ReadCreatedFolder(const std::string& json, std::string* id);

// What becomes of messages; only what is set.
struct MessageChange {
  std::optional<bool> read, attached, replied, forwarded;
  std::optional<bool> starred;
  std::optional<int32_t> folder;  // they are moved there
  std::optional<bool> spam;       // they are reported as such, or as none
};
std::string DeleteMessagesBody(const std::vector<std::string>& ids);
std::string UpdateMessageInfosBody(const std::vector<std::string>& ids, const MessageChange& change);
std::string MarkAllReadBody(int32_t folder);

}  // namespace rorav
