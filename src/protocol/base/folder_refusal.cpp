#include "protocol/base/folder_refusal.h"

#include <cstdint>
#include <string_view>

#include "protocol/rorav/mail_response.h"

namespace mail {
namespace {

// The numbers of each server. IMAP has none: it says why in words.
constexpr struct {
  std::string_view domain;
  uint32_t code;
  FolderRefusal refusal;
} kRefusals[] = {
    {rorav::kMailErrorDomain, rorav::kTooManyFolders, FolderRefusal::kTooMany},
    {rorav::kMailErrorDomain, rorav::kParentNotFound, FolderRefusal::kParentGone},
    {rorav::kMailErrorDomain, rorav::kFolderExists, FolderRefusal::kNameExists},
    {rorav::kMailErrorDomain, rorav::kInvalidFolderName, FolderRefusal::kInvalidName},
    {rorav::kMailErrorDomain, rorav::kInvalidFolderId, FolderRefusal::kGone},
    {rorav::kMailErrorDomain, rorav::kInvalidParent, FolderRefusal::kInvalidParent},
    {rorav::kMailErrorDomain, rorav::kForbidden, FolderRefusal::kInvalidParent},
    {rorav::kMailErrorDomain, rorav::kHasSubfolders, FolderRefusal::kHasSubfolders},
    {rorav::kMailErrorDomain, rorav::kFolderHasMails, FolderRefusal::kHasMails},
    {"Exchange Folder Create Status", 2, FolderRefusal::kNameExists},
    {"Exchange Folder Create Status", 3, FolderRefusal::kInvalidParent},  // one of the server's own
    {"Exchange Folder Create Status", 5, FolderRefusal::kParentGone},
    {"Exchange Folder Update Status", 2, FolderRefusal::kNameExists},
    {"Exchange Folder Update Status", 4, FolderRefusal::kGone},
    {"Exchange Folder Update Status", 5, FolderRefusal::kParentGone},
};

}  // namespace

FolderRefusal FolderRefusalOf(const shared::Error& error) {
  for (const auto& [domain, code, refusal] : kRefusals) {
    if (error.domain == domain && error.code == code) return refusal;
  }
  return FolderRefusal::kOther;
}

}  // namespace mail
