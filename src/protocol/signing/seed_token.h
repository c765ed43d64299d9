#pragma once

#include <cstdint>
#include <string>

namespace protocol {

// Signs a request to the maker's services: 32 hexadecimal digits made of the seed, mostly the time in seconds, with one
// of the two tables that the services' settings hold. "": a seed below 0, which may come from a server, or no table.
std::string MakeSeedToken0(int64_t seed);
std::string MakeSeedToken1(int64_t seed);

}  // namespace protocol
