#pragma once

#include <map>
#include <string>

// A front web server that passes on whatever it is told. Each function is one connection to port 9000.
namespace fastcgi {

using Parameters = std::map<std::string, std::string>;

// What the program answers: headers, an empty line, and the content.
std::string request(const Parameters& parameters, const std::string& body = "");

// A connection that says nothing, or one that reads no answer; the descriptor is the caller's.
int connect(const std::string& from = "127.0.0.1");
int ask(const Parameters& parameters, const std::string& body = "");

}  // namespace fastcgi
