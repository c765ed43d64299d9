#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "entity/mail_attachment.h"
#include "shared/html_parser.h"
#include "shared/html_tokens.h"

namespace shared {

// A link may escape the id of the part that it names, and some programs leave blanks in it, which none has as it is
// read from its header. Both are the same then.
std::string MakePlainContentId(std::string_view id);

// Reads a mail's HTML in UTF-8 and looks where it speaks of attachments: in addresses of pictures and backgrounds, in
// styles, and in the blocks with which webmail services stand for files on a server (huge attachments). Only a text
// with such a block is parsed. Subclasses collect, or edit the text in one kind of places.
class HtmlAttachmentScanner {
 public:
  using HugeAttachments = std::vector<std::shared_ptr<entity::HugeMailAttachment>>;

  virtual ~HtmlAttachmentScanner() = default;
  void Scan(std::string_view html);
  // In the order of the text, each link once. Nothing but http and https.
  const HugeAttachments& huge_attachments() const { return huge_attachments_; }

 protected:
  virtual void OnAddress(const HtmlAttribute& address) {}
  // That may name a part of the mail. What it becomes; "": nothing else.
  virtual std::string OnStyle(std::string_view css) { return {}; }
  virtual void OnHugeAttachmentBlock(const GumboInternalNode* div) {}

  enum Place { kAddresses, kBlocks };         // styles are among the first
  void Edit(std::string* html, Place place);  // a byte-order mark goes

  std::vector<HtmlEdit> edits_;

 private:
  void ReadAddresses(std::string_view html);
  void ReadBlocks(std::string_view html);
  void ReadBlock(const GumboInternalNode* div, std::string_view id);

  HugeAttachments huge_attachments_;
  std::set<std::string> huge_links_;  // theirs
};

// Which attachments the bodies show in their midst. Scan every body of the mail, then Finish.
class InlineAttachmentScanner final : public HtmlAttachmentScanner {
 public:
  explicit InlineAttachmentScanner(const std::vector<entity::MailAttachmentPtr>& attachments);

  // Sets their types. True for each one whose type changed.
  std::vector<bool> Finish();

 private:
  void OnAddress(const HtmlAttribute& address) override;
  std::string OnStyle(std::string_view css) override;
  void OnLink(std::string_view id);

  const std::vector<entity::MailAttachmentPtr>& attachments_;
  std::vector<std::string> ids_;  // of these, plain
  std::vector<bool> shown_;
};

// Some texts name the mail's pictures by their addresses: these become "cid:" links, too.
class LocationLinker final : public HtmlAttachmentScanner {
 public:
  LocationLinker(std::string* html, const std::vector<entity::MailAttachmentPtr>& attachments);

 private:
  void OnAddress(const HtmlAttribute& address) override;

  std::set<std::string, std::less<>> locations_;
};

// Before a mail is sent or saved: addresses of the client's own scheme become "cid:" links. None may leave with a mail.
class InlineImageCidScanner final : public HtmlAttachmentScanner {
 public:
  // Account and attachment; account 0 for a local file, whose id is negative.
  using Key = std::pair<int64_t, int64_t>;

  InlineImageCidScanner(std::string* html, const std::vector<entity::MailAttachmentPtr>& attachments);
  // What the text now refers to. The attachments must bear these ids.
  const std::map<Key, std::string>& content_ids() const { return content_ids_; }

 private:
  void OnAddress(const HtmlAttribute& address) override;
  std::string OnStyle(std::string_view css) override;
  std::string NamePicture(std::string_view address);  // its content id; "" for any other address

  std::map<Key, std::string> known_, content_ids_;
};

}  // namespace shared
