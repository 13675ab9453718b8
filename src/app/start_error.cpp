/*
 * Writes the reason to standard error before trying a display, so it is reported even where no
 * dialog can open.
 */
#include "app/start_error.h"

#include <iostream>

#include "desk/gtk/gtk_desk.h"

namespace vostel::app {

void tell_failed_start(const std::string& why) {
  std::cerr << why << std::endl;
  if (!desk::open_display()) return;
  auto* dialog = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE,
                                        "vostel cannot start");
  // Through "%s", a percent sign in `why` stays plain text.
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", why.c_str());
  gtk_window_set_title(GTK_WINDOW(dialog), "vostel");
  gtk_dialog_run(GTK_DIALOG(dialog));
  gtk_widget_destroy(dialog);
}

}  // namespace vostel::app
