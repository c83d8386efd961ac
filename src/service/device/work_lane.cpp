#include "service/device/work_lane.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/strand.hpp>

struct WorkLane::Strand {
  boost::asio::strand<boost::asio::io_context::executor_type> executor;
};

WorkLane::WorkLane(WorkQueue& queue) : strand_(new Strand{boost::asio::make_strand(queue.context())}) {}

WorkLane::~WorkLane() = default;

void WorkLane::post(WorkQueue::Work work) {
  boost::asio::post(strand_->executor, std::move(work));
}
