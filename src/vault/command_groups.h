#pragma once

#include "bridge/commands.h"

/// The groups of commands that vault/commands.cpp adds.
namespace vostel::vault {

void add_load_commands(bridge::Commands& commands);
void add_rewrite_commands(bridge::Commands& commands);
void add_parked_copy_commands(bridge::Commands& commands);
void add_entry_commands(bridge::Commands& commands);
void add_writing_commands(bridge::Commands& commands);
void add_key_commands(bridge::Commands& commands);
void add_certificate_commands(bridge::Commands& commands);
void add_host_commands(bridge::Commands& commands);
void add_sealing_commands(bridge::Commands& commands);
void add_folder_commands(bridge::Commands& commands);
void add_fingerprint_commands(bridge::Commands& commands);

}  // namespace vostel::vault
