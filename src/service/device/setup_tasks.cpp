#include <set>

#include "common/logger.h"
#include "data/device.h"
#include "database/device_helper.h"
#include "database/wiegand_helper.h"
#include "service/device/device_status.h"
#include "service/device/device_tasks.h"
#include "service/protocol/commands.h"
#include "service/protocol/device_packet_builder.h"

// Which terminals there are, and what they are set to.

using quorvex::ptree;
using quorvex::data::Device;
using quorvex::database::DeviceHelper;
using quorvex::database::WiegandHelper;

namespace {

// A time below one second would never end.
int secondsOf(const ptree& parameter, const char* path, int otherwise) {
  const int seconds = parameter.get(path, otherwise);
  return seconds < 1 ? otherwise : seconds;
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
  if (const auto wiegand = settings.get_child_optional("wiegand")) {
    const auto format = WiegandHelper::getWiegandFormat(connection(), wiegand->get("format_id.id", 0));
    format.saveMandatory(wiegand->put_child("wiegand_format", ptree()));
  }
  return tree;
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
  for (const auto& [key, row] : *rows) {
    const std::uint32_t device = idOf(row);
    const std::uint32_t master = idOf(row, "parent_device_id.id");
    if (device == 0) {
      log(Warning, "SYS") << "no device id to register";
    } else if (master != 0) {
      if (task.links.addRs485Session(device, master)) {
        ptree refresh;
        refresh.put("Device.id", device);
        postTask(TASK_REFRESH_DEVICE_STATUS, refresh);
      }
      masters.insert(master);
    } else {
      task.links.connect(device, row.get("lan.ip", ""), row.get("lan.device_port", 0));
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

// The rows say only which devices and which of their settings; terminals are sent what is stored.
DeviceRequestPtr handleSetConfig(const DeviceTask& task) {
  const ptree* rows = findChild(task.parameter(), "DeviceCollection.rows");
  if (!rows) return task.refuse(104, "no DeviceCollection.rows: ");
  const DeviceRequestPtr request = task.newRequest();
  const auto mask = task.parameter().get<std::uint32_t>("mask", 0);
  for (const auto& [key, row] : *rows) {
    const std::uint32_t id = idOf(row);
    const auto device = DeviceHelper::getDevices(connection(), id);
    if (!device) {
      log(Warning, "SYS") << "no device found: " << id;
      task.task->setResponseCode(301);
      continue;
    }
    const std::uint32_t blocks =
        (mask ? mask : Device::getConfigMask(row)) & DeviceHelper::getDeviceTypeJsonMask(connection(), id);
    if (blocks == 0) continue;
    const packet_ptr frame = task.newFrame();
    if (DevicePacketBuilder().build(frame, storedSettings(*device), blocks))
      request->pushRequestPacket(id, frame);
    else
      task.task->setResponseCode(104);
  }
  return request;
}

// Terminals cannot use the fingerprints that they have any more.
DeviceRequestPtr handleFingerprintFormatChanged(const DeviceTask& task) {
  constexpr std::uint32_t FINGERPRINT_BLOCK = 0x80;
  const DeviceRequestPtr request = task.newRequest();
  for (const std::uint32_t id : task.links.getConnectedDevices()) {
    const auto device = DeviceHelper::getDevices(connection(), id);
    if (!device) {
      log(Warning, "SYS") << "no device found: " << id;
      continue;
    }
    const packet_ptr users = packet::createCommandPacket(QX2_CMD_DEL_USER, id);
    users->setUInt16(QX2_OPTION, 1);
    request->pushRequestPacket(id, users);
    const packet_ptr settings = packet::createCommandPacket(QX2_CMD_SET_CONFIG, id);
    if (DevicePacketBuilder().build(settings, storedSettings(*device), FINGERPRINT_BLOCK))
      request->pushRequestPacket(id, settings);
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
