#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <set>

#include "common/logger.h"
#include "data/device.h"
#include "database/device_helper.h"
#include "database/due_settings.h"
#include "database/sync_helper.h"
#include "database/transaction.h"
#include "database/wiegand_helper.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"
#include "service/service_manager.h"

// Which terminals there are, and what they are set to.

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::DueSettings;
using quorvex::database::requireStored;
using quorvex::database::SyncHelper;
using quorvex::database::SyncKind;
using quorvex::database::Transaction;
using quorvex::database::WiegandHelper;

namespace {

// How long a search lasts. A time below one second would never end.
int secondsOf(const ptree& parameter, const char* path, int otherwise) {
  constexpr int longest = 600;
  const int seconds = parameter.get(path, otherwise);
  return seconds < 1 ? otherwise : std::min(seconds, longest);
}

// Tells each of these terminals which slaves it has on its line.
void pushSlaveLists(const DeviceTask& task, const std::set<std::uint32_t>& masters, DeviceRequest& request) {
  for (const std::uint32_t master : masters) {
    log(Debug, "SYS") << "set slave devices for: " << master;
    ptree list;
    ptree& rows = list.put_child("DeviceCollection.rows", ptree());
    for (const auto& slave : DeviceHelper::getSlaveDevices(connection(), master)) {
      ptree& row = rows.push_back({"", ptree()})->second;
      row.put("id", slave->getValueInt(Device::_DEVICE_ID));
      row.put("device_type_id.id", slave->getValueInt(Device::_DEVICE_TYPE_ID));
    }
    const packet_ptr frame = task.newFrame();
    if (DevicePacketBuilder().build(frame, list, 0)) request.pushRequestPacket(master, frame);
  }
}

// One payload for all of them.
void pushToAll(const packet_ptr& frame, const std::vector<std::uint32_t>& devices, const char* what,
               DeviceRequest& request) {
  for (const std::uint32_t device : devices) {
    log(Debug, "SYS") << what << device;
    request.pushRequestPacket(device, packet::createSharedPacket(frame));
  }
}

// The settings of a device as the database has them, with the whole of its Wiegand format.
ptree storedSettings(const Device& device) {
  ptree tree;
  ptree& settings = tree.put_child("Device", ptree());
  device.save(settings);
  // Without a unit that makes sense the terminal gets the usual one.
  if (const auto lan = settings.get_child_optional("lan"); lan && lan->get("mtu_size", 0) == 0)
    lan->erase("mtu_size");
  if (const auto wiegand = settings.get_child_optional("wiegand")) {
    const auto format = WiegandHelper::getWiegandFormat(connection(), wiegand->get("format_id.id", 0));
    format.saveMandatory(wiegand->put_child("wiegand_format", ptree()));
  }
  return tree;
}

// False when there is nothing sound to send.
bool build(const packet_ptr& frame, const ptree& settings, std::uint32_t blocks) {
  try {
    return DevicePacketBuilder().build(frame, settings, blocks);
  } catch (const std::exception& e) {
    log(Error, "SYS") << "error : " << e.what();
    return false;
  }
}

// Which of these blocks make sense. With a card format that was deleted meanwhile, or is another site's,
// readers would be deaf: the terminal keeps what it has.
std::uint32_t leaveOutFormat(std::uint32_t device, const ptree& settings, std::uint32_t blocks,
                             std::int64_t edits) {
  if (!(blocks & Device::WiegandBlock) || settings.get("Device.wiegand.wiegand_format.length", 1) != 0)
    return blocks;
  log(Warning, "SYS") << "device " << device << " keeps its card format: the site has no format "
                      << settings.get("Device.wiegand.format_id.id", 0);
  if (removeDueSettings(connection(), device, Device::WiegandBlock, edits)) refreshStatus(device);
  return blocks & ~Device::WiegandBlock;
}

// A terminal that breaks down over its settings, or is at them for so long that it does not answer in time,
// must not do so for ever: its doors depend on it. After a vain try it is left alone for a second, then for
// 4, 16 … up to an hour, or until the next edit. Who is only busy goes on being sent them.
class VainTries {
 public:
  bool mayTry(std::uint32_t device, std::int64_t edits) const {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto vain = tries_.find(device);
    return vain == tries_.end() || vain->second.edits != edits || Clock::now() >= vain->second.over;
  }
  void add(std::uint32_t device, std::int64_t edits) {
    const std::lock_guard<std::mutex> lock(mutex_);
    Try& last = tries_[device];
    if (last.edits != edits) last = {edits};
    last.pause = std::clamp<Clock::duration>(4 * last.pause, std::chrono::seconds(1), std::chrono::hours(1));
    last.over = Clock::now() + last.pause;
  }
  void end(std::uint32_t device) {
    const std::lock_guard<std::mutex> lock(mutex_);
    tries_.erase(device);
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Try {
    std::int64_t edits = 0;
    Clock::duration pause{};
    Clock::time_point over{};
  };
  mutable std::mutex mutex_;  // guards tries_
  std::map<std::uint32_t, Try> tries_;
} vainTries;

bool pushSettings(const ptree& settings, SentSettings sent, DeviceRequest& request) {
  const packet_ptr frame = packet::createCommandPacket(QX2_CMD_SET_CONFIG, 0);
  if (!build(frame, settings, sent.blocks)) return false;
  sent.blocks = QX2PayloadHeader::read(frame->payload()).mask;  // some may have been left out
  request.settings.push_back(sent);
  request.pushRequestPacket(idOf(settings, "Device.id"), frame);
  return true;
}

}  // namespace

// Whoever hears it answers, until the time is over.
DeviceRequestPtr handleUdpDiscover(const DeviceTask& task) {
  const DeviceRequestPtr request = task.newRequest();
  request->broadcast = true;
  request->timeout = secondsOf(task.parameter(), "UdpSearchOption.timeout", 5);
  request->pushRequestPacket(0, task.newFrame());
  ptree nobody;
  nobody.put_child("rows", ptree());
  task.task->addResultRows("DeviceCollection", nobody, 0);
  return request;
}

DeviceRequestPtr handleTcpDiscover(const DeviceTask& task) {
  if (!findChild(task.parameter(), "Device")) return task.refuse(104, "no device object: ");
  const DeviceRequestPtr request = task.newRequest();
  request->openConnection = true;
  return request;
}

DeviceRequestPtr handleDiscoverSlaves(const DeviceTask& task) {
  const std::uint32_t master = idOf(task.parameter(), "Device.id");
  if (master == 0) return task.refuse(104, "no device id: ");
  const DeviceRequestPtr request = task.newRequest();
  request->timeout = secondsOf(task.parameter(), "DiscoverOption.timeout", 60);
  const packet_ptr frame = task.newFrame();
  frame->setUInt32(QX2_PARAM1, request->timeout);
  request->pushRequestPacket(master, frame);
  return request;
}

DeviceRequestPtr handleRegisterDevice(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  if (!rows) return task.refuse(104, "no DeviceCollection.rows: ");
  std::set<std::uint32_t> masters;
  // Those that come from another RS-485 line leave it, and its master is told.
  const auto leaveFormerLine = [&](std::uint32_t device, std::uint32_t master) {
    const std::uint32_t former = task.links.findSession(device).master;
    if (former == 0 || former == master) return;
    task.links.removeRs485Session(device);
    masters.insert(former);
  };
  for (const auto& [key, row] : *rows) {
    const std::uint32_t device = idOf(row);
    if (device == 0) {
      log(Warning, "SYS") << "no device id to register";
      continue;
    }
    const std::uint32_t master = DeviceHelper::getParentDeviceId(connection(), device);
    leaveFormerLine(device, master);
    if (master != 0) {
      if (task.links.addRs485Session(device, master)) refreshStatus(device);
      masters.insert(master);
    } else {
      for (const std::uint32_t slave : DeviceHelper::getSlaveDeviceIds(connection(), device))
        leaveFormerLine(slave, device);
      task.links.connect(row);
    }
  }
  const DeviceRequestPtr request = task.newRequest();
  pushSlaveLists(task, masters, *request);
  return request;
}

DeviceRequestPtr handleUnregisterDevice(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  if (!rows) return task.refuse(104, "no DeviceCollection.rows: ");
  const DeviceRequestPtr request = task.newRequest();
  std::set<std::uint32_t> masters;
  for (const auto& [key, row] : *rows) {
    const std::uint32_t device = idOf(row);
    const DeviceSession session = task.links.findSession(device);
    if (!session.link) {
      log(Warning, "SYS") << "session not found: device=" << device;
    } else if (session.master == 0) {
      masters.insert(device);
      request->closeDevices.push_back(device);
    } else {
      masters.insert(session.master);
      task.links.removeRs485Session(device);
      log(Debug, "NET") << "current sessions: " << task.links.dump();
    }
  }
  pushSlaveLists(task, masters, *request);
  return request;
}

// The rows say only which devices and which of their settings; terminals are sent what is stored, and besides
// what is still due. A block that is refused must not keep out the others, so each of these has its own
// frame.
DeviceRequestPtr handleSetConfig(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  if (!rows) return task.refuse(104, "no DeviceCollection.rows: ");
  const DeviceRequestPtr request = task.newRequest();
  const auto mask = task.parameter().get<std::uint32_t>("mask", 0);
  for (const auto& [key, row] : *rows) {
    const std::uint32_t id = idOf(row);
    const DueSettings due = getDueSettings(connection(), id);  // first: an edit in between is a later one
    const auto device = DeviceHelper::getDevice(connection(), id);
    if (!device) {
      log(Warning, "SYS") << "no device found: " << id;
      task.task->setResponseCode(301);
      continue;
    }
    if (due.fields) {  // the terminal's own settings come first, and the rest follows when they are stored
      if (task.links.isReachable(id)) postOwnTask(TASK_UPDATE_DEVICE, id);
      continue;
    }
    const std::uint32_t named =
        (mask ? mask : Device::getConfigMask(row)) & DeviceHelper::getDeviceTypeJsonMask(connection(), id);
    const ptree settings = storedSettings(*device);
    const std::uint32_t blocks = leaveOutFormat(id, settings, named | due.blocks, due.edits);
    std::vector<std::uint32_t> frames{blocks & named};
    for (std::uint32_t block = 1; block != 0; block <<= 1) frames.push_back(blocks & ~named & block);
    // The network last, since a new address ends the link.
    std::stable_partition(frames.begin(), frames.end(),
                          [](std::uint32_t frame) { return !(frame & Device::LanBlock); });
    for (const std::uint32_t frame : frames)
      if (frame != 0 && !pushSettings(settings, {frame, due.edits}, *request))
        task.task->setResponseCode(104);
  }
  return request;
}

void sendDueSettings(std::uint32_t device) {
  auto devices = DeviceHelper::getSlaveDeviceIds(connection(), device);
  devices.push_back(device);
  ptree parameter;
  ptree& rows = parameter.put_child("DeviceCollection.rows", ptree());
  for (const std::uint32_t id : devices)
    if (const DueSettings due = getDueSettings(connection(), id);
        due.blocks != 0 && vainTries.mayTry(id, due.edits))
      rows.push_back({"", ptree()})->second.put("id", id);
  if (!rows.empty()) post(TASK_SET_CONFIG, parameter);
}

std::vector<std::uint32_t> completeSettings(const DeviceRequest& request,
                                            const DeviceConnectionManager& links) {
  if (request.settings.empty()) return {};
  std::set<std::uint32_t> devices;
  std::map<std::uint32_t, std::int64_t> vain;  // with the edits that it was sent
  auto next = request.settings.begin();
  bool noted = true;
  Transaction transaction(connection());
  for (const auto& [device, command, code, cargo, ended, brokeOff] : request.packetCodes()) {
    if (command != QX2_CMD_SET_CONFIG) continue;
    const SentSettings& sent = *next++;
    if (links.isReachable(device)) devices.insert(device);
    if (brokeOff || code == TimedOut) vain[device] = sent.edits;
    if (code != 0) continue;
    vainTries.end(device);
    noted = removeDueSettings(connection(), device, sent.blocks, sent.edits) && noted;
  }
  for (const auto& [device, edits] : vain) vainTries.add(device, edits);
  if (!transaction.finish(noted)) log(Warning, "SYS") << "settings will be sent again: " << request.str();
  return {devices.begin(), devices.end()};
}

// A terminal that takes a new address mostly leaves before it can answer. If it were sent the same address
// again each time that it comes back, it would never stay.
void handleOwnSettings(std::uint32_t device, const ptree& told) {
  const DueSettings due = getDueSettings(connection(), device);
  const bool newAddress = (due.blocks & Device::LanBlock) && findChild(told, "lan");
  if (const auto stored = newAddress ? DeviceHelper::getDevice(connection(), device) : nullptr) {
    ptree own;
    own.put_child("Device", told);
    const packet_ptr has = packet::createCommandPacket(QX2_CMD_SET_CONFIG, device);
    const packet_ptr wanted = packet::createCommandPacket(QX2_CMD_SET_CONFIG, device);
    if (build(has, own, Device::LanBlock) && build(wanted, storedSettings(*stored), Device::LanBlock) &&
        has->payload() == wanted->payload())
      requireStored(removeDueSettings(connection(), device, Device::LanBlock, due.edits));
  }
  sendDueSettings(device);
}

// Terminals cannot use the fingerprints that they have any more.
DeviceRequestPtr handleFingerprintFormatChanged(const DeviceTask& task) {
  const std::vector<std::uint32_t> devices = task.links.getConnectedDevices();
  // In this order: who has them all is owed nothing.
  if (!devices.empty())
    requireStored(SyncHelper::setLastVersion(connection(), SyncKind::Users, devices, std::nullopt));
  requireStored(SyncHelper::oweUsers(connection()));
  const DeviceRequestPtr request = task.newRequest();
  for (const std::uint32_t id : devices) {
    const DueSettings due = getDueSettings(connection(), id);
    const auto device = DeviceHelper::getDevice(connection(), id);
    if (!device) {
      log(Warning, "SYS") << "no device found: " << id;
      continue;
    }
    pushForAll(QX2_CMD_DEL_USER, id, *request);
    if (!due.fields) pushSettings(storedSettings(*device), {Device::FingerprintBlock, due.edits}, *request);
  }
  return request;
}

DeviceRequestPtr handleUpdateFirmware(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  const ptree* file = findChild(task.parameter(), "FirmwareFile");
  if (!rows || !file) return task.refuse(104, "json has no Device or Firmware file: ");
  const packet_ptr frame = task.newFrame();
  if (!DevicePacketBuilder().build(frame, *file, 0)) return task.refuse(104, "invalid firmware file name: ");
  const DeviceRequestPtr request = task.newRequest();
  pushToAll(frame, idsOf(*rows), "update firmware: device=", *request);
  return request;
}

// From data in the task or else from a file.
DeviceRequestPtr handleUpdateResource(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  const ptree* data = findChild(task.parameter(), "ResourceDataCollection");
  const ptree* file = findChild(task.parameter(), "ResourceFile");
  if (!rows || (!data && !file)) return task.refuse(104, "json has no Device or Resource: ");
  for (const ptree* source : {data, file}) {
    const packet_ptr frame = task.newFrame();
    if (!source || !DevicePacketBuilder().build(frame, *source, 0)) continue;
    const DeviceRequestPtr request = task.newRequest();
    pushToAll(frame, idsOf(*rows), "update resource: device=", *request);
    return request;
  }
  return task.refuse(104, "invalid resource file name: ");
}
