#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace shared {

// What of a stranger's HTML may stand in a page of ours, whose scripts can call the program.

// An address of the web, of mail or telephone, of a part of the mail itself, or "#place". Pictures may also be "data:".
bool IsSafeAddress(std::string_view address, bool picture);
// Runs nothing and names no address of ours.
bool IsSafeStyle(std::string_view css);
// Where a page finds the part of a mail with this content id; "": nowhere.
using PartFinder = std::function<std::string(std::string_view id)>;
// Of an address such as "cid:id"; "" for any other.
std::string LinkPart(std::string_view address, const PartFinder& find_part);
// A style whose addresses all have a scheme: without one they would lead into the folder of our own pages.
std::string CompleteStyleAddresses(std::string_view css, const PartFinder& find_part = {});
// A style without what a browser's compositor does anew for each frame. That runs within the client, where no watch on
// renderers ends it: a short text can have it work for minutes, or take all memory. What moves stands at its end at
// once.
std::string CalmStyle(std::string_view css);
// Of an element or an attribute: one that every reader of the text cuts at the same place.
bool IsPlainName(std::string_view name);
// `name` in lower case, `value` decoded.
bool IsSafeAttribute(std::string_view name, std::string_view value);
bool HoldsAddress(std::string_view name);  // of an attribute with a single one

}  // namespace shared
