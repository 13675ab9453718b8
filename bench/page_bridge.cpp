// needs: desk/gtk
//
// The speed of calls and events between the back end and a page, and the time until vostel shows its page
// after the start.
#include <fmt/format.h>

#include <algorithm>
#include <boost/process.hpp>

#include "support/page_run.h"

using namespace vostel;

namespace {

// Together 268,435,456 bytes. The script in main repeats these numbers as its total and only
// finishes when it has received exactly that many, so change both together.
constexpr size_t piece = 64 * 1024, pieces = 4096;

void send_bytes(test::PageRun& run) {
  for (size_t i = 0; i < pieces; i++) run.desk->deliver({{}, "bytes", Bytes(piece, 'x')});
}

/// Starts the program with a new home folder, and waits until it has painted.
double milliseconds_to_first_paint(const fs::path& program) {
  namespace bp = boost::process;
  // Declared before the child process, so that the folder is removed last.
  test::TempFolder home;
  auto environment = boost::this_process::environment();
  environment["HOME"] = environment["XDG_DATA_HOME"] = environment["XDG_RUNTIME_DIR"] = home.path().string();
  environment["VOSTEL_LOG"] = "debug";

  // The program prints the time of its first paint, which is compared with this one across
  // processes. That takes the system clock, as a steady clock has no agreed starting point.
  auto begin = std::chrono::duration<double, std::milli>(std::chrono::system_clock::now().time_since_epoch());
  bp::ipstream output;
  bp::child vostel(program.string(), environment, bp::std_out > output, bp::std_err > bp::null);
  double painted = 0;
  for (std::string line; !painted && std::getline(output, line);) {
    constexpr std::string_view mark = "First paint at ";
    if (auto found = line.find(mark); found != line.npos)
      painted = std::stod(line.substr(found + mark.size()));
  }
  vostel.terminate();
  return painted - begin.count();
}

void measure_start() {
  // Goes up two levels from this program: build/bench/page_bridge leads to build/vostel.
  auto program = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "vostel";
  if (!fs::exists(program)) return fmt::print("start_to_first_paint: {} isn't built\n", program.string());
  std::vector<double> times;
  for (int i = 0; i < 5; i++) times.push_back(milliseconds_to_first_paint(program));
  std::ranges::sort(times);
  // The median: of five sorted times, the one at index 2.
  fmt::print("start_to_first_paint vostel {:.0f} ms\n", times[times.size() / 2]);
}

}  // namespace

int main() {
  test::PageRun run;
  // Does nothing, so that the calls measure the bridge alone.
  run.commands.add("system_os_label", bridge::all_windows, +[] {});
  run.commands.add("session_get_state", bridge::all_windows, send_bytes);
  // The first 300 calls only warm up. 3000 calls in 600 ms make 200 us each, and 268,435,456 bytes
  // in 500 ms make 537 MB/s. The script listens before it invokes the sender, so that it misses no
  // event.
  auto measured = run.run(R"js(
    const rounds = 3000;
    for (let i = 0; i < 300; i++) await invoke("system_os_label");
    let begin = performance.now();
    for (let i = 0; i < rounds; i++) await invoke("system_os_label");
    const round_trip = (performance.now() - begin) / rounds * 1000;

    let received = 0;
    const total = 4096 * 64 * 1024;
    const all = new Promise((resolve) => {
      listen("bytes", (bytes) => {
        received += bytes.length;
        if (received === total) resolve();
      });
    });
    begin = performance.now();
    invoke("session_get_state");
    await all;
    report({ round_trip, throughput: total / (performance.now() - begin) / 1000 });
  )js");
  auto value = [&](const char* name) { return measured.at(name).to_number<double>(); };
  fmt::print("page_bytes vostel {:.0f} MB/s\n", value("throughput"));
  fmt::print("page_round_trip vostel {:.0f} us\n", value("round_trip"));
  measure_start();
}
