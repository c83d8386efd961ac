#pragma once

#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/json_file.h"
#include "common/qx2_records.h"

using quorvex::ptree;

// Records of terminals as tables that serve both ways: encode fills a record from JSON, decode reads it.

enum class As {
  U8,  // a number in the JSON that does not fit counts as missing
  U16,
  U32,
  I16,
  I32,
  Low8,  // the low bits of any number
  Low16,
  Flag,
  Time,  // seconds since 1970, 0 for none; RFC 3339 in the JSON
  Text,
  Blob,  // base64 in the JSON; what is too long for the field leaves it zero
};

enum class Rule {
  None,
  Required,  // without it encode throws boost::property_tree::ptree_error
  Filled,    // decode leaves out 0 and the empty text
  SendOnly,  // for encode alone
  ReadOnly,  // for decode alone
};

struct Field {
  const char* key;  // dots lead into nested objects
  std::size_t at;
  As as;
  std::uint32_t value = 0;  // of a missing number or flag; the width of Text and Blob
  Rule rule = Rule::None;
};

struct List;
struct Layout {
  std::vector<Field> fields;
  std::vector<List> lists = {};
};

// Entries of equal size, one after the other, `most` of them at the most.
struct List {
  const char* key;
  std::size_t countAt;  // one byte; ALWAYS_FULL: there is none
  std::size_t at;
  std::size_t size;
  std::size_t most;
  Layout entry;
};
constexpr std::size_t ALWAYS_FULL = static_cast<std::size_t>(-1);

// `at`: where in the record the layout begins.
void encode(const Layout& layout, const ptree& tree, std::string& record, std::size_t at = 0);
void decode(const Layout& layout, std::string_view record, ptree& tree, std::size_t at = 0);

// A time as terminals have it, none for what is no time. One outside of what the field holds becomes the
// nearest, so that nobody's access begins or ends in another century.
std::optional<std::uint32_t> secondsOf(const std::string& text);

// A text as its terminal has it, but only what is UTF-8: browsers drop a connection over anything else.
std::string textOf(std::string_view record, std::size_t at, std::size_t width);

// The child, or null after logging that it is missing.
const ptree* find(const ptree& tree, const char* key, const char* missing);
// The child, or an empty one.
const ptree& childOf(const ptree& tree, const char* key);
// For each element of an array, as many as there is place for; the others are logged and left out. Returns
// how many there were.
std::size_t forEach(const ptree& tree, const char* key, std::size_t most,
                    const std::function<void(const ptree& element, std::size_t i)>& take);

// Trees are filled in place: copies of nested ones add up. An empty child in place of the present one; an
// empty element at the end of an array.
ptree& putEmpty(ptree& tree, const char* key);
ptree& append(ptree& array);

// While it lives, `append` adds so many elements in this thread, and then throws std::length_error.
struct ElementLimit {
  explicit ElementLimit(std::size_t most) { left = most; }
  ~ElementLimit() { left = NONE; }

  static constexpr std::size_t NONE = std::numeric_limits<std::size_t>::max();
  static inline thread_local std::size_t left = NONE;
};
