#pragma once

#include <functional>

#include "service/device/device_connection_manager.h"
#include "service/device/device_request.h"
#include "service/device/device_tools.h"

class LateTerminals;
struct DeviceTask;

// Makes the request that does what a task asks for. Null, or a request without frames: there is nothing to
// send, and the task is answered with the code that it then has.
using MakeRequest = DeviceRequestPtr (*)(const DeviceTask& task);

// Fills in what a frame says besides its command. False when the task lacks what that needs.
using FillFrame = bool (*)(const packet_ptr& frame, const quorvex::ptree& parameter);

// Where a task is worked on: see DeviceThreads. Those on a lane are done one after another.
enum class Lane {
  Main,
  Synchronisation,  // what brings or takes records: else a slow task could send one after a later has deleted
                    // it
  Settings,         // the last edit must be sent last
  Statuses,         // writes them
  Alarms            // waits for nothing that writes
};

// A row of the table of tasks: all that the service knows of a task.
struct DeviceCommand {
  int task;
  Lane lane;
  Records records;   // what the task does to those of the terminals
  MakeRequest make;  // null: the device service does it all itself
  std::uint16_t command = 0;
  std::uint16_t option = 0;
  int timeout = 10;
  FillFrame fill = [](const packet_ptr&, const quorvex::ptree&) { return true; };
};
const DeviceCommand& deviceCommandOf(int task);

// A task at work.
struct DeviceTask {
  const ServiceTaskPtr& task;
  const DeviceCommand& command;
  DeviceConnectionManager& links;
  LateTerminals& late;
  // Takes requests that bring records before their first frame is pushed, and sends these as they come.
  const std::function<void(const DeviceRequestPtr&)>& begin;

  const quorvex::ptree& parameter() const { return task->parameter(); }
  DeviceRequestPtr newRequest() const;
  packet_ptr newFrame() const;
  DeviceRequestPtr refuse(int code, const char* why) const;  // null, after a log line
};

constexpr int ANY_FLAG = 255;  // asks a terminal for users, whatever it has flagged them with

// The terminals that a task names: those of the synchronisation resource go before those of the request that
// it came with.
const quorvex::ptree* deviceRows(const quorvex::ptree& parameter);
// The doors that a task names. Null when it names none: a command for no door must not succeed.
const quorvex::ptree* doorRows(const quorvex::ptree& parameter);
// A frame without a list: it reads or deletes all records.
void pushForAll(std::uint16_t command, std::uint32_t device, DeviceRequest& request,
                CargoPtr cargo = nullptr);

// device_tasks.cpp: a frame to the task's "Device", to each of its devices, or for each of its doors
DeviceRequestPtr toDevice(const DeviceTask& task);
DeviceRequestPtr toDevices(const DeviceTask& task);
DeviceRequestPtr toDoors(const DeviceTask& task);

// setup_tasks.cpp: which terminals there are, and their settings
DeviceRequestPtr handleUdpDiscover(const DeviceTask& task);
DeviceRequestPtr handleTcpDiscover(const DeviceTask& task);
DeviceRequestPtr handleDiscoverSlaves(const DeviceTask& task);
DeviceRequestPtr handleRegisterDevice(const DeviceTask& task);
DeviceRequestPtr handleUnregisterDevice(const DeviceTask& task);
DeviceRequestPtr handleSetConfig(const DeviceTask& task);
DeviceRequestPtr handleFingerprintFormatChanged(const DeviceTask& task);
DeviceRequestPtr handleUpdateFirmware(const DeviceTask& task);
DeviceRequestPtr handleUpdateResource(const DeviceTask& task);
// Sends the device and its slaves what they still have to take of their settings.
void sendDueSettings(std::uint32_t device);
// The same once the device has told its own settings, and they are stored.
void handleOwnSettings(std::uint32_t device, const quorvex::ptree& told);
// Ends a request that sent settings: what was taken is no longer due. Returns the devices that it has
// reached.
std::vector<std::uint32_t> completeSettings(const DeviceRequest& request,
                                            const DeviceConnectionManager& links);

// control_tasks.cpp: doors, outputs and logs
DeviceRequestPtr handleGetDoorStatus(const DeviceTask& task);
DeviceRequestPtr handleSetDoor(const DeviceTask& task);
DeviceRequestPtr handleAction(const DeviceTask& task);
DeviceRequestPtr handleUploadLog(const DeviceTask& task);
DeviceRequestPtr handleStartMonitoring(const DeviceTask& task);
// Gives the device service a task about one terminal, and itself the answer. An upload goes on behind a
// portion that was just stored.
void postOwnTask(int command, std::uint32_t device, int retry = 0, bool goesOn = false);
// Any other upload begins with the last known event: if there is another in its place, so is the log.
bool asksForLastEvent(const quorvex::ptree& upload);

// record_tasks.cpp: users and rules
// What the frames are about to take from terminals is no longer theirs.
void noteLosses(const DeviceRequest& request);
DeviceRequestPtr handleSyncAll(const DeviceTask& task);
DeviceRequestPtr handleSync(const DeviceTask& task);
DeviceRequestPtr handleSyncUserAccessGroup(const DeviceTask& task);
DeviceRequestPtr handleExportUsersToDevice(const DeviceTask& task);
DeviceRequestPtr handleDelete(const DeviceTask& task);
DeviceRequestPtr handleDelAll(const DeviceTask& task);
DeviceRequestPtr handleGetAll(const DeviceTask& task);
