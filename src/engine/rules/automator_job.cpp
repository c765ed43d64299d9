/*
 * Turns the parameters of a forward job into JSON and back under two keys that MakeForwardJob and
 * Parse share, and writes and recognises the header that marks forwarded mail.
 */
#include "engine/rules/automator_job.h"

#include "platform/base/ascii.h"
#include "protocol/mime/message_header.h"
#include "shared/json.h"

namespace qx {
namespace {

constexpr const char* kReceiverKey = "recevier";  // as stored jobs spell it
constexpr std::string_view kMark = "X-Quorvane-Auto-Forwarded";

}  // namespace

std::optional<ForwardParameters> ForwardParameters::Parse(std::string_view text) {
  const shared::Json json = shared::JsonRead(text);
  // A job without "deleted" leaves the mail where it is.
  ForwardParameters parameters{json.Get(kReceiverKey, std::string()), json.Get("deleted", false)};
  return parameters.receiver.empty() ? std::nullopt : std::optional(parameters);
}

entity::Automator MakeForwardJob(const entity::MailMeta& mail, const ForwardParameters& parameters) {
  shared::Json json;
  json.Set(kReceiverKey, parameters.receiver);
  json.Set("deleted", parameters.deleted);
  return {.Type = kForwardJob,
          .MailId = mail.LocalId,
          .RemoteId = mail.RemoteId,
          .Mailbox = mail.Mailbox,
          .Param = shared::JsonWrite(json)};
}

void MarkAutoForwarded(std::string* message) {
  mime::AddHeader(message, kMark, "1");
}

bool MayGoRound(std::string_view message) {
  // The whole text is searched, body included, because a returned mail may quote the marked one
  // below its own header. The parse after it looks at the message's own header; one that does not
  // parse does not hold the mail back.
  if (message.contains(std::string(kMark) + ':')) return true;
  mime::MessageHeader header;  // servers change the letter case of names
  return header.Parse(message) && (!header.GetAll(kMark).empty() ||
                                   platform::ToLowerAscii(header.Get("Auto-Submitted")).contains("auto-replied"));
}

}  // namespace qx
