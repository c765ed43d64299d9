/*
 * Turns a stored mail into a tree of parts with finished Content headers, while the bodies stay
 * shared texts or file paths. MakeTree drives it: MakeTexts groups the bodies into sets of
 * alternative forms, MakeFile describes attachments, and MakeMultipart wraps the lists from the
 * inside out. Headers are formatted as soon as a node is made, so its type and encoding must be
 * settled before that. MakeFile looks into some files through ReadPieces to choose their labels,
 * but the tree itself holds no file data.
 */
#include "protocol/mime/message_tree.h"

#include <algorithm>

#include "entity/attachment_file.h"
#include "entity/ical.h"
#include "entity/part_kinds.h"
#include "entity/reading_number.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/files/file.h"
#include "platform/system/crash_mark.h"
#include "protocol/mime/header_text.h"
#include "shared/charset.h"
#include "shared/html_text.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace mime {
namespace {

std::string FormatEncoding(TransferEncoding encoding) {
  return FormatField("Content-Transfer-Encoding", TransferEncodingName(encoding));
}

// "" when a sender's or user's text is no type, or one that a file cannot have.
std::string CleanType(std::string_view text) {
  const std::string type = platform::ToLowerAscii(shared::TrimAscii(text));
  const size_t slash = type.find('/');
  // Blanks, semicolons and line ends fail this test, so the result fits into a header unquoted: "
  // Text/HTML " gives "text/html", while "text/" and "text/html; a=b" give "".
  const bool valid =
      slash != type.npos && slash > 0 && slash + 1 < type.size() && std::ranges::all_of(type, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') ||
               std::string_view("/.+-_").find(c) != std::string_view::npos;
      });
  // A file is a leaf without a boundary, so a multipart type would announce children that it
  // doesn't have.
  return valid && !type.starts_with("multipart/") ? type : "";
}

std::string GetCharset(const entity::MailContent& content) {
  const auto* record = dynamic_cast<const entity::IMFMailContent*>(&content);
  std::string charset = record ? record->Charset : "utf-8";
  // The name goes unquoted behind "; charset=", so whatever could end or split the parameter is
  // dropped: "utf-8" in quotes becomes plain utf-8. If nothing is left, the bytes of the body
  // decide, which is why callers pass only contents that have an OrigBody.
  std::erase_if(charset, [](char c) { return c <= ' ' || c >= 0x7F || c == '"' || c == '\\' || c == ';'; });
  if (!charset.empty()) return charset;
  return shared::IsUtf8(*content.OrigBody) ? "utf-8" : shared::DetectCharset(*content.OrigBody);
}

// What a calendar is for.
std::string GetMethod(const entity::MailContent& calendar) {
  if (calendar.calendar_kind != ical::kNoMethod) return ical::FormatMethod(calendar.calendar_kind);
  const std::string_view text = *calendar.OrigBody;
  // The line feed ties the match to the start of a line, so a longer property name that ends in
  // METHOD is not taken. From "\nMETHOD:REQUEST\r\n" the capitals up to the carriage return are
  // kept: "REQUEST".
  constexpr std::string_view kField = "\nMETHOD:";
  const size_t begin = text.find(kField);
  if (begin == text.npos) return {};
  const std::string_view rest = text.substr(begin + kField.size());
  const auto end = std::ranges::find_if_not(rest, [](char c) { return c >= 'A' && c <= 'Z'; });
  return std::string(rest.begin(), end);
}

Node MakeText(const std::string& type, const std::string& parameters, std::shared_ptr<const std::string> text) {
  // Initializers run in the order written: the encoding is chosen from the text before the pointer
  // is moved away.
  Node node{.type = type, .encoding = ChooseTextEncoding(*text), .text = std::move(text)};
  node.header = FormatField("Content-Type", type + parameters) + FormatEncoding(node.encoding);
  return node;
}

Node MakeContent(const entity::MailContent& content) {
  constexpr const char* kTypes[] = {"text/plain", "text/html", "text/calendar"};
  std::string parameters = "; charset=" + GetCharset(content);
  const std::string method = content.ContentType == entity::kCalendarBody ? GetMethod(content) : "";
  if (!method.empty()) parameters += "; method=" + method;
  // The kind is the index into kTypes, so that table has to keep the order of the body kinds; a
  // kind above kCalendarBody is clamped to it.
  return MakeText(kTypes[std::min<int>(content.ContentType, entity::kCalendarBody)], parameters, content.OrigBody);
}

Node MakePlainForm(const entity::MailContent& html) {
  std::string converted;
  // The view may point into converted, which therefore has to live as long as text is used.
  const std::string_view text = shared::ConvertHtmlToUtf8(*html.OrigBody, GetCharset(html), &converted);
  const auto plain = std::make_shared<std::string>();
  const uint64_t number = entity::GetReadingNumber(*html.OrigBody);
  // The number is computed from the body. A suspect one is sent through StripHtmlTags instead of
  // MakePlainText.
  if (platform::CrashMark::IsSuspect(number)) {
    shared::StripHtmlTags(text, plain.get());
  } else {
    // The mark lives until the end of this block, so the conversion it covers must stay inside.
    const platform::CrashMark mark(number);
    *plain = shared::MakePlainText(text);
  }
  return MakeText("text/plain", "; charset=utf-8", plain);
}

// A single child is returned itself, which is how needless levels vanish. Callers pass at least
// one child, since a related one reads its first.
Node MakeMultipart(const std::string& subtype, std::vector<Node> children) {
  if (children.size() == 1) return std::move(children.front());
  // "=_" can't occur in quoted-printable or Base64 text, and a new id for each multipart keeps
  // nested boundaries apart.
  Node node{.type = "multipart/" + subtype, .boundary = "=_" + platform::NewGuid()};
  // A related multipart names the type of its first child, for example "multipart/alternative".
  // This has to be read before the children are moved into the node.
  const std::string root = subtype == "related" ? ";\r\n type=\"" + children.front().type + "\"" : "";
  node.header = FormatField("Content-Type", node.type + root + ";\r\n boundary=\"" + node.boundary + "\"");
  node.children = std::move(children);
  return node;
}

// Whether a message in a file may stand in another one as it is: it must not be encoded.
bool IsPlainMessage(const std::string& path) {
  // Both values live outside the lambda because a piece may end within a line or between "\r" and
  // "\n".
  size_t line = 0;
  char last = 0;
  const auto check = [&](std::string_view piece) {
    for (const char c : piece) {
      line = c == '\n' ? 0 : line + 1;
      // Rejects NUL, bytes above 0x7F where char is signed, a carriage return or line feed without
      // its partner, and more than 998 bytes before a line feed, the carriage return counted.
      if (c <= 0 || line > 998 || (last == '\r') != (c == '\n')) return false;
      last = c;
    }
    return true;
  };
  // A carriage return at the very end has no next byte that could expose it, so it is checked
  // here. An unreadable file fails too.
  return ReadPieces(path, check) && last != '\r';
}

// Where nothing is said, other programs take a text for ASCII. Its begin has to tell.
bool IsUtf8Text(const std::string& path) {
  const auto tells = [](std::string_view text) {
    return std::ranges::any_of(text, [](char c) { return static_cast<uint8_t>(c) >= 0x80; }) && shared::IsUtf8(text);
  };
  bool found = false;
  ReadPieces(path, [&](std::string_view piece) {
    // Without a line feed rfind gives npos, and npos + 1 is 0, so the second try sees an empty
    // text and finds nothing. Pure ASCII gives false as well.
    found = tells(piece) || tells(piece.substr(0, piece.rfind('\n') + 1));  // it may end within a character
    // Stops after the first piece; ReadPieces then returns false, which is why its result is
    // ignored.
    return false;
  });
  return found;
}

Node MakeFile(const entity::MailAttachment& attachment) {
  const std::string& path = entity::GetFilePath(attachment);
  Node node{.type = CleanType(attachment.ContentType), .file = path};
  // A message type can't be sent in Base64, the default of a node. Either the file can go as 7-bit
  // text, or it loses its type and travels as octet-stream.
  if (node.type.starts_with("message/")) {
    if (node.type == "message/rfc822" && IsPlainMessage(path)) {
      node.encoding = TransferEncoding::SevenBit;
    } else {
      node.type.clear();
    }
  }
  if (node.type.empty()) node.type = "application/octet-stream";
  const bool is_inline = attachment.AttachmentType == entity::kInlineFile;
  const bool named = !attachment.Name.empty();
  const std::string charset = node.type.starts_with("text/") && IsUtf8Text(path) ? "; charset=utf-8" : "";
  node.header = FormatField("Content-Type", node.type + charset + (named ? FormatNameParameter(attachment.Name) : "")) +
                FormatEncoding(node.encoding) +
                FormatField("Content-Disposition", (is_inline ? "inline" : "attachment") +
                                                       (named ? FormatFileNameParameter(attachment.Name) : "")) +
                FormatField("Content-ID", FormatMessageIds({attachment.ContentId}));
  return node;
}

// The forms of each text. Where it is not known which belong together, the first plain one and the first HTML do.
std::vector<std::vector<Node>> MakeTexts(const entity::Mail& mail) {
  const entity::MailContentPtr first_plain = mail.FindContent(entity::kPlainBody),
                               first_html = mail.FindContent(entity::kHtmlBody);
  std::vector<entity::MailContentPtr> contents = mail.contents;
  // MakeTree adds the calendars later, and MakeContent can't work without a body.
  std::erase_if(contents, [](const auto& content) {
    return content->ContentType == entity::kCalendarBody || !content->OrigBody;
  });
  const bool known = std::ranges::none_of(
      contents, [](const entity::MailContentPtr& content) { return content->Form == entity::kFormNotKnown; });
  if (!known) {
    // Brings the first plain and the first HTML text together in front; the others keep their
    // order. HTML A, plain B, HTML C become B, A, C, and so the texts {B, A} and {C}.
    std::ranges::stable_sort(contents, {}, [&](const entity::MailContentPtr& content) {
      return content == first_plain ? 0 : content == first_html ? 1 : 2;
    });
  }
  std::vector<std::vector<Node>> texts;
  std::vector<Node> forms;
  const bool is_own = mail.plain_text || (mail.meta && !mail.meta->SentId.empty());  // written here
  // An HTML text written here without a plain one gets a plain form made from it. It is put into
  // forms first and so precedes the HTML.
  const bool lacks_plain = is_own && first_html && first_html->OrigBody && (!first_plain || !first_plain->OrigBody);
  if (lacks_plain) forms.push_back(MakePlainForm(*first_html));
  for (const entity::MailContentPtr& content : contents) {
    forms.push_back(MakeContent(*content));
    // Another form waits in forms until a content that is none closes the group.
    const bool is_other = known ? content->Form == entity::kOtherForm : first_html && content == first_plain;
    if (!is_other) texts.push_back(std::exchange(forms, {}));
  }
  // Forms left at the end had no content to close them. They go in front of the last text, or make
  // up a text of their own.
  if (texts.empty() && !forms.empty()) texts.emplace_back();
  // The last form of an alternative is the one to be seen.
  if (!forms.empty()) texts.back().insert(texts.back().begin(), forms.begin(), forms.end());
  return texts;
}

}  // namespace

std::string FormatField(std::string_view name, std::string_view value) {
  return value.empty() ? "" : std::string(name).append(": ").append(value).append("\r\n");
}

bool ReadPieces(const std::string& path, const Sink& sink) {
  constexpr size_t kPiece = 256 * 1024;
  platform::File file;
  if (path.empty() || !file.Open(path, platform::File::kRead)) return false;
  std::string piece(kPiece, '\0');
  for (int64_t at = 0;;) {
    const int64_t size = file.ReadAt(at, piece.data(), kPiece);
    // Zero is the end of the file and a success, so an empty file gives true without a call of the
    // sink.
    if (size <= 0) return size == 0;
    // The buffer is used again for the next piece, so a sink must copy what it wants to keep.
    if (!sink(std::string_view(piece).substr(0, size))) return false;
    at += size;
  }
}

std::optional<Node> MakeTree(const entity::Mail& mail) {
  std::vector<std::vector<Node>> texts = MakeTexts(mail);
  const entity::MailContentPtr first_calendar = mail.GetCalendarContent();
  for (const entity::MailContentPtr& calendar : mail.GetContentsOfType(entity::kCalendarBody)) {
    if (!calendar->OrigBody) continue;
    // The first calendar joins the first text as its last form; each further one starts a text of
    // its own. Plain, HTML and two calendars give {plain, HTML, calendar} and {calendar}.
    if (calendar != first_calendar || texts.empty()) texts.emplace_back();
    (calendar == first_calendar ? texts.front() : texts.back()).push_back(MakeContent(*calendar));
  }
  // The plain text is only another form of the others.
  const bool lacks_body = std::ranges::any_of(mail.contents, [](const entity::MailContentPtr& content) {
    return !content->OrigBody && content->ContentType != entity::kPlainBody;
  });
  // A missing plain body is tolerated as long as another text is left. A mail with no contents at
  // all goes on, since it may consist of files.
  if (lacks_body || (texts.empty() && !mail.contents.empty())) return std::nullopt;

  std::vector<Node> related, mixed;
  if (!texts.empty()) related.push_back(MakeMultipart("alternative", std::move(texts.front())));
  for (const entity::MailAttachmentPtr& attachment : mail.GetAttachmentsOfType1()) {
    related.push_back(MakeFile(*attachment));
  }
  if (!related.empty()) mixed.push_back(MakeMultipart("related", std::move(related)));
  // Starts at 1 because the first text has already been moved into related, next to the inline
  // files.
  for (size_t i = 1; i < texts.size(); ++i) mixed.push_back(MakeMultipart("alternative", std::move(texts[i])));
  for (const entity::MailAttachmentPtr& attachment : mail.GetAttachmentsOfType2()) {
    mixed.push_back(MakeFile(*attachment));
  }
  // A mail without texts and files still needs a body, so it gets an empty one.
  if (mixed.empty()) mixed.push_back(MakeText("text/plain", "; charset=utf-8", std::make_shared<std::string>()));
  return MakeMultipart("mixed", std::move(mixed));
}

}  // namespace mime
