#pragma once

#include <string_view>

namespace installer {

std::string_view GetSkinPackage();  // skins, images and texts of setup's windows, a zip archive in the program

}  // namespace installer
