#pragma once

#include "desk/commands.h"

/// The groups of commands that vault/commands.cpp adds.
namespace vostel::vault {

void add_load_commands(desk::Commands& commands);
void add_rewrite_commands(desk::Commands& commands);
void add_parked_copy_commands(desk::Commands& commands);
void add_entry_commands(desk::Commands& commands);
void add_key_commands(desk::Commands& commands);
void add_certificate_commands(desk::Commands& commands);
void add_host_commands(desk::Commands& commands);
void add_sealing_commands(desk::Commands& commands);
void add_folder_commands(desk::Commands& commands);
void add_fingerprint_commands(desk::Commands& commands);

}  // namespace vostel::vault
