#pragma once

#include <string>

#include "protocol/exchange/sync.h"

namespace as {

enum BodyType : int { kPlainText = 1, kHtml = 2, kRtf = 3, kWholeMessage = 4 };

// Some servers answer with the text alone where the whole message was asked for. This is a message that has it, with
// what the item says of its header.
std::string MakeMessage(const AddSyncItem& item);

}  // namespace as
