#pragma once

// Spelling in the pages where mail is written.
namespace ui {

void ApplySpellCheck();          // the user's choice, once the browser runs
void EnableSpellCheck(bool on);  // stores it and tells who shows it

}  // namespace ui
