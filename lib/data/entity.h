#pragma once

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <variant>
#include <vector>

#include "data/data_exception.h"
#include "data/json_serializable.h"

// Every entity is a table of fields. A row says what the field holds, which column keeps it and under which
// key it stands in JSON; loading, saving and the stores all go by that table:
//
//   const Fields& CardType::fields() {
//     static const Fields fields{{_ID, "CRDTYPUID", Int32, "id", Short},
//                                {_NM, "NM", Text, "name", Short, characters(48, "invalid length of name")},
//                                {_MD, "MD", Text, "mode"}};
//     return fields;
//   }
//
// An entity's enum begins with its id, by which others refer to it.
//
// What no table can say (a rule between two fields, a derived key) is written in the entity itself, in
// check(), written() or an override of load and save.

namespace quorvex::data {

using boost::posix_time::ptime;

// What a field holds; monostate when it is not set. Numbers, flags and codes are integers.
using Value = std::variant<std::monostate, std::int64_t, std::string, ptime>;

// How a field stands in JSON and in its column.
enum QX_DB_DATATYPE {
  Int16,
  Int32,
  UInt32,
  Flag,          // true and false; 'Y' and 'N'
  Text,          //
  Time,          // RFC 3339; YYYY-MM-DD HH:MM:SS
  PlainTime,     // YYYY-MM-DD HH:MM:SS in both
  Seconds,       // RFC 3339; seconds since 1970
  Code,          // a number; a word of codes()
  Base64,        // base64; the bytes
  Template,      // base64; the bytes enciphered
  PasswordText,  // the text; its digest, which is never turned back
  PinText,       // the same with the terminals' own salt
  Reference,     // the referenced entity; its id
  Relation,      // entities that the store keeps in tables of their own
};

constexpr int entityId = 0;  // the first number of every entity's enum

enum Rule : unsigned {
  Short = 1,    // also in the short form
  Always = 2,   // written even when it is not set
  NoLoad = 4,   // not read from JSON
  NoSave = 8,   // not written into JSON
  Joined = 16,  // a column of another table: read with the entity, never stored with it
  Strict = 32,  // what cannot be read, or is no list of objects, ends the load: empty means "none"
};

class Entity;

// The greatest length of a text, and the failure when it is exceeded.
struct Limit {
  std::size_t characters;
  std::size_t bytes;
  int code;             // of a DataException, or 0:
  const char* message;  // of a std::runtime_error
};
inline Limit characters(std::size_t most, int code) {
  return {most, most * 4, code, ""};
}
inline Limit characters(std::size_t most, const char* message) {
  return {most, most * 4, 0, message};
}
inline Limit bytes(std::size_t most, int code) {
  return {most, most, code, ""};
}
inline Limit bytes(std::size_t most, const char* message) {
  return {most, most, 0, message};
}

// The words that the database keeps for the numbers 0, 1, 2 and so on. Any other number or word is
// `otherwise`.
struct Codes {
  std::vector<std::string> words;
  int otherwise = 0;
  bool anyCase = false;  // a word counts in small letters too

  int numberOf(const std::string& word) const;
  const std::string& wordOf(std::int64_t number) const;
};
inline Codes codes(std::initializer_list<std::string> words, int otherwise = 0, bool anyCase = false) {
  return {words, otherwise, anyCase};
}

// The size of a template as it is stored.
struct Record {
  std::size_t bytes;
};

// An entity, a shared entity or a list of either or of texts that is a member of its owner. Made by
// part<&Owner::member_>().
struct Part {
  void (*load)(Entity& owner, const ptree& tree, const Part& part);
  bool (*save)(const Entity& owner, ptree& tree, const Part& part);  // false when there is nothing to write
  void (*clear)(Entity& owner);
  void (*setId)(Entity& owner, const Value& id);
  Value (*getId)(const Entity& owner);

  int needs;              // this field of the held entity must be set, or it is not written
  bool brief;             // written in its short form
  bool always;            // held by value, so there is always one: written when the owner's field is set
  std::size_t most = -1;  // greatest length of a list
  int tooMany = 0;        // code of the DataException for a longer one

  Part atMost(std::size_t count, int code) const {
    Part part = *this;
    part.most = count;
    part.tooMany = code;
    return part;
  }
};

struct Field {
  int index;
  const char* column;  // "" for a field without one
  QX_DB_DATATYPE type;
  std::string json;  // a dotted path
  unsigned rules = 0;
  std::variant<std::monostate, Limit, Codes, Record, Part> more = {};
  std::vector<ptree::value_type> path = {};  // the keys of `json`, each ready to be put into a tree

  const Part* part() const { return std::get_if<Part>(&more); }
};

// The table of an entity, in the order in which JSON is read and written.
class Fields {
 public:
  Fields(std::initializer_list<Field> rows);

  const std::vector<Field>& rows() const { return rows_; }
  const Field* at(int index) const;                           // null when there is none
  const Field* byColumn(const std::string& column) const;     // of equal names the highest index
  std::string toDBColumnName(const std::string& json) const;  // of a reference also by the key of its id

 private:
  std::vector<Field> rows_;
  std::vector<int> positions_;                    // by index
  std::unordered_map<std::string, int> columns_;  // to indexes
};

class Entity : public IJSONSerializable {
 public:
  void load(const ptree& tree) override;  // starts from an empty entity
  void save(ptree& tree) const override;
  void saveMandatory(ptree& tree) const override;
  void save(ptree& tree, const std::vector<std::string>& keys) const;  // the short form and these keys

  virtual const Fields& table() const = 0;

  // A text is cut to its limit. For a reference the value is the id of the referenced entity, which is made
  // when there is none. Times are also taken as their column keeps them: as text or seconds.
  virtual void setValue(int index, const Value& value);
  void setValue(int index, const char* text) { setValue(index, Value(std::string(text))); }
  template <class Number>
  std::enable_if_t<std::is_integral_v<Number> || std::is_enum_v<Number>> setValue(int index, Number number) {
    setValue(index, Value(static_cast<std::int64_t>(number)));
  }
  virtual Value getValue(int index) const;

  bool isSet(int index) const;
  std::int64_t getValueInt(int index, std::int64_t otherwise = 0) const;
  bool getValueBool(int index) const { return getValueInt(index) != 0; }
  std::string getValueString(int index) const;
  ptime getValueDateTime(int index) const;

  virtual void reset();
  void reset(int index);  // as if the field had never been set

  // The fields that are set and stored with the entity, for the store's INSERT and UPDATE.
  std::vector<const Field*> getArguments() const;

 protected:
  // Called after a field has been loaded: the place for rules of the entity's own.
  virtual void check(int /*index*/) {}
  // Whether a field that has something to write is written.
  virtual bool written(int /*index*/) const { return true; }

  using Wanted = std::function<bool(const Field&)>;
  void write(ptree& tree, const Wanted& wanted) const;

 private:
  void loadField(const Field& field, const ptree& node);
  void saveField(const Field& field, ptree& tree) const;
  void store(int index, Value value);

  std::vector<Value> values_;  // by index, as long as the highest field that was set
};

// Ties an entity to its static fields().
template <class Self>
class EntityOf : public Entity {
 public:
  const Fields& table() const override { return Self::fields(); }
};

template <class T>
T fromJson(const ptree& tree) {
  T entity;
  entity.load(tree);
  return entity;
}

// Writes a list in another form than its part has: save(element, tree).
template <class T, class Save>
void saveList(ptree& tree, const char* key, const std::vector<std::shared_ptr<T>>& elements, Save save) {
  if (elements.empty()) return;
  ptree& list = tree.push_back({key, ptree()})->second;
  for (const auto& element : elements) save(*element, list.push_back({"", ptree()})->second);
}

// Writes a tree of groups: each child with its own children below it.
template <class Group>
void saveTree(ptree& tree, const char* key, const std::vector<std::shared_ptr<Group>>& children) {
  saveList(tree, key, children, [](const Group& child, ptree& node) { child.saveRecursive(node); });
}

namespace detail {

template <class Member>
struct MemberOf;
template <class Owner_, class Held_>
struct MemberOf<Held_ Owner_::*> {
  using Owner = Owner_;
  using Held = Held_;
};

template <class T>
T& entityIn(std::shared_ptr<T>& held) {
  if (!held) held = std::make_shared<T>();
  return *held;
}
template <class T>
T& entityIn(T& held) {
  return held;
}
template <class T>
const T* heldBy(const std::shared_ptr<T>& held) {
  return held.get();
}
template <class T>
const T* heldBy(const T& held) {
  return &held;
}

inline void loadPart(std::string& held, const ptree& tree, const Part&) {
  held = tree.data();
}
template <class T>
void loadPart(T& held, const ptree& tree, const Part&) {
  held = T();
  entityIn(held).load(tree);
}
template <class T>
void loadPart(std::vector<T>& held, const ptree& tree, const Part& part) {
  held.clear();
  for (const auto& [key, child] : tree) {
    if (held.size() == part.most) throw DataException(part.tooMany);
    held.emplace_back();
    loadPart(held.back(), child, part);
  }
}

inline bool savePart(const std::string& held, ptree& tree, const Part&) {
  tree.data() = held;
  return true;
}
template <class T>
bool savePart(const T& held, ptree& tree, const Part& part) {
  const auto* const entity = heldBy(held);
  if (!entity || (part.needs >= 0 && !entity->isSet(part.needs))) return false;
  part.brief ? entity->saveMandatory(tree) : entity->save(tree);
  return !tree.empty();
}
template <class T>
bool savePart(const std::vector<T>& held, ptree& tree, const Part& part) {
  for (const T& element : held) {
    const auto child = tree.push_back({"", ptree()});  // trees copy what they are given: fill it in place
    if (!savePart(element, child->second, part)) tree.erase(child);
  }
  return !tree.empty();
}

template <class T>
void setPartId(T& held, const Value& id) {
  if (std::holds_alternative<std::monostate>(id))
    held = T();
  else
    entityIn(held).setValue(entityId, id);
}
template <class T>
void setPartId(std::vector<T>&, const Value&) {}
template <class T>
Value getPartId(const T& held) {
  const auto* const entity = heldBy(held);
  return entity ? entity->getValue(entityId) : Value();
}
template <class T>
Value getPartId(const std::vector<T>&) {
  return {};
}

}  // namespace detail

enum Form { Full, Brief };
constexpr int anyHeld = -1;

template <auto member>
Part part(int needs = anyHeld, Form form = Full) {
  using Owner = typename detail::MemberOf<decltype(member)>::Owner;
  using Held = typename detail::MemberOf<decltype(member)>::Held;
  return {[](Entity& owner, const ptree& tree, const Part& part) {
            detail::loadPart(static_cast<Owner&>(owner).*member, tree, part);
          },
          [](const Entity& owner, ptree& tree, const Part& part) {
            return detail::savePart(static_cast<const Owner&>(owner).*member, tree, part);
          },
          [](Entity& owner) { static_cast<Owner&>(owner).*member = Held(); },
          [](Entity& owner, const Value& id) { detail::setPartId(static_cast<Owner&>(owner).*member, id); },
          [](const Entity& owner) { return detail::getPartId(static_cast<const Owner&>(owner).*member); },
          needs,
          form == Brief,
          needs == anyHeld && std::is_base_of_v<Entity, Held>};
}

}  // namespace quorvex::data
