#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "shared/error.h"

namespace as {

// Bits, also of `supported_command` in an account's settings.
enum Command : uint32_t {
  kSync = 0x1,
  kSendMail = 0x2,
  kFolderSync = 0x200,
  kFolderCreate = 0x400,
  kFolderDelete = 0x800,
  kFolderUpdate = 0x1000,
  kMoveItems = 0x2000,
  kSettings = 0x20000,
  kPing = 0x40000,
  kItemOperations = 0x80000,
  kProvision = 0x100000,
};
uint32_t ParseCommandList(std::string_view text);  // "Sync,SendMail,…"; unknown names have no bit

// Bits, also of `supported_version`.
enum ProtocolVersion : uint32_t { kVersion14_0 = 0x10, kVersion14_1 = 0x20 };
uint32_t ParseProtocolVersions(std::string_view text);  // "12.1,14.0,…"
std::string ProtocolVersionString(uint32_t versions);   // the highest of them; "" for none

std::string MakeCommandURL(const std::string& server_url, const std::string& user, const std::string& device_id,
                           Command command);

enum FolderClass { kTasks = 0, kEmail = 1, kCalendar = 2, kContacts = 3, kSms = 4, kNotes = 5 };
FolderClass FolderTypeFromClass(std::string_view name);  // an unknown one is taken for kEmail
std::string FolderClassName(int type);                   // likewise

// Of --exchange-filter-type, for how many days mails are listed: 1 to 5, which go before the account's own.
std::optional<int> GetFilterTypeOverride();

// Whose status it is; the numbers are those of other callers.
enum class StatusOf {
  kGlobal = 0,
  kSync = 1,
  kMoveItems = 2,
  kPing = 3,
  kFolderCreate = 4,
  kFolderDelete = 5,
  kFolderUpdate = 6,
  kProvision = 7,
  kProvisionPolicy = 8,
  kHttp = 9,
};
// Net, with the status as its code, in a domain like "Exchange Sync Status" or "Exchange Http Error".
shared::ErrorPtr CreateStatusError(StatusOf command, int status);

}  // namespace as
