#include "protocol/imap/body_structure.h"

#include <optional>

#include "platform/base/ascii.h"
#include "platform/system/crash_mark.h"
#include "protocol/mime/header_text.h"
#include "shared/file_util.h"

namespace mail {
namespace {

using platform::ToLowerAscii;

const IMAPValue& At(const std::vector<IMAPValue>& list, size_t index) {
  static const IMAPValue kNil;
  return index < list.size() ? list[index] : kNil;
}

struct Reading {
  bool as_written = false;  // it has ended the client while it was decoded
  std::string charset;      // of the text, once it is known, and so of bare letters in names of files
};

// ("charset" "utf-8" "name" "a.txt")
std::map<std::string, std::string> ReadParameters(const IMAPValue& value, const Reading& reading) {
  std::vector<std::pair<std::string, std::string>> raw;
  for (size_t i = 0; i + 1 < value.list.size(); i += 2) raw.emplace_back(value.list[i].text, value.list[i + 1].text);
  if (!reading.as_written) return mime::DecodeParameters(raw, reading.charset);
  std::map<std::string, std::string> written;
  for (const auto& [name, text] : raw) {
    written.try_emplace(ToLowerAscii(name.substr(0, name.find('*'))), shared::SanitizeFileName(text));
  }
  return written;
}

// ("attachment" ("filename" "a.txt")). Gives the word in front.
std::string ReadDisposition(const IMAPValue& value, const Reading& reading, mime::Part* part) {
  const std::map<std::string, std::string> parameters = ReadParameters(At(value.list, 1), reading);
  if (const auto name = parameters.find("filename"); name != parameters.end()) part->filename = name->second;
  return value.kind == IMAPValue::List ? At(value.list, 0).text : value.text;
}

// type, subtype, parameters, id, description, encoding, size; then as many more as that kind of part has; then MD5,
// disposition, language, location.
bool ReadSinglePart(const std::vector<IMAPValue>& fields, Reading* reading, mime::Part* part) {
  if (fields.size() < 7 || fields[0].kind == IMAPValue::List || fields[1].kind == IMAPValue::List) return false;
  const std::string type = ToLowerAscii(fields[0].text);
  part->type = type.empty() ? "text/plain" : type + "/" + ToLowerAscii(fields[1].text);
  part->parameters = ReadParameters(fields[2], *reading);
  part->content_id = mime::ParseContentId(fields[3].text);
  if (!reading->as_written) part->description = mime::DecodeHeaderText(fields[4].text);
  part->encoding = mime::ParseTransferEncoding(fields[5].text);
  part->size = fields[6].Number();

  // A message holds its envelope, structure and lines; some servers leave them out.
  const bool is_message = part->type == "message/rfc822" && At(fields, 7).kind == IMAPValue::List;
  const size_t more = is_message ? 10 : type == "text" ? 8 : 7;
  const std::string disposition = ReadDisposition(At(fields, more + 1), *reading, part);
  part->content_location = At(fields, more + 3).text;
  if (is_message && part->GetName().empty() && !reading->as_written) {
    const std::string subject = mime::DecodeHeaderText(At(fields[7].list, 1).text);
    if (!subject.empty()) part->parameters["name"] = shared::SanitizeFileName(subject) + ".eml";
  }
  part->SetDisposition(disposition);
  if (reading->charset.empty()) reading->charset = mime::FindTextCharset(*part);
  return true;
}

bool ReadPart(const IMAPValue& value, const std::string& id, Reading* reading, mime::Part* part);

// What a message holds that is read in its place: in a digest, and as the whole mail. One that cannot be read stays
// closed.
void OpenMessage(const IMAPValue& value, bool as_written, mime::Part* message) {
  const IMAPValue& structure = At(value.list, 8);
  if (message->type != "message/rfc822" || structure.kind != IMAPValue::List || structure.list.empty()) return;
  const bool is_single = structure.list[0].kind != IMAPValue::List;
  mime::Part root;
  Reading reading{.as_written = as_written};
  if (!ReadPart(structure, message->id + (is_single ? ".1" : ""), &reading, &root)) return;
  if (is_single) OpenMessage(structure, as_written, &root);
  message->children.push_back(std::move(root));
}

bool ReadPart(const IMAPValue& value, const std::string& id, Reading* reading, mime::Part* part) {
  const std::vector<IMAPValue>& fields = value.list;
  part->id = id;
  if (value.kind != IMAPValue::List || fields.empty()) return false;
  if (fields[0].kind != IMAPValue::List) {
    if (id.empty()) part->id = "1";
    return ReadSinglePart(fields, reading, part);
  }
  size_t at = 0;
  for (; at < fields.size() && fields[at].kind == IMAPValue::List; ++at) {
    const std::string child = (id.empty() ? "" : id + ".") + std::to_string(at + 1);
    if (!ReadPart(fields[at], child, reading, &part->children.emplace_back())) return false;
  }
  const std::string subtype = ToLowerAscii(At(fields, at).text);
  part->kind = mime::GetKindOfMultipart(subtype);
  part->type = "multipart/" + (subtype.empty() ? "mixed" : subtype);
  part->parameters = ReadParameters(At(fields, at + 1), *reading);
  part->SetDisposition(ReadDisposition(At(fields, at + 2), *reading, part));
  if (part->kind != mime::Part::Kind::Digest) return true;
  for (size_t i = 0; i < part->children.size(); ++i) OpenMessage(fields[i], reading->as_written, &part->children[i]);
  return true;
}

// Leaves `room` files in it. Gives the size of the others; none: there are none.
std::optional<uint64_t> DropFiles(mime::Part* part, size_t* room) {
  std::optional<uint64_t> dropped;
  std::vector<mime::Part> kept;
  for (mime::Part& child : part->children) {
    const bool is_file = child.kind == mime::Part::Kind::Single && (child.is_attachment || !child.IsText(false));
    if (is_file && *room == 0) {
      dropped = dropped.value_or(0) + child.size;
      continue;
    }
    if (is_file) --*room;
    if (const auto within = DropFiles(&child, room)) dropped = dropped.value_or(0) + *within;
    kept.push_back(std::move(child));
  }
  part->children = std::move(kept);
  return dropped;
}

// Hostile messages have any number of files. Those that are too many can be had in one, with all the text as it stands
// in the message.
void LimitFiles(mime::Part* root) {
  size_t room = 1000;
  const std::optional<uint64_t> dropped = DropFiles(root, &room);
  if (!dropped) return;
  mime::Part& rest = root->children.emplace_back();
  rest.id = kWholeText;
  rest.type = "application/octet-stream";
  rest.encoding = mime::TransferEncoding::Binary;
  rest.is_attachment = true;
  rest.size = *dropped;
}

}  // namespace

uint64_t GetReadingNumber(const IMAPValue& value) {
  uint64_t number = std::hash<std::string>()(value.text);
  for (const IMAPValue& each : value.list) number = number * 31 + GetReadingNumber(each);
  return number;
}

// Values nest 1,000 deep at most, so that each level may be a call.
bool ReadBodyStructure(const IMAPValue& value, mime::Part* root) {
  const uint64_t number = GetReadingNumber(value);
  Reading reading{.as_written = platform::CrashMark::IsSuspect(number)};
  const platform::CrashMark mark(reading.as_written ? 0 : number);
  if (!ReadPart(value, "", &reading, root)) return false;
  if (root->kind == mime::Part::Kind::Single) OpenMessage(value, reading.as_written, root);
  LimitFiles(root);
  return true;
}

}  // namespace mail
