#include "data/wiegand_format.h"

#include "common/crypto/encoding.h"

namespace quorvex::data {
namespace {

constexpr int slots = 4, slotSize = 32;

template <class Load>
void loadSlots(const ptree& tree, const char* key, Load load) {
  const auto list = tree.get_child_optional(key);
  if (!list) return;
  int slot = 0;
  for (const auto& [name, element] : *list)
    if (slot < slots) load(slot++, element);
}

std::string loadBlock(const ptree& tree, const char* key) {
  std::string block(slots * slotSize, '\0');
  loadSlots(tree, key, [&](int slot, const ptree& element) {
    const std::string field = crypto::base64_decode(element.data()).substr(0, slotSize);
    block.replace(slot * slotSize, field.size(), field);
  });
  return crypto::base64_encode(block);
}

void saveBlock(ptree& tree, const char* key, const std::string& text) {
  std::string block = crypto::base64_decode(text);
  block.resize(slots * slotSize);
  ptree& list = tree.push_back({key, ptree()})->second;
  for (int slot = 0; slot < slots; ++slot) {
    const std::string field = block.substr(slot * slotSize, slotSize);
    if (field != std::string(slotSize, '\0')) list.push_back({"", ptree(crypto::base64_encode(field))});
  }
}

}  // namespace

const Fields& WiegandFormat::fields() {
  constexpr unsigned inLists = NoLoad | NoSave;
  static const Fields fields{{_FORMAT_ID, "WGDFMUID", Int32, "id", Always},
                             {_FORMAT_NAME, "NM", Text, "name", Always},
                             {_FORMAT_DSCR, "DSCR", Text, "description", Always},
                             {_FORMAT_LENGTH, "LEN", Int32, "length", Always},
                             {_ID_FIELDS, "IDFLDS", Text, "id_fields", inLists},
                             {_PARITY_FIELDS, "PRTFLDS", Text, "parity_fields", inLists},
                             {_PARITY_TYPE1, "PRTTYP1", Int32, "", inLists},
                             {_PARITY_TYPE2, "PRTTYP2", Int32, "", inLists},
                             {_PARITY_TYPE3, "PRTTYP3", Int32, "", inLists},
                             {_PARITY_TYPE4, "PRTTYP4", Int32, "", inLists},
                             {_PARITY_POS1, "PRTPOS1", Int32, "", inLists},
                             {_PARITY_POS2, "PRTPOS2", Int32, "", inLists},
                             {_PARITY_POS3, "PRTPOS3", Int32, "", inLists},
                             {_PARITY_POS4, "PRTPOS4", Int32, "", inLists}};
  return fields;
}

void WiegandFormat::load(const ptree& tree) {
  Entity::load(tree);
  for (const int block : {_ID_FIELDS, _PARITY_FIELDS}) {
    const char* const key = fields().at(block)->json.c_str();
    if (tree.count(key)) setValue(block, Value(loadBlock(tree, key)));
  }
  const auto loadNumbers = [&](const char* key, int first) {
    for (int slot = 0; slot < slots && tree.count(key); ++slot) setValue(first + slot, 0);
    loadSlots(tree, key,
              [&](int slot, const ptree& element) { setValue(first + slot, element.get_value<int>()); });
  };
  loadNumbers("parity_types", _PARITY_TYPE1);
  loadNumbers("parity_positions", _PARITY_POS1);
}

void WiegandFormat::save(ptree& tree) const {
  Entity::save(tree);
  saveBlock(tree, "id_fields", getValueString(_ID_FIELDS));
  saveBlock(tree, "parity_fields", getValueString(_PARITY_FIELDS));
  ptree types, positions;
  for (int slot = 0; slot < slots; ++slot) {
    if (getValueInt(_PARITY_TYPE1 + slot) == 0) continue;
    types.push_back({"", ptree(std::to_string(getValueInt(_PARITY_TYPE1 + slot)))});
    positions.push_back({"", ptree(std::to_string(getValueInt(_PARITY_POS1 + slot)))});
  }
  tree.push_back({"parity_types", types});
  tree.push_back({"parity_positions", positions});
}

}  // namespace quorvex::data
