#pragma once

namespace shared {

// The platform::InstanceChannel between the launcher and the running client.
inline constexpr char kInstanceChannelName[] = "Brellin.Quorvane";

}  // namespace shared
