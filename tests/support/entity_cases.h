#pragma once

#include <gtest/gtest.h>

#include "data/entity.h"

// What an entity makes of a JSON text: the text it saves, or the failure as "code 131073" or the message.
template <class T>
std::string loadAndSave(const std::string& json) {
  try {
    quorvex::ptree saved;
    quorvex::data::fromJson<T>(quorvex::parseJson(json)).save(saved);
    return quorvex::writeJson(saved, false);
  } catch (const quorvex::data::DataException& e) {
    return "code " + std::to_string(e.errorCode());
  } catch (const std::exception& e) {
    return e.what();
  }
}

struct EntityCase {
  std::string json;
  std::string saved = {};  // "" when it is the same text as `json`
};

template <class T>
void expectCases(std::initializer_list<EntityCase> cases) {
  for (const EntityCase& c : cases) {
    const std::string& expected = c.saved.empty() ? c.json : c.saved;
    const std::string saved = loadAndSave<T>(c.json);
    EXPECT_EQ(saved, expected[0] == '{' ? expected + "\n" : expected) << "of " << c.json.substr(0, 200);
  }
}
