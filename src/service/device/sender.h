#pragma once

#include <map>

#include "service/device/device_request.h"
#include "service/device/record_kinds.h"

// Sends some terminals the same frames of one kind, with one payload.
class Sender {
 public:
  using Devices = quorvex::database::SyncHelper::Devices;
  using Due = quorvex::database::SyncHelper::Due;
  using DueRows = quorvex::database::SyncHelper::DueRows;

  static constexpr std::size_t ROWS_IN_A_FRAME = 500;

  Sender(SyncKind kind, Devices devices, DeviceRequest& request)
      : kind_(kind),
        commands_(*findCommands(&RecordCommands::kind, kind)),
        devices_(std::move(devices)),
        request_(request) {}

  bool silent = false;                              // nothing that comes of it says what the terminals have
  bool overwrite = true;                            // what they have under the same ids
  bool members = false;                             // also who is in the access groups
  std::map<std::string, std::uint32_t> replaced{};  // users with whose ids others are sent

  // Where those end that go each by itself to so many terminals: of the rows below a version the first ones,
  // with all of the last one's version. What follows may be refused, and is then sent from its version on.
  static DueRows::const_iterator endOfAlone(const DueRows& rows, std::uint32_t below, std::size_t terminals);

  void deleteAll();
  // `receivers`: all to whom the request brings deletions, each perhaps others.
  void remove(const DueRows& rows, std::uint32_t alone, std::size_t receivers, bool contiguous = true);
  // So many of them in a frame. `contiguous`: they are all that the terminals lack between the first and the
  // last version. Returns the ids of those that are not there any more.
  std::vector<std::string> update(const DueRows& rows, std::size_t inAFrame, bool contiguous);

 private:
  struct Record {
    Due due;
    std::shared_ptr<quorvex::data::Entity> entity;
  };
  using Records = std::vector<Record>;

  Records read(const DueRows& rows, std::vector<std::string>& gone) const;
  void dropLost();
  quorvex::ptree& rowsOf(quorvex::ptree& tree) const;
  std::uint32_t versionOf(const Due& row) const;
  void pushRows(const Records& records, std::size_t begin, std::size_t end, bool contiguous);
  void pushFrame(const Records& records, std::size_t begin, std::size_t end, bool contiguous,
                 const Devices& devices);
  void pushMembers(const Records& records, std::size_t begin, std::size_t end);
  CargoPtr cargoOf(const Records& records, std::size_t begin, std::size_t end, bool contiguous) const;
  void pushDeletions(const DueRows& rows, bool contiguous);
  void push(const packet_ptr& frame, const CargoPtr& cargo, const Devices& devices);

  const SyncKind kind_;
  const RecordCommands& commands_;
  Devices devices_;
  DeviceRequest& request_;
};
