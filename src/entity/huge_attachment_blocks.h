#pragma once

#include <memory>
#include <string_view>

struct GumboInternalNode;

namespace entity {
struct HugeMailAttachment;
}

namespace shared {

// The entries of the blocks that stand for files on a server. Null: unreadable, or incomplete.
using HugeAttachmentPtr = std::shared_ptr<entity::HugeMailAttachment>;
HugeAttachmentPtr ReadMakerEntry(const GumboInternalNode* a);
HugeAttachmentPtr ReadQQMailEntry(const GumboInternalNode* span);
HugeAttachmentPtr ReadEditorEntry(const GumboInternalNode* xmp);

// "1.5M": bytes, with one unit of B, K, M or G right behind the number.
bool ParseSizeWithUnit(std::string_view text, uint64_t* size);

}  // namespace shared
