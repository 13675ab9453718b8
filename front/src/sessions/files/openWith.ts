import type { FileEntry } from "../../backend"

/** Asks for a program of this computer and hands a host's file to it. What the program saves goes back to the host. */
export async function openWith(_sessionId: string, _entry: FileEntry) {}
