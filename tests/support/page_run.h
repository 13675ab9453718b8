/*
 * Runs a script inside a real GTK window and hands back the value it reports. The constructor
 * registers the commands and shares this object with them, and run() packs the script into a page,
 * creates the desk and stays in its main loop. Calls from the page are started as coroutines on a
 * second thread, back_end_, so they can be served while the calling thread is busy with the
 * window. The run ends when the script invokes log.log: reported() stores the value and tells the
 * desk to quit.
 */
#pragma once

#include <boost/asio/io_context.hpp>
#include <stdexcept>
#include <thread>

#include "desk/gtk/engine_environment.h"
#include "desk/gtk/gtk_desk.h"
#include "desk/window_commands.h"
#include "support/brotli.h"
#include "support/display.h"
#include "support/temp_folder.h"

namespace vostel::test {

/// Opens windows with a page that runs a given script, and provides a small back end for it.
///
/// The script has `invoke`, `listen` and `report(value)`, which ends run().
class PageRun {
 public:
  PageRun() {
    commands.add("log.log", bridge::all_windows,
                 +[](PageRun& run, json::value value) { run.reported(std::move(value)); }, {"value"});
    commands.share(*this);
    desk::add_window_commands(commands);
  }
  // The work guard keeps context_.run() from returning by itself, so stop() has to come before
  // join(), or the join would wait forever.
  ~PageRun() {
    context_.stop();
    back_end_.join();
  }

  /// Opens a window, and returns what its script reports.
  json::value run(std::string_view script, desk::WindowSpec window = {.label = "main"}) {
    page_ = compressed("<!doctype html><title>page</title><script type=module src=/page.js></script>");
    script_ = compressed(
        "const { invoke, listen } = window.__VOSTEL__;"
        "const report = (value) => invoke('log.log', { value });" +
        std::string(script));
    icon_ = compressed(png());
    assets_ = {{{"/icon.png", icon_}, {"/index.html", page_}, {"/page.js", script_}}};
    need_display();
    desk::set_engine_environment(folder.path());
    desk = desk::GtkDesk::create(
               {.context = desk::generate_context(desk::Assets(assets_), "https://api.test.invalid"),
                .scripts = {"Object.defineProperty(window, 'given', { value: 'a script' })"},
                .data_folder = folder.path()})
               .value();
    // The desk exists only from here on, so it can't be shared in the constructor. It is shared
    // before start_pages().
    commands.share<desk::Desk>(*desk);
    desk->attach(context_.get_executor(),
                 {.may_call = std::bind_front(&bridge::Commands::may_call, &commands),
                  .call =
                      [this](bridge::Caller caller, std::string name, SecureString arguments, auto answer) {
                        // The callback only starts a coroutine, which takes over the arguments and
                        // gives the answer later.
                        rt::spawn(context_.get_executor(), call(std::move(caller), std::move(name),
                                                                std::move(arguments), std::move(answer)));
                      },
                  .dropped = [this](auto&, auto paths) { dropped = std::move(paths); }});
    // Without this check, the main loop below would wait for a report although the window was not
    // opened.
    if (!desk->open(std::move(window))) throw std::logic_error("The window is open already.");
    desk->start_pages();
    desk->run();
    return reported_;
  }

  bridge::Commands commands;
  std::unique_ptr<desk::GtkDesk> desk;
  TempFolder folder;                 ///< the desk's data folder
  std::vector<std::string> dropped;  ///< the files that were dropped last

 private:
  Task<> call(bridge::Caller caller, std::string name, SecureString arguments,
              std::function<void(bridge::Answer)> answer) {
    answer(co_await commands.call(std::move(caller), std::move(name), record::parse(arguments).value()));
  }

  void reported(json::value value) {
    // The value is stored before quit(), because run() reads it as soon as the main loop returns.
    reported_ = std::move(value);
    desk->quit(0);
  }

  static std::string png() {
    platform::GObjectRef<GdkPixbuf> image(gdk_pixbuf_new(GDK_COLORSPACE_RGB, true, 8, 16, 16));
    gchar* content = nullptr;
    gsize size = 0;
    gdk_pixbuf_save_to_buffer(image.get(), &content, &size, "png", nullptr, nullptr);
    std::string png(content, size);
    g_free(content);
    return png;
  }

  std::string page_, script_, icon_;
  std::array<desk::Asset, 3> assets_;
  json::value reported_;
  boost::asio::io_context context_{1};
  boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work_{context_.get_executor()};
  // Declared last, because the thread starts at once and uses context_, which must exist by then.
  std::thread back_end_{[this] { context_.run(); }};
};

}  // namespace vostel::test
