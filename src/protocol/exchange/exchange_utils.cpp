/*
 * Translates between the protocol's names and numbers and the program's own values. Commands,
 * versions and classes stand in tables where the position is the meaning: it is a bit for commands
 * and versions, and the enum's value for classes. Status codes have a table of texts for each kind
 * of command and a shared one behind them, which CreateStatusError searches in this order to build
 * an error. Nothing here keeps state, so the functions can be called in any order; the order of
 * the table entries, however, must not change.
 */
#include "protocol/exchange/exchange_utils.h"

#include <algorithm>
#include <charconv>
#include <span>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/text.h"
#include "shared/url_text.h"

namespace as {
namespace {

// The first has bit 1, each next one the next bit.
constexpr std::string_view kCommands[] = {"Sync",
                                          "SendMail",
                                          "SmartForward",
                                          "SmartReply",
                                          "GetAttachment",
                                          "GetHierarchy",
                                          "CreateCollection",
                                          "DeleteCollection",
                                          "MoveCollection",
                                          "FolderSync",
                                          "FolderCreate",
                                          "FolderDelete",
                                          "FolderUpdate",
                                          "MoveItems",
                                          "GetItemEstimate",
                                          "MeetingResponse",
                                          "Search",
                                          "Settings",
                                          "Ping",
                                          "ItemOperations",
                                          "Provision",
                                          "ResolveRecipients",
                                          "ValidateCert"};
// From the oldest to the newest, which ProtocolVersionString relies on to find the newest. The
// empty name fills bit 0, so "2.5" has bit 1, the value 2, and "14.1" has bit 5, the value 32.
constexpr std::string_view kVersions[] = {"", "2.5", "12.0", "12.1", "14.0", "14.1", "16.0", "16.1"};
// The index is cast to FolderClass and back, so the order must be that of the enum.
constexpr std::string_view kClasses[] = {"Tasks", "Email", "Calendar", "Contacts", "SMS", "Notes"};

// Turns a list with commas into bits. With kCommands, "Sync, SendMail, Other" gives 1 | 2 = 3:
// unknown names are skipped, and a name given twice sets its bit once. Names must match in upper
// and lower case. The bits are 32, so a table may not have more names than that.
template <size_t kSize>
uint32_t ParseNames(std::string_view text, const std::string_view (&names)[kSize]) {
  uint32_t bits = 0;
  for (const std::string_view name : shared::SplitAndTrim(text, ',')) {
    const auto found = std::ranges::find(names, name);
    // An empty piece, as between two commas, would otherwise match the empty name in kVersions and
    // set bit 0.
    if (!name.empty() && found != std::end(names)) bits |= 1u << (found - names);
  }
  return bits;
}

using Text = std::pair<int, std::string_view>;

// Only the codes that mean something special for Sync, or that kOfAll lacks. Others, such as 3,
// get their text from kOfAll.
constexpr Text kOfSync[] = {{6, "An item is malformed."},
                            {7, "The item has changed on the server, too, and its state holds."},
                            {8, "The item is gone."},
                            {9, "User account could be out of disk space."},
                            {13, "kSyncStatusNotComplete"},
                            {14, "kSyncStatusInvalidValue"},
                            {15, "Too many collections are included in the Sync request."}};
// Here 3 is the success and 1 a failure, the reverse of what kOfAll says of them. Both therefore
// need their entry here, and so does 4, for which kOfAll advises to retry.
constexpr Text kOfMoveItems[] = {
    {1, "Solution: Issue a FolderSync command & issue a Sync for SrcFldId.Then reissue MoveItems"},
    {2, "Solution: Issue a FolderSync command and reissue MoveItems."},
    {3, "kMoveItemSuccess"},
    {4, "Solution: None"},
    {5, "Solution: Move to another location"},
    {7, "Solution: Retry"}};
// Each code from 0 to 8 has its entry, so none of them gets a text from kOfAll, where 3 would ask
// for a new synchronisation.
constexpr Text kOfPing[] = {{0, "Not defined."},
                            {1, "kPingStatusExpired"},
                            {2, "SUCCESS"},
                            {3, "Need reissue with full args."},
                            {4, "kPingStatusSyntaxError"},
                            {5, "Impossible"},
                            {6, "Reissue with decreased folder count."},
                            {7, "FolderSync and reissue."},
                            {8, "Retry"}};
// A 9 is not here: its text in kOfAll has a part for FolderCreate.
constexpr Text kOfFolderCreate[] = {
    {2, "kFolderCreateAlreadyExists"}, {3, "kFolderCreateParentIsSystem"}, {5, "kFolderCreateParentNotFound"}};
// Without the entry for 4, a folder that does not exist would be described with kOfAll's advice to
// retry.
constexpr Text kOfFolderDelete[] = {{3, "kFolderDeleteIsSystem"}, {4, "kFolderDeleteNotExists"}};
constexpr Text kOfFolderUpdate[] = {{2, "Maybe special folder e.g. INBOX OUTBOX"},
                                    {3, "kFolderUpdateSpecial"},
                                    {4, "kFolderUpdateNotExists"},
                                    {5, "kFolderUpdateParentNotFound"}};
// This is the status of the whole Provision answer; that of a policy has its own table, as the
// same number can differ: 2 is a protocol error here, and no policy there.
constexpr Text kOfProvision[] = {
    {1, "kProvisionStatusSuccess"}, {2, "kProvisionStatusProtocolError"}, {3, "kProvisionStatusGeneralServerError"}};
constexpr Text kOfPolicy[] = {{1, "kProvisionPolicyStatusSuccess"},
                              {2, "kProvisionPolicyStatusNoPolicy"},
                              {3, "kProvisionPolicyStatusUnknownPolicyType"},
                              {4, "data on server is corrupted"},
                              {5, "kProvisionPolicyStatusWrongPolicyKey"}};
// Serves twice: as the table of the global status, and as the fallback for the other tables. A
// code that is missing here too, such as 113, gets an empty text.
constexpr Text kOfAll[] = {
    {1, "status success"},
    {3, "ReSync with synckey \"0\", then retry."},
    {4, "Retry for several times."},
    {5, "StatusServerError"},
    {6, "1. Retry 2. If fail, resync with \"0\""},
    {9,
     "SyncKey mismatch or invalid.Maybe sync state is corrupt on the server.Solution: [FolderCreate: Delete folders "
     "added since last successful sync.] And resync with \"0\"."},
    {10, "Check the request."},
    {11, "StatusUnknownErrorOccured"},
    {12, "StatusCodeUnknown"},
    {16, "StatusRetry"},
    {101, "kStatusInvalidContent"},
    {102, "kStatusInvalidWBXml"},
    {103, "kStatusInvalidXML"},
    {104, "kStatusInvalidDateTime"},
    {105, "kStatusInvalidCombinationOfIDs"},
    {106, "kStatusInvalidIDs"},
    {107, "kStatusInvalidMIME"},
    {108, "kStatusDeviceIdMissingOrInvalid"},
    {109, "kStatusDeviceTypeOrMissing"},
    {110, "SHOULD NOT retry"},
    {111, "Retry later"},
    {112, "kStatusActiveDirAccessDenied"},
    {114, "The mailbox server is offline."},
    {115, "The user has reached the quota for sending."},
    {116, "A recipient could not be resolved."},
    {117, "This message cannot be answered."},
    {118, "The message has been sent before."},
    {119, "The message has no recipient."},
    {120, "The server could not send the message."},
    {121, "The answer could not be sent."},
    {122, "An attachment is too large."},
    {123, "The user has no mailbox."},
    {124, "The user must not be anonymous."},
    {125, "The user is unknown to the directory."},
    {126, "The user may not synchronise."},
    {127, "The user's mailbox is on a newer server, which does not synchronise."},
    {128, "The user's mailbox is on an older server, which does not synchronise."},
    {129, "This device is blocked."},
    {130, "Access is denied."},
    {131, "The account is disabled."},
    {132, "The server has lost its state of the synchronisation."},
    {133, "The server's state of the synchronisation is locked."},
    {134, "The server's state of the synchronisation is damaged."},
    {135, "The server has such a state of the synchronisation already."},
    {136, "The server's state of the synchronisation is of another version."},
    {137, "The server does not know this command."},
    {138, "The server does not know this version of the protocol."},
    {139, "The device cannot fulfil the whole policy."},
    {140, "The server asks to wipe the device."},
    {141, "The server accepts only devices with a policy."},
    {142, "The device has no policy yet."},
    {143, "The policy has changed."},
    {144, "The policy key is not valid."},
    {145, "Devices that others manage are not accepted."},
    {146, "The event does not recur."},
    {147, "The item is of another class."},
    {148, "The other server has no TLS."},
    {149, "The server has no earlier request to go by."},
    {150, "The item was not found."},
    {151, "The mailbox has too many folders."},
    {152, "No folders were found."},
    {153, "Items were lost in a move."},
    {154, "The move failed."},
    {155, "kStatusMoeCommandDisallowedForNonPersistentMoveAction"},
    {156, "The folder cannot be moved to."},
    {160, "Too many recipients were asked for."},
    {161, "The distribution list is too long."},
    {162, "The recipients' times could not be found out now."},
    {163, "The recipients' times could not be found out."},
    {164, "The server does not know this form of a part."},
    {165, "The server wants to know more of the device."},
    {166, "The account of the message is not valid."},
    {167, "The account may not send."},
    {168, "Managed rights are switched off."},
    {169, "Managed rights could not be read now."},
    {170, "Managed rights could not be read."},
    {171, "The template of managed rights is not valid."},
    {172, "Managed rights forbid it."},
    {173, "The user has no picture."},
    {174, "The picture is too large."},
    {175, "Too many pictures were asked for."},
    {176, "The conversation is too long."},
    {177, "The user has too many devices."},
};

// The domain that an error carries, with the table that explains its codes. The span only points
// to the table, which is constant and outlives it.
struct Source {
  std::string_view domain;
  std::span<const Text> texts;
};
// StatusOf is the index, so the rows must stand in the order of the enum, and a new value needs
// its row at the same place. kHttp has none, because CreateStatusError answers it before it looks
// here.
constexpr Source kSources[] = {{"Exchange Global Status", kOfAll},
                               {"Exchange Sync Status", kOfSync},
                               {"Exchange Move Item Status", kOfMoveItems},
                               {"Exchange Ping Status", kOfPing},
                               {"Exchange Folder Create Status", kOfFolderCreate},
                               {"Exchange Folder Delete Status", kOfFolderDelete},
                               {"Exchange Folder Update Status", kOfFolderUpdate},
                               {"Exchange Provision Status", kOfProvision},
                               {"Exchange Provision Policy Status", kOfPolicy}};

// An empty view means that the table does not have the code. CreateStatusError goes on to kOfAll
// then, so an entry with an empty text would count as missing.
std::string_view FindText(std::span<const Text> texts, int status) {
  const auto text = std::ranges::find(texts, status, &Text::first);
  return text == texts.end() ? std::string_view() : text->second;
}

// Only the hundreds count: 404 / 100 is 4, a client error. The 499 that MakeHttpError uses for a
// cancelled request falls among these, too, while its 0 for no answer is an unknown error, like a
// 302.
std::string_view DescribeHttp(int code) {
  if (code / 100 == 2) return "OK";
  if (code / 100 == 4) return "http client bad request.";
  return code / 100 == 5 ? "http server internal error." : "http unknown error.";
}

}  // namespace

uint32_t ParseCommandList(std::string_view text) {
  return ParseNames(text, kCommands);
}

uint32_t ParseProtocolVersions(std::string_view text) {
  return ParseNames(text, kVersions);
}

// Gives the newest version in the set: 8 | 32 = 40 holds "12.1" and "14.1", and the result is
// "14.1". An empty set, or one with unknown bits alone, gives "".
std::string ProtocolVersionString(uint32_t versions) {
  // The comparison sees the value before the decrement, so the loop runs from bit 7 down to bit 1
  // and leaves out bit 0, whose name is empty.
  for (size_t bit = std::size(kVersions); bit-- > 1;) {
    if (versions >> bit & 1) return std::string(kVersions[bit]);
  }
  return "";
}

// The url ends with the name of the command, so that a caller can append further parameters that
// begin with "&". The server's url must not have a query of its own, since the "?" is added here.
// User and device are escaped, or a "&" in them would begin another parameter.
std::string MakeCommandURL(const std::string& server_url, const std::string& user, const std::string& device_id,
                           Command command) {
  std::string url = server_url + "?User=" + shared::PercentEncode(user) +
                    "&DeviceId=" + shared::PercentEncode(device_id) + "&DeviceType=PC&Cmd=";
  for (size_t bit = 0; bit < std::size(kCommands); ++bit) {
    // The command must be exactly one bit: 512 is bit 9, "FolderSync". A combination of bits
    // equals none of them and leaves "Cmd=" without a name.
    if (command == 1u << bit) url += kCommands[bit];
  }
  return url;
}

// The inverse of FolderClassName for the names in kClasses. An unknown name does not fail but
// counts as mail, with a warning in the log.
FolderClass FolderTypeFromClass(std::string_view name) {
  const auto found = std::ranges::find(kClasses, name);
  if (found != std::end(kClasses)) return static_cast<FolderClass>(found - kClasses);
  LOG(WARNING) << "Unrecognized class: " << name << ". Assuming email.";
  return kEmail;
}

std::string FolderClassName(int type) {
  // The number is tested before it becomes an index: -1 and 6 lie outside the six classes, and
  // both give the name for kEmail.
  const bool known = type >= 0 && type < static_cast<int>(std::size(kClasses));
  return std::string(kClasses[known ? type : kEmail]);
}

// Takes the switch only if its whole text is a number from 1 to 5: "3" gives 3, while "0", "6",
// "3x" and an empty text give none.
std::optional<int> GetFilterTypeOverride() {
  const std::string text = platform::CommandLine::ForProcess().Value("exchange-filter-type");
  int value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // from_chars is content with a number at the beginning, so the end is compared as well; "3x"
  // would pass as 3 without this.
  const bool valid = error == std::errc() && end == text.data() + text.size() && value >= 1 && value <= 5;
  return valid ? std::optional(value) : std::nullopt;
}

// Makes an error even for a code that no table knows: it then has the domain and the number, and
// an empty text.
shared::ErrorPtr CreateStatusError(StatusOf command, int status) {
  const auto code = static_cast<uint32_t>(status);
  if (command == StatusOf::kHttp) {
    return shared::MakeNetError(code, "Exchange Http Error", std::string(DescribeHttp(status)));
  }
  const Source& source = kSources[static_cast<size_t>(command)];
  std::string_view text = FindText(source.texts, status);
  // The command's own table goes first, since it may contradict the shared one. For MoveItems, 3
  // is found at once as the success; 6 is not in its table and gets kOfAll's advice to retry and
  // then to synchronise anew.
  if (text.empty()) text = FindText(kOfAll, status);
  return shared::MakeNetError(code, std::string(source.domain), std::string(text));
}

}  // namespace as
