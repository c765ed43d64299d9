#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "shared/xml.h"

namespace webdav {

// What a multistatus answer says about one resource.
struct MultistatusResponse {
  std::string href;  // as the server sent it: send it back like that, compare it by DecodeHref
  int status = 200;  // of the resource itself; 404: it is not there
  // What the server has of what was asked for; names are without their prefix. A property that it lacks is absent.
  std::vector<shared::xml::Element> properties;

  const shared::xml::Element* Find(std::string_view name) const;  // null: it lacks it
  std::string GetText(std::string_view name) const;               // "" for none
};

// None unless the body is a multistatus, well-formed to its end, which its server does not call shortened: an error
// page or a cut answer never passes for a server without calendars or contacts.
std::optional<std::vector<MultistatusResponse>> ReadMultistatus(std::string_view body);

// The first one inside the element, at any depth; "" for none.
std::string FindHref(const shared::xml::Element& element);

// Servers write the same resource differently: with its host or without, "@" or "%40". These are for comparing.
std::string_view GetHrefPath(std::string_view href);  // without scheme and host, as it was sent
std::string DecodeHref(std::string_view href);        // likewise, decoded

// As text or as the value of an attribute.
std::string EscapeXml(std::string_view text);

}  // namespace webdav
