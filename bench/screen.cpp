// needs: X11 Xext Xtst
//
// Presses keys and watches the screen for bench/window.ts, for any program on the display:
//
//     screen keys COUNT     presses keys and prints, for each, the milliseconds until it's drawn
//     screen comes RRGGBB   waits until this color appears in the middle column of the screen
//     screen worked PID...  prints the processor time of these processes in milliseconds

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>
#include <fmt/format.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <time.h>

#include <algorithm>
#include <chrono>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Pixels = std::vector<uint32_t>;

struct Area {
  int x, y, width, height;
};

/// A part of the screen, which the X server copies into shared memory.
class View {
 public:
  View(Display* display, Area area) : display_(display), area_(area) {
    int screen = DefaultScreen(display);
    image_ = XShmCreateImage(display, DefaultVisual(display, screen), unsigned(DefaultDepth(display, screen)),
                             ZPixmap, nullptr, &memory_, unsigned(area.width), unsigned(area.height));
    if (!image_ || image_->bits_per_pixel != 32) throw std::runtime_error("the display needs 24 bit colours");
    memory_.shmid = shmget(IPC_PRIVATE, size() * sizeof(uint32_t), IPC_CREAT | 0600);
    memory_.shmaddr = image_->data = static_cast<char*>(shmat(memory_.shmid, nullptr, 0));
    XShmAttach(display, &memory_);
    XSync(display, False);
    shmctl(memory_.shmid, IPC_RMID, nullptr);  // freed when the last user detaches
  }

  Pixels look() {
    XShmGetImage(display_, DefaultRootWindow(display_), image_, area_.x, area_.y, AllPlanes);
    auto* first = reinterpret_cast<const uint32_t*>(image_->data);
    Pixels pixels(first, first + size());
    for (auto& pixel : pixels) pixel &= 0xffffff;
    return pixels;
  }

 private:
  size_t size() const { return size_t(area_.width) * size_t(area_.height); }

  Display* display_;
  Area area_;
  XImage* image_;
  XShmSegmentInfo memory_{};
};

Area whole_screen(Display* display) {
  int screen = DefaultScreen(display);
  return {0, 0, DisplayWidth(display, screen), DisplayHeight(display, screen)};
}

void strike(Display* display, KeySym key) {
  auto code = XKeysymToKeycode(display, key);
  XTestFakeKeyEvent(display, code, True, 0);
  XTestFakeKeyEvent(display, code, False, 0);
  XFlush(display);
}

Pixels after(Display* display, KeySym key, View& view) {
  strike(display, key);
  std::this_thread::sleep_for(300ms);
  return view.look();
}

Area difference(const Pixels& one, const Pixels& other, int width) {
  int left = width, right = -1, top = -1, bottom = -1;
  for (size_t i = 0; i < one.size(); ++i) {
    if (one[i] == other[i]) continue;
    int x = int(i) % width, y = int(i) / width;
    left = std::min(left, x);
    right = std::max(right, x);
    if (top < 0) top = y;
    bottom = y;
  }
  if (right < 0) throw std::runtime_error("a key changes nothing on the screen");
  return {left, top, right - left + 1, bottom - top + 1};
}

/// Types and deletes a letter in one place. First learns how the screen looks with and without it, so that
/// only a completely drawn letter counts, and a blinking cursor doesn't.
void measure_keys(Display* display, int count) {
  auto screen = whole_screen(display);
  View all(display, screen);
  auto with = after(display, XK_x, all), without = after(display, XK_BackSpace, all);
  View cursor(display, difference(with, without, screen.width));
  const std::pair<KeySym, Pixels> keys[]{{XK_x, after(display, XK_x, cursor)},
                                         {XK_BackSpace, after(display, XK_BackSpace, cursor)}};

  std::minstd_rand random;  // avoids synchronizing with frames
  std::uniform_int_distribution pause(50'000, 80'000);
  for (int i = 0; i < count; ++i) {
    auto& [key, expected] = keys[i % 2];
    std::this_thread::sleep_for(std::chrono::microseconds(pause(random)));
    auto begin = Clock::now();
    strike(display, key);
    while (cursor.look() != expected) {
      if (Clock::now() - begin > 2s) throw std::runtime_error("a key was never drawn");
      std::this_thread::sleep_for(100us);
    }
    fmt::print("{:.2f}\n", std::chrono::duration<double, std::milli>(Clock::now() - begin).count());
  }
}

void wait_until_it_comes(Display* display, uint32_t colour) {
  auto screen = whole_screen(display);
  View middle(display, {screen.width / 2, 0, 1, screen.height});
  for (bool wanted : {false, true})
    while ((std::ranges::count(middle.look(), colour) > 0) != wanted) std::this_thread::sleep_for(2ms);
}

/// More precise than /proc, which counts in hundredths of a second.
double processor_ms(pid_t process) {
  clockid_t clock;
  timespec time;
  if (clock_getcpuclockid(process, &clock) || clock_gettime(clock, &time)) return 0;  // the process has ended
  return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

int run(const std::string& wish, std::span<char*> values) {
  if (wish == "worked") {
    double sum = 0;
    for (auto* process : values) sum += processor_ms(std::stoi(process));
    fmt::print("{:.2f}\n", sum);
    return 0;
  }
  auto* display = XOpenDisplay(nullptr);
  if (!display) throw std::runtime_error("no display");
  if (wish == "keys")
    measure_keys(display, std::stoi(values[0]));
  else
    wait_until_it_comes(display, uint32_t(std::stoul(values[0], nullptr, 16)));
  return 0;
}

}  // namespace

int main(int count, char** arguments) try {
  if (count < 3) throw std::runtime_error("its first lines say how it's used");
  return run(arguments[1], std::span(arguments + 2, arguments + count));
} catch (const std::exception& error) {
  fmt::print(stderr, "screen: {}\n", error.what());
  return 1;
}
