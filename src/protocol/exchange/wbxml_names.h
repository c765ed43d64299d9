#pragma once

#include <cstdint>
#include <string_view>

namespace as {

// The code pages of the protocol that mails and folders need: the names stand for the tokens from 5 on, "-" for none.
struct CodePage {
  uint8_t number;
  std::string_view name, tokens;
};
inline constexpr CodePage kCodePages[] = {
    {0, "AirSync",
     "Sync Responses Add Change Delete Fetch SyncKey ClientId ServerId Status Collection Class - CollectionId "
     "GetChanges MoreAvailable WindowSize Commands Options FilterType Truncation - Conflict Collections "
     "ApplicationData DeletesAsMoves - Supported SoftDelete MIMESupport MIMETruncation Wait Limit Partial "
     "ConversationMode MaxItems HeartbeatInterval"},
    {2, "Email",
     "Attachment Attachments AttName AttSize Att0id AttMethod - Body BodySize BodyTruncated DateReceived DisplayName "
     "DisplayTo Importance MessageClass Subject Read To Cc From ReplyTo AllDayEvent Categories Category DtStamp "
     "EndTime InstanceType BusyStatus Location MeetingRequest Organizer RecurrenceId Reminder ResponseRequested "
     "Recurrences Recurrence Type Until Occurrences Interval DayOfWeek DayOfMonth WeekOfMonth MonthOfYear StartTime "
     "Sensitivity TimeZone GlobalObjId ThreadTopic MIMEData MIMETruncated MIMESize InternetCPID Flag Status "
     "ContentClass FlagType CompleteTime DisallowNewTimeProposal"},
    {5, "Move", "MoveItems Move SrcMsgId SrcFldId DstFldId Response Status DstMsgId"},
    {7, "FolderHierarchy",
     "Folders Folder DisplayName ServerId ParentId Type - Status - Changes Add Delete Update SyncKey FolderCreate "
     "FolderDelete FolderUpdate FolderSync Count"},
    {13, "Ping", "Ping AutdState Status HeartbeatInterval Folders Folder Id Class MaxFolders"},
    {14, "Provision", "Provision Policies Policy PolicyType PolicyKey Data Status RemoteWipe EASProvisionDoc"},
    {17, "AirSyncBase",
     "BodyPreference Type TruncationSize AllOrNone - Body Data EstimatedDataSize Truncated Attachments Attachment "
     "DisplayName FileReference Method ContentId ContentLocation IsInline NativeBodyType ContentType Preview"},
    {18, "Settings",
     "Settings Status Get Set Oof OofState StartTime EndTime OofMessage AppliesToInternal AppliesToExternalKnown "
     "AppliesToExternalUnknown Enabled ReplyMessage BodyType DevicePassword Password DeviceInformation Model IMEI "
     "FriendlyName OS OSLanguage PhoneNumber UserInformation EmailAddresses SmtpAddress UserAgent"},
    {20, "ItemOperations",
     "ItemOperations Fetch Store Options Range Total Properties Data Status Response Version Schema - "
     "EmptyFolderContents DeleteSubFolders UserName Password Move DstFldId ConversationId MoveAlways"},
    {21, "ComposeMail",
     "SendMail SmartForward SmartReply SaveInSentItems ReplaceMime - Source FolderId ItemId LongId InstanceId Mime "
     "ClientId Status AccountId"},
    {22, "Email2",
     "UmCallerID UmUserNotes UmAttDuration UmAttOrder ConversationId ConversationIndex LastVerbExecuted "
     "LastVerbExecutionTime ReceivedAsBcc Sender CalendarType IsLeapMonth AccountId FirstDayOfWeek "
     "MeetingMessageType - IsDraft Bcc Send"},
};
inline constexpr uint8_t kFirstToken = 5;

// An element's name as it travels. Written "AirSync:SyncKey"; a name that is in no page does not compile.
struct Tag {
  consteval Tag(const char* text) {
    const std::string_view wanted = text;
    const size_t colon = wanted.find(':');
    for (const CodePage& each : kCodePages) {
      if (each.name != wanted.substr(0, colon)) continue;
      token = kFirstToken;
      for (size_t at = 0; at < each.tokens.size(); ++token) {
        const size_t end = each.tokens.find(' ', at);
        const std::string_view name = each.tokens.substr(at, end - at);
        page = each.number;
        if (name == wanted.substr(colon + 1)) return;
        at = end == std::string_view::npos ? each.tokens.size() : end + 1;
      }
    }
    throw "unknown name";
  }
  constexpr Tag(uint8_t page, uint8_t token) : page(page), token(token) {}
  bool operator==(const Tag&) const = default;

  uint8_t page = 0, token = 0;
};

}  // namespace as
