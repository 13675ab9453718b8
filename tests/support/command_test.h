#pragma once

#include <gtest/gtest.h>

#include <boost/asio/io_context.hpp>
#include <thread>

#include "bridge/commands.h"
#include "rt/visits.h"

namespace vostel::test {

/// A fixture for tests of commands and their states. Tasks run while the test waits for a result.
class CommandTest : public testing::Test {
 protected:
  /// Waits until no other thread is working for the test any more.
  void TearDown() override {
    work.reset();
    context.run();
    while (boost::asio::use_service<rt::Visits>(context).under_way()) std::this_thread::yield();
  }

  template <class T>
  T run(Task<T> task) {
    std::optional<T> result;
    auto keep = [&](Task<T> work) -> Task<> { result.emplace(co_await std::move(work)); };
    rt::spawn(context.get_executor(), keep(std::move(task)));
    while (!result) context.run_one();
    return std::move(*result);
  }

  bridge::Answer answer(std::string name, json::object arguments) {
    return run(commands.call({"main"}, std::move(name), std::move(arguments)));
  }
  json::value call(std::string name, json::object arguments = {}) {
    auto result = answer(name, std::move(arguments));
    if (result) return json::parse(*result);
    ADD_FAILURE() << name << ": " << result.error().text;
    return nullptr;
  }
  std::string error_of(std::string name, json::object arguments = {}) {
    auto result = answer(name, std::move(arguments));
    return result ? "no error, but " + *result : result.error().text;
  }

  boost::asio::io_context context{1};
  boost::asio::executor_work_guard<rt::Executor> work{context.get_executor()};
  bridge::Commands commands;
};

}  // namespace vostel::test
