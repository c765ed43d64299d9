#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// Pictures that stand within an HTML text, as "data:" addresses: those of templates and signatures, which have no
// files.
namespace ui {

// Of a picture file. "": it is no picture for mails, or larger. Who keeps such texts has 1 MB for each.
std::string MakePictureUrl(const std::string& path, int64_t most_bytes = (1 << 20) - 1);

// Puts what `address_of` answers for each embedded picture of the text in its place. Mails must not carry them: many
// mail programs do not show them.
void ReplaceEmbeddedPictures(std::string* html, const std::function<std::string(std::string_view url)>& address_of);
std::string WriteEmbeddedPicture(std::string_view url);  // to a file of its own, whose path it answers. "": it cannot

}  // namespace ui
