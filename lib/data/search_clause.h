#pragma once

#include "data/entity.h"

namespace quorvex::data {

class Condition;
class SortOrder;

// The clauses that a search of events or alerts makes of its conditions and orders.

// The field that a search names: by its key, or by that of the object that begins with it ("device_id" for
// "device_id.id"). Null when there is none.
const Field* searchField(const Fields& fields, const std::string& column);

// A comparison with a "?" for each value, or with "IN ?" for all of them together; the values, as the column
// keeps them, follow those already bound. Throws std::runtime_error without a field or enough values.
std::string renderCondition(const Field* field, const Condition& condition, std::vector<std::string>& bound);

std::string renderOrder(const Field* field, const SortOrder& order);  // empty without a field

}  // namespace quorvex::data
