#pragma once

#include <string>
#include <string_view>

namespace shared {

// The blocks that stand for huge attachments get the class "QXHugeAttached", so that a page can hide them: the client
// lists these files itself.
void MarkHugeAttachmentBlocks(std::string* html);
void RemoveHugeAttachmentBlock(std::string* html);  // what would be marked goes

std::string EscapeJsonString(std::string_view text);  // the inside of a JSON text, without quotes

}  // namespace shared
