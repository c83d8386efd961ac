#pragma once

#include <boost/property_tree/ptree.hpp>
#include <string>

namespace quorvex {

using boost::property_tree::ptree;

// All text from outside is parsed here; null is the empty text. Throws std::runtime_error for what is no JSON
// in UTF-8, is nested deeper than 100 levels (the stack) or holds more values than a request (the memory),
// and for null in place of the members of a group, since nobody could tell it from an empty list.
ptree parseJson(const std::string& text);

std::string writeJson(const ptree& tree, bool indented = true);

// Puts the objects and lists of one tree into another, in place of what is there under their keys. Plain
// values are left out.
void putObjects(const ptree& from, ptree& to);

// Throws std::runtime_error when the file cannot be read or is not JSON.
ptree readJsonFile(const std::string& path);

// The file is either the old or the new one, also when the power goes, and keeps its permissions. Throws
// std::runtime_error.
void writeJsonFile(const std::string& path, const ptree& tree);

}  // namespace quorvex
