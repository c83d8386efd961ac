#include "service/service_task.h"

#include <algorithm>
#include <atomic>
#include <sstream>

#include "common/logger.h"

using quorvex::ptree;

namespace {

std::atomic<int> nextSequence{0};

const char* collectionName(std::uint16_t terminalCommand) {
  switch (terminalCommand) {
    case 0x301:
      return "UserCollection";
    case 0x401:
      return "AccessGroupCollection";
    case 0x421:
      return "AccessLevelCollection";
    case 0x431:
      return "ScheduleCollection";
    case 0x441:
      return "HolidayGroupCollection";
    case 0x451:
      return "BlacklistCollection";
    case 0x501:
      return "DoorCollection";
    default:
      return "Unknown";
  }
}

ptree& childOf(ptree& tree, const std::string& path) {
  const auto child = tree.get_child_optional(path);
  return child ? *child : tree.put_child(path, ptree());
}

std::size_t entriesIn(const ptree& tree) {
  std::size_t entries = 0;
  for (const auto& [key, child] : tree) entries += key.empty() + entriesIn(child);
  return entries;
}

std::size_t countOf(const ptree& row) {
  return 1 + entriesIn(row) / 10;
}

}  // namespace

std::size_t countCompared(const ptree& rows) {
  std::size_t count = 0;
  for (const auto& [key, row] : rows) count += countOf(row);
  return count;
}

std::size_t fitCompared(ptree& rows, std::size_t room) {
  auto row = rows.begin();
  for (; row != rows.end() && room > 0; ++row) room -= std::min(room, countOf(row->second));
  rows.erase(row, rows.end());
  return room;
}

ServiceTask::ServiceTask(int command) : sequence_(++nextSequence), command_(command) {}

ServiceTaskPtr ServiceTask::createTask(int command, ptree parameter) {
  const auto task = std::make_shared<ServiceTask>(command);
  task->setParameter(std::move(parameter));
  return task;
}

void ServiceTask::addResult(const ptree& tree) {
  quorvex::putObjects(tree, result_);
}

void ServiceTask::addResult(std::uint16_t terminalCommand, std::uint32_t device, const ptree& tree) {
  ptree answer;
  quorvex::putObjects(tree, answer);
  if (answer.empty()) return;
  const auto users = answer.get_child_optional("UserCollection.rows");
  if (const auto earlier = usersOf_.find(device); users && earlier != usersOf_.end()) {
    earlier->second->insert(earlier->second->end(), users->begin(), users->end());
    return;
  }
  ptree& added = result_.add_child(std::string("ACInfoInDevice.") + collectionName(terminalCommand), answer);
  if (users) usersOf_[device] = &added.get_child("UserCollection.rows");
}

std::size_t ServiceTask::dropUsers() {
  std::size_t dropped = 0;
  for (const auto& [device, rows] : usersOf_) dropped += countCompared(*rows);
  if (!usersOf_.empty()) result_.get_child("ACInfoInDevice").erase(collectionName(0x301));
  usersOf_.clear();
  return dropped;
}

void ServiceTask::appendResult(const std::string& path, const ptree& rows) {
  ptree& list = childOf(result_, path);
  for (const auto& [key, row] : rows) list.push_back({"", row});
}

void ServiceTask::addDoorStatuses(const ptree& rows) {
  ptree& total = childOf(result_, "DoorStatusCollection.total");
  ptree& list = childOf(result_, "DoorStatusCollection.rows");
  for (const auto& row : rows) {
    const auto id = row.second.get<std::uint32_t>("door_id.id", 0);
    const auto next = doors_.lower_bound(id);
    if (next != doors_.end() && next->first == id)
      next->second->second = row.second;
    else
      doors_.emplace_hint(next, id, list.insert(next == doors_.end() ? list.end() : next->second, row));
  }
  total.put_value(doors_.size());
}

void ServiceTask::addResultRows(const std::string& key, const ptree& tree, int total) {
  const auto added = tree.get_child_optional("rows");
  if (!added) {
    log(Warning, "SYS") << "failed to add result rows: no rows";
    return;
  }
  appendResult(key + ".rows", *added);
  ptree& target = result_.get_child(key);
  target.put("total", total != 0 ? total : static_cast<int>(target.get_child("rows").size()));
}

std::string ServiceTask::str() const {
  std::ostringstream out;
  out << "[ServiceTask] cmd=0x" << std::hex << command_ << std::dec << ",seq=" << sequence_
      << ",req=" << requester_ << ",res=" << responder_;
  return out.str();
}
