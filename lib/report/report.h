#pragma once

#include <string>

// Has the outside report engine print the rows of the data as the view says; both are JSON. The configuration
// names the engine, its template for this type of report and its folders. `format` is "svg" or "pdf"; the
// view may have its own.
//
// Answers with the names of `count` files in the output folder, or with null when nothing was printed: the
// log says why. Failures of the disk and times that are none are exceptions. It takes as long as the engine
// does, but less than a browser waits.
char** generate_report(const char* type, const std::string& view, const std::string& data, int& count,
                       const char* configuration, const char* format);
void free_result(char** names, int count);
