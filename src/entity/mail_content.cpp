/*
 * Packs a record's body in place and unpacks it again, changing OrigBody and CompressType together
 * and only after zlib has succeeded; it also makes deep copies and picks the record class for an
 * account kind.
 */
#include "entity/mail_content.h"

#include "shared/zlib.h"

namespace entity {
namespace {

constexpr size_t kLeastToCompress = 128;
constexpr size_t kMostText = 64 << 20;

enum CompressType : uint8_t { kPlain = 0, kZlib = 1 };

template <class Content>
MailContentPtr CloneAs(const Content& content) {
  auto copy = std::make_shared<Content>(content);
  // The copied record still shares the body pointer. Without a string of its own, compressing the
  // copy would change the source's text too.
  if (copy->OrigBody) copy->OrigBody = std::make_shared<std::string>(*copy->OrigBody);
  return copy;
}

template <class Content>
std::shared_ptr<Content> MakeMimeContent() {
  auto content = std::make_shared<Content>();
  content->Charset = "utf-8";
  content->TransferEncoding = "7bit";
  return content;
}

}  // namespace

void MailContent::CompressBody(std::string* plain_text) {
  // A body of 127 bytes stays plain, one of 128 is tried. A second call finds kZlib and does
  // nothing.
  if (CompressType != kPlain || !OrigBody || OrigBody->size() < kLeastToCompress) return;
  std::string compressed;
  if (!shared::zlib::CompressString(*OrigBody, &compressed)) return;
  OrigBody->swap(compressed);
  // After the swap `compressed` holds the plain text, so it can be moved out.
  if (plain_text) *plain_text = std::move(compressed);
  CompressType = kZlib;
}

void MailContent::UncompressBody() {
  if (CompressType != kZlib || !OrigBody) return;
  std::string text;
  // Unpacks into a separate string, so a failure leaves body and mark alone.
  if (!shared::zlib::UncompressString(*OrigBody, &text, kMostText)) return;
  *OrigBody = std::move(text);
  CompressType = kPlain;
}

MailContentPtr RoravMailContent::Clone() const {
  return CloneAs(*this);
}
MailContentPtr IMFMailContent::Clone() const {
  return CloneAs(*this);
}
MailContentPtr ActiveSyncMailContent::Clone() const {
  return CloneAs(*this);
}

std::shared_ptr<ActiveSyncMailContent> MakeActiveSyncMailContent() {
  return MakeMimeContent<ActiveSyncMailContent>();
}

MailContentPtr CreateMailContentForAccountType(AccountKind account_kind) {
  switch (account_kind) {
    case 1:
      return std::make_shared<RoravMailContent>();
    case 2:
    case 3:
      return MakeMimeContent<IMFMailContent>();
    case 4:
      return MakeActiveSyncMailContent();
    default:
      return nullptr;
  }
}

}  // namespace entity
