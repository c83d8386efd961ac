#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "common/json_file.h"
#include "service/device/connection_listener.h"

class DeviceRequest;
class WorkQueue;
struct LinkSettings;

// How a device is reached: over its own link, or as an RS-485 slave over that of its master.
struct DeviceSession {
  std::uint32_t master = 0;  // 0: its own link
  DeviceConnectionPtr link;
};

// Takes and dials the links to terminals, and knows which device is reached over which of them.
class DeviceConnectionManager {
 public:
  DeviceConnectionManager(WorkQueue& queue, ConnectionListener& listener);
  ~DeviceConnectionManager();

  // Throws std::exception when the port is taken. Port 0: any free one.
  void listen(const std::string& address, int port, const LinkSettings& settings);
  int port() const;
  void accept();
  void stop();  // with the queue stopped

  // Dials in the background, unless there is a link to the device already. Calls back with 0 when the
  // terminal has shaken hands, else with 1005. Device 0: whoever answers there.
  void connect(
      std::uint32_t device, const std::string& ip, int port,
      std::function<void(int code)> opened = [](int) {});
  // The same for a device's JSON, which has its id and address.
  void connect(
      const quorvex::ptree& device, std::function<void(int code)> opened = [](int) {});
  // Sends the frames that were not sent yet.
  void sendRequest(DeviceRequest& request);
  void send(DeviceRequest& request, const packet_ptr& frame);

  // A terminal has named itself. False: it has another link, which stays.
  bool addSession(const DeviceConnectionPtr& link);
  // The devices that are no longer reached, the terminal itself first.
  std::vector<std::uint32_t> removeLink(const DeviceConnectionPtr& link);
  bool addRs485Session(std::uint32_t slave,
                       std::uint32_t master);  // false: it has a session, or the master none
  bool removeRs485Session(std::uint32_t slave);
  std::vector<std::uint32_t> removeSlaves(std::uint32_t master);

  DeviceSession findSession(std::uint32_t device) const;  // without a link when there is none
  std::vector<DeviceSession> directSessions() const;
  std::vector<std::uint32_t> getConnectedDevices() const;  // ready and with a link of their own, ascending
  bool isConnectedDevice(std::uint32_t device) const;      // one of them
  bool isReachable(std::uint32_t device) const;            // or a slave of one
  // "DeviceCollection" of the terminals whose links are in the status.
  quorvex::ptree getDevices(int status) const;
  std::string dump() const;

 private:
  struct Acceptor;

  DeviceConnectionPtr findLink(std::uint32_t device) const;

  WorkQueue& queue_;
  ConnectionListener& listener_;
  std::unique_ptr<Acceptor> acceptor_;

  mutable std::mutex mutex_;  // guards what follows; never held while a link or the listener is called
  std::set<DeviceConnectionPtr> links_;
  std::map<std::uint32_t, DeviceSession> sessions_;
};
