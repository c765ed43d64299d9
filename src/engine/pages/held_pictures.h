#pragma once

#include <string>

namespace qx {

// For a text that is laid out before anybody reads it: senders learn who asks for their pictures, and when. Takes the
// addresses of those away, to where the page finds them ("data-held"). False: cleaned HTML that might load something
// else from outside.
bool HoldPictures(std::string* html);

}  // namespace qx
