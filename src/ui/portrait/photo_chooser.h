#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "ui/framework/window.h"

// Portraits that the user gives to himself, to his addresses and to his mail groups. They lie on the maker's servers:
// where there are none, HasPortraitUpload says so, and none of this is to be offered. UI thread.
namespace ui {

bool HasPortraitUpload();

void ChooseCloudPhoto();                 // of the cloud account
void ChooseEmailPhoto(int64_t account);  // of the address of a mail account
void ChooseGroupPhoto(WindowId owner, const std::string& address);
// Any other one. `path`: the same picture as a local file.
using PhotoCallback = std::function<void(const std::string& path, const std::string& url)>;
void ChoosePhoto(WindowId owner, const std::string& name, PhotoCallback chosen);
// For a portrait that is uploaded later: by the next one, or as a picture of a signature.
void PickPhoto(WindowId owner, const std::string& name, int most_side,
               std::function<void(const std::string& path)> picked);
// Of an address whose portrait was chosen before; `login` as in qx::UploadPortrait. "": it has failed, which the user
// knows, or was given up.
void UploadPhoto(WindowId owner, const std::string& path, const std::string& address, const std::string& login,
                 std::function<void(const std::string& url)> uploaded);

// What they all stand on.
std::string ChoosePictureFile(WindowId owner, bool only_jpeg);        // "": none
bool IsPictureForPortraits(const std::string& path, bool only_jpeg);  // by its ending
bool CheckPictureSize(WindowId owner, const std::string& path);  // false: too large, which the user is told, or none

}  // namespace ui
