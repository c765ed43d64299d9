/*
 * Turns a mail in memory into the text of a MIME message and hands it to a sink piece by piece.
 * WriteTo is the common path: it makes a tree of nodes from the mail, narrows invitations when a
 * single recipient is addressed, formats the message's own fields and lets TreeWriter walk the
 * tree. Write and WriteToFile supply a sink for a string or a file and clean up after a failure. A
 * sink stops the writing by returning false; TreeWriter remembers that, so a refused piece can be
 * told from a file that could not be read.
 */
#include "protocol/mime/message_builder.h"

#include <algorithm>
#include <new>

#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_tree.h"
#include "protocol/rorav/control_messages.h"
#include "shared/address_text.h"
#include "shared/buffered_file_writer.h"

namespace mime {
namespace {

// The second argument is the space taken before the value: the name plus 2 for the colon and the
// blank, so 4 for "To".
std::string FormatAddresses(std::string_view name, const std::vector<entity::MailAddress>& addresses) {
  return FormatField(name, FormatAddressField(addresses, name.size() + 2));
}

std::string FormatText(std::string_view name, std::string_view text) {
  return FormatField(name, EncodeHeaderText(text, name.size() + 2));
}

// With the name under which the mail knows the address.
entity::MailAddress FindRecipient(const entity::MailMeta& meta, const std::string& address) {
  // The first hit wins, To before Cc before Bcc. An address found in none of them is used with an
  // empty name.
  for (const entity::AddressList* list : {&meta.Tos, &meta.Ccs, &meta.Bccs}) {
    for (const entity::MailAddress& each : *list) {
      if (platform::EqualsIgnoringCase(each.mail, address)) return each;
    }
  }
  return {"", address};
}

std::string FormatHeader(const entity::MailMeta& meta, const BuildOptions& options) {
  const std::string date = FormatDate(meta.OrigDate != 0 ? meta.OrigDate : platform::NowMs());
  // 6 is "From" plus 2, as in FormatAddresses. The finished texts of date and sender are kept
  // because the control messages below take exactly the same ones; a second call of NowMs could
  // give another date.
  const std::string from = FormatAddressField({meta.Froms}, 6);
  std::string header = FormatField("Date", date) + FormatField("From", from) +
                       FormatAddresses("Sender", {meta.Sender}) + FormatAddresses("Reply-To", meta.ReplyTos.items());
  // With only_to set, without_bcc no longer matters, as neither Cc nor Bcc is written.
  if (options.only_to.empty()) {
    header += FormatAddresses("To", meta.Tos.items()) + FormatAddresses("Cc", meta.Ccs.items());
    if (!options.without_bcc) header += FormatAddresses("Bcc", meta.Bccs.items());
  } else {
    header += FormatAddresses("To", {FindRecipient(meta, options.only_to)});
  }
  header += FormatText("Subject", meta.Subject) + FormatField("Message-ID", FormatMessageIds({meta.MessageId})) +
            FormatField("In-Reply-To", FormatMessageIds(meta.InReplyTos.items())) +
            FormatField("References", FormatMessageIds(meta.ReferenceIds.items())) +
            FormatAddresses("Disposition-Notification-To", meta.DispositionNotifycationTos.items()) +
            FormatText("X-CUSTOM-QUOR-VANE-SENT-ID", meta.SentId);
  if (meta.ShowOneRcpt) header += FormatField("X-Quorvane-ShowOneRcpt", "1");
  std::vector<std::string> mentioned;
  std::string sealed;
  if (meta.GetAts(&mentioned) && rorav::EncodeControlMessages(mentioned, from, date, &sealed)) {
    header += FormatField("X-VD-CTRLMSGS", sealed);
  }
  return header + FormatField("MIME-Version", "1.0");
}

// An invitation names all who are invited. Whoever gets a mail of his own finds only himself there.
void KeepOneAttendee(const std::string& address, Node* node) {
  for (Node& child : node->children) KeepOneAttendee(address, &child);
  if (!node->text || node->type != "text/calendar") return;
  const std::string own = "mailto:" + platform::ToLowerAscii(address);
  const std::string_view text = *node->text;
  std::string kept;
  // One round takes one field with its folded lines, from begin to end. The joined, lower-cased
  // copy serves the comparison alone; what is kept is copied from the original, so its folding and
  // case survive.
  for (size_t begin = 0, end = 0; begin < text.size(); begin = end) {
    std::string field;
    do {  // it goes on in the lines that begin with a blank
      const std::string_view line = text.substr(end, text.find('\n', end) - end);
      // Drops the blank that marks a folded line, and the '\r': "ATTEN\r\n DEE:x" is joined to
      // "ATTENDEE:x".
      field += line.substr(end == begin ? 0 : 1, line.find('\r') - (end == begin ? 0 : 1));
      end = std::min(end + line.size() + 1, text.size());
    } while (end < text.size() && (text[end] == ' ' || text[end] == '\t'));
    field = platform::ToLowerAscii(field);
    if (!field.starts_with("attendee") || field.ends_with(own)) kept += text.substr(begin, end - begin);
  }
  // The string is const and may be shared, so this node gets a new one. The view above must not be
  // used after this.
  node->text = std::make_shared<const std::string>(std::move(kept));
}

// Hands a tree to a sink, piece by piece.
class TreeWriter {
 public:
  // After the first refusal taken_ stays false and the sink is not called again. The lambda holds
  // this and the sink by reference, so the writer must stay where it is and the sink must outlive
  // it.
  explicit TreeWriter(const Sink& sink)
      : sink_([this, &sink](std::string_view piece) { return taken_ = taken_ && sink(piece); }) {}

  // header: what stands before the fields of the part. False: a file cannot be read, or the sink stopped.
  bool Write(const Node& node, const std::string& header = {}) {
    if (!sink_(header + node.header + "\r\n")) return false;
    if (node.text) return EncodeText(*node.text, node.encoding, sink_);
    if (node.children.empty()) return WriteFile(node);
    for (const Node& child : node.children) {
      // The line break after a child belongs to the delimiter that follows, not to the child's
      // content.
      if (!sink_("--" + node.boundary + "\r\n") || !Write(child) || !sink_("\r\n")) return false;
    }
    return sink_("--" + node.boundary + "--\r\n");
  }
  bool taken() const { return taken_; }  // by the sink, all of it

 private:
  bool WriteFile(const Node& node) {
    if (node.encoding != TransferEncoding::Base64) return ReadPieces(node.file, sink_);
    // Three bytes become four characters and a piece may end between them, so one writer serves
    // the whole file and Finish writes the rest.
    Base64Writer writer(sink_);
    return ReadPieces(node.file, [&writer](std::string_view piece) { return writer.Write(piece); }) && writer.Finish();
  }

  bool taken_ = true;
  const Sink sink_;
};

}  // namespace

MessageBuilder::MessageBuilder(const entity::Mail& mail, BuildOptions options)
    : mail_(mail), options_(std::move(options)) {}

int MessageBuilder::WriteTo(const std::function<bool(std::string_view)>& sink) {
  try {
    std::optional<Node> root = MakeTree(mail_);
    if (!mail_.meta || !root) {
      LOG(ERROR) << "A mail without a body here cannot be built";
      return kBuildFailed;
    }
    if (!options_.only_to.empty()) KeepOneAttendee(options_.only_to, &*root);
    TreeWriter writer(sink);
    if (writer.Write(*root, FormatHeader(*mail_.meta, options_))) return kBuilt;
    // If the sink took everything it was given, reading a file must have failed.
    return writer.taken() ? kBuildFile : kBuildFailed;
  } catch (const std::bad_alloc&) {
    return kBuildMemory;
  }
}

int MessageBuilder::Write(std::string* text) {
  text->clear();
  const int result = WriteTo([text](std::string_view piece) {
    *text += piece;
    return true;
  });
  if (result != kBuilt) text->clear();
  return result;
}

int MessageBuilder::WriteToFile(const std::string& path) {
  constexpr int kBuffer = 64 * 1024;
  // Lies in the target's folder under a name of its own, so an unfinished message never stands
  // under path.
  const std::string written = platform::JoinPath(platform::FolderOf(path), ".write-" + platform::NewGuid());
  shared::BufferedFileWriter file(kBuffer);
  if (!file.Initialize(written)) return kBuildFile;
  bool stored = true;
  int result = WriteTo([&](std::string_view piece) { return stored = file.Write(piece); });
  // Close stands first so that it runs after a failed write, too; the file must be closed before
  // it is moved or deleted.
  stored = file.Close() && stored;
  if (!stored || (result == kBuilt && !platform::MovePath(written, path))) result = kBuildFile;
  if (result != kBuilt) platform::DeletePath(written, false);
  return result;
}

void EnsureMessageId(entity::MailMeta* meta) {
  // An id that is there stays, so a second call changes nothing.
  if (meta->MessageId.empty()) meta->MessageId = shared::GenerateMessageId(meta->Froms.mail);
}

}  // namespace mime
