#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace rorav {

// The value of the header "X-VD-CTRLMSGS": the addresses that a mail mentions, sealed for the webmail server with the
// keys in data/services.json. from, date: the values of these fields as the mail has them.
// False, and value untouched: it cannot be sealed.
bool EncodeControlMessages(const std::vector<std::string>& mentioned, std::string_view from, std::string_view date,
                           std::string* value);
// False: nobody is mentioned.
bool DecodeControlMessages(std::string_view value, std::vector<std::string>* mentioned);

}  // namespace rorav
