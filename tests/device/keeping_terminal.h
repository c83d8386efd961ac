#pragma once

#include <algorithm>

#include "device/held_records.h"
#include "support/terminal_simulator.h"

// A terminal that keeps the records that it is sent.
class KeepingTerminal {
 public:
  // What it makes of a message with records.
  struct Reaction {
    int result = 0;
    bool takes = true;
    bool answers = true;
    bool hangsUp = false;
  };
  using React = std::function<Reaction(const packet_ptr& frame)>;

  explicit KeepingTerminal(TerminalSimulator::Options options, React react = nullptr)
      : react_(std::move(react)), link_(withEar(std::move(options))) {}

  TerminalSimulator* operator->() { return &link_; }
  // On its own thread: what it hears next is dealt with by this one.
  void set(React react) {
    const std::lock_guard<std::mutex> lock(mutex_);
    react_ = std::move(react);
  }

  HeldRecords records() const {
    const std::lock_guard<std::mutex> lock(mutex_);
    return records_;
  }
  // A user's record, or "" when there is none.
  std::string user(const std::string& id) const {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto found = records_.rows().find("48 " + id);
    return found == records_.rows().end() ? "" : quorvex::writeJson(found->second, false);
  }
  std::size_t users() const {
    const std::lock_guard<std::mutex> lock(mutex_);
    return std::count_if(records_.rows().begin(), records_.rows().end(),
                         [](const auto& record) { return record.first.rfind("48 ", 0) == 0; });
  }

 private:
  TerminalSimulator::Options withEar(TerminalSimulator::Options options) {
    options.heard = [this](const packet_ptr& frame) { hear(frame); };
    return options;
  }

  // On the link's thread, before it answers.
  void hear(const packet_ptr& frame) {
    const std::uint16_t command = frame->getUInt16(QX2_CMD);
    const bool question = command % 0x10 == 1;
    if (command < QX2_CMD_SET_USER || command > QX2_CMD_DEL_DOOR || question) return;
    React react;
    {
      const std::lock_guard<std::mutex> lock(mutex_);
      react = react_;
    }
    const Reaction reaction = react ? react(frame) : Reaction();
    link_.reply(command, reaction.result);
    link_.silent(command, !reaction.answers);
    if (reaction.hangsUp) link_.close();
    const std::lock_guard<std::mutex> lock(mutex_);
    if (reaction.takes) records_.take(frame);
  }

  mutable std::mutex mutex_;  // guards what follows
  React react_;
  HeldRecords records_;
  TerminalSimulator link_;  // last: its thread uses the others
};
