#include <algorithm>
#include <map>
#include <optional>

#include "platform/base/ascii.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_header.h"
#include "protocol/mime/part.h"
#include "shared/file_util.h"
#include "shared/text.h"

namespace mime {
namespace {

// Hostile messages go further; what lies beyond is kept as it is, in one attachment.
constexpr size_t kMostLevels = 1000, kMostParts = 20'000, kMostFiles = 1000;
// Each level reads its text once more.
constexpr int kMostMessagesWithin = 5;

// What a broken Content-Type means to a reader.
std::string MendType(const std::string& type, const std::string& fallback) {
  if (type.empty()) return fallback;
  if (type == "html") return "text/html";
  if (type.starts_with("multipart") && type.size() <= std::string_view("multipart/").size()) return "multipart/mixed";
  const size_t slash = type.find('/');
  return slash == type.npos || slash == 0 || slash + 1 == type.size() ? "text/plain" : type;
}

// Goes once through the text, from delimiter line to delimiter line. Only lines that begin with "--" are looked at.
class StructureParser {
 public:
  // begin: of the message in the text, which may hold others. id: of the message, when it is a part itself.
  explicit StructureParser(std::string_view text, size_t begin = 0, std::string id = {}, int depth = 0)
      : text_(text), begin_(begin), id_(std::move(id)), depth_(depth) {}

  Part Run() {
    Part root;
    root.id = id_;
    ReadPart(begin_ + FindMessageBegin(text_.substr(begin_)), "text/plain", &root);
    if (leaf_) root.id = id_.empty() ? "1" : id_ + ".1";
    size_t at = root.body;
    while (!open_.empty()) {
      const std::optional<Delimiter> delimiter = FindDelimiter(at);
      EndLeaf(delimiter ? delimiter->begin : text_.size());
      if (!delimiter) break;
      while (open_.size() > delimiter->level + 1) EndMultipart(delimiter->begin);
      if (delimiter->closes) {
        EndMultipart(delimiter->begin);
        at = delimiter->next;
      } else {
        at = AddChild(*delimiter);
      }
    }
    while (!open_.empty()) EndMultipart(text_.size());
    EndLeaf(text_.size());
    return root;
  }

 private:
  struct OpenMultipart {
    Part* part;
    std::string boundary;
  };
  struct Delimiter {
    size_t begin = 0, next = 0;  // of its line, of the line behind it
    size_t level = 0;            // whose it is, in open_
    bool closes = false;
  };

  // line: with its "--", without the line end.
  bool ReadDelimiter(std::string_view line, Delimiter* delimiter) const {
    line = line.substr(2, line.find_last_not_of(" \t\r") + 1 - 2);
    auto found = levels_.find(line);
    delimiter->closes = found == levels_.end() && line.ends_with("--");
    if (delimiter->closes) found = levels_.find(line.substr(0, line.size() - 2));
    if (found == levels_.end()) return false;
    delimiter->level = found->second.back();
    return true;
  }

  // at: where a line begins.
  std::optional<Delimiter> FindDelimiter(size_t at) const {
    for (size_t begin = at; begin < text_.size();) {
      if (text_.substr(begin, 2) == "--") {
        const size_t end = std::min(text_.find('\n', begin), text_.size());
        Delimiter delimiter{.begin = begin, .next = std::min(end + 1, text_.size())};
        if (ReadDelimiter(text_.substr(begin, end - begin), &delimiter)) return delimiter;
      }
      const size_t line_end = text_.find("\n--", begin);
      if (line_end == text_.npos) break;
      begin = line_end + 1;
    }
    return std::nullopt;
  }

  // Gives where to go on.
  size_t AddChild(const Delimiter& delimiter) {
    Part* const parent = open_.back().part;
    Part* const part = &parent->children.emplace_back();
    part->id = parent->id + (parent->id.empty() ? "" : ".") + std::to_string(parent->children.size());
    if (++parts_ >= kMostParts || files_ >= kMostFiles || open_.size() >= kMostLevels) {
      KeepAsAttachment(delimiter.begin, part);
      return text_.size();
    }
    ReadPart(delimiter.next, parent->kind == Part::Kind::Digest ? "message/rfc822" : "text/plain", part);
    return part->body;
  }

  void ReadPart(size_t begin, const std::string& default_type, Part* part) {
    part->header = begin;
    part->body = ReadFields(begin);
    const ParameterField type = ParseParameterField(GetField("Content-Type"), charset_);
    const ParameterField disposition = ParseParameterField(GetField("Content-Disposition"), charset_);
    part->type = MendType(type.value, default_type);
    part->parameters = type.parameters;
    if (const auto name = disposition.parameters.find("filename"); name != disposition.parameters.end()) {
      part->filename = name->second;
    }
    part->content_id = ParseContentId(GetField("Content-ID"));
    part->content_location = DecodeHeaderText(GetField("Content-Location"));
    part->description = DecodeHeaderText(GetField("Content-Description"));
    const std::string_view encoding = shared::TrimAscii(GetField("Content-Transfer-Encoding"));
    part->encoding = ParseTransferEncoding(encoding.substr(0, encoding.find_first_of(" \t;(")));

    if (part->type.starts_with("multipart/")) return OpenPart(part, disposition.value);
    if (part->type == "message/rfc822" && part->GetName().empty()) part->parameters["name"] = NameOfMessage(*part);
    part->SetDisposition(disposition.value);
    if (charset_.empty()) charset_ = FindTextCharset(*part);
    if (part->is_attachment || !part->IsText(false)) ++files_;
    leaf_ = part;
  }

  // Gives where the body begins.
  size_t ReadFields(size_t begin) {
    const auto ends_header = [this](std::string_view line) {
      Delimiter delimiter;
      return ReadDelimiter(line, &delimiter);
    };
    fields_.clear();
    return ReadHeaderFields(text_, begin, ends_header, &fields_);
  }

  std::string_view GetField(std::string_view name) const {
    const auto found = std::ranges::find_if(
        fields_, [name](const HeaderField& field) { return platform::EqualsIgnoringCase(field.name, name); });
    return found == fields_.end() ? std::string_view() : found->value;
  }

  void OpenPart(Part* part, std::string_view disposition) {
    std::string boundary = part->parameters["boundary"];
    boundary.erase(boundary.find_last_not_of(" \t") + 1);
    if (boundary.empty()) return BecomeText(part);
    part->kind = GetKindOfMultipart(part->type.substr(part->type.find('/') + 1));
    part->SetDisposition(disposition);
    levels_[boundary].push_back(open_.size());
    open_.push_back({part, std::move(boundary)});
  }

  std::string NameOfMessage(const Part& part) {
    if (part.encoding == TransferEncoding::Base64 || part.encoding == TransferEncoding::QuotedPrintable) return {};
    ReadFields(part.body);
    const std::string subject = DecodeHeaderText(GetField("Subject"));
    return subject.empty() ? "" : shared::SanitizeFileName(subject) + ".eml";
  }

  // A multipart without parts: its text is all there is to read.
  void BecomeText(Part* part) {
    part->kind = Part::Kind::Single;
    part->type = "text/plain";
    if (part->id.empty()) part->id = "1";
    leaf_ = part;
  }

  void KeepAsAttachment(size_t begin, Part* part) {
    ++files_;
    part->header = part->body = begin;
    part->type = "application/octet-stream";
    part->encoding = TransferEncoding::Binary;
    part->is_attachment = true;
    leaf_ = part;
  }

  // end: where a delimiter begins; the line end before it is its own.
  void EndPart(size_t end, Part* part) const {
    if (end < text_.size() && end > part->body && text_[end - 1] == '\n') --end;
    if (end < text_.size() && end > part->body && text_[end - 1] == '\r') --end;
    part->end = std::max(end, part->body);
    part->size = part->end - part->body;
  }

  void EndLeaf(size_t end) {
    if (leaf_) EndPart(end, leaf_);
    // A message is read in its place where there is nothing else: in a digest, and as the whole mail.
    if (leaf_ && (open_.empty() || open_.back().part->kind == Part::Kind::Digest)) OpenMessage(leaf_);
    leaf_ = nullptr;
  }

  void OpenMessage(Part* message) const {
    const bool is_encoded =
        message->encoding == TransferEncoding::Base64 || message->encoding == TransferEncoding::QuotedPrintable;
    if (message->type != "message/rfc822" || is_encoded || message->size == 0 || depth_ >= kMostMessagesWithin) return;
    const std::string_view text = text_.substr(0, message->end);
    message->children.push_back(StructureParser(text, message->body, message->id, depth_ + 1).Run());
  }

  void EndMultipart(size_t end) {
    Part* const part = open_.back().part;
    if (part->children.empty()) BecomeText(part);
    EndPart(end, part);
    leaf_ = nullptr;
    const auto levels = levels_.find(open_.back().boundary);
    levels->second.pop_back();
    if (levels->second.empty()) levels_.erase(levels);
    open_.pop_back();
  }

  const std::string_view text_;
  const size_t begin_;
  const std::string id_;
  const int depth_;
  std::vector<OpenMultipart> open_;  // the outermost first; their parts stay in place while they are open
  std::map<std::string, std::vector<size_t>, std::less<>> levels_;  // in open_, by boundary
  Part* leaf_ = nullptr;                                            // whose end is not known yet
  size_t parts_ = 0, files_ = 0;
  std::string charset_;              // of the text, and so of bare letters in the names of the files behind it
  std::vector<HeaderField> fields_;  // of the header that was read last
};

}  // namespace

Part ParseStructure(std::string_view message) {
  return StructureParser(message).Run();
}

}  // namespace mime
