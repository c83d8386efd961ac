#pragma once

#include <string>

// Standard output belongs to the program that started this one: each line is a message to it. Nothing else is
// written there.
void tellLauncher(const std::string& line);
