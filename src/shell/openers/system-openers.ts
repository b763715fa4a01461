/*
 * Opens paths and addresses with the system's own programs. Each method checks or normalises its
 * input, has a command built for the current platform and passes it to `handOver`. Failures reach
 * the caller in different ways: as a returned sentence for a path, as a rejection for an address,
 * and only in the log for showing a folder.
 */
import { access } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { ShellOpeners } from "../api/shell.ts";
import { handOver } from "./hand-over.ts";
import { commandToOpenAddress, commandToOpenPath, commandToShowInFolder } from "./opening-commands.ts";

// Others could start programs or read files with what a page or an imported record says.
const SAFE_PROTOCOLS: ReadonlySet<string> = new Set([
  "https:",
  "http:",
  "mailto:",
  "kestrune:",
  "x-devonthink-item:",
  "x-apple.systempreferences:",
]);

export class SystemOpeners implements ShellOpeners {
  readonly #logger: NamedLogger;

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  /**
   * An empty string means success, so callers must look at the result instead of waiting for a
   * rejection.
   */
  async openPath(path: string): Promise<string> {
    const absolute = resolve(path);
    try {
      await access(absolute);
    } catch {
      return `There is no "${absolute}", or it can't be read.`;
    }
    try {
      await handOver(commandToOpenPath(absolute, process.platform));
      return "";
    } catch (error) {
      this.#logger.warn("The system opened no program for a path", { error });
      return `No program was found that opens "${absolute}".`;
    }
  }

  async openExternal(url: string): Promise<void> {
    // Text that isn't an address throws here. The parsed form is what gets checked and also what
    // is handed over.
    const { protocol, href } = new URL(url);
    if (!SAFE_PROTOCOLS.has(protocol)) throw new Error(`Addresses with "${protocol}" are not opened.`);
    await handOver(commandToOpenAddress(href, process.platform));
  }

  showInFolder(path: string): void {
    const absolute = resolve(path);
    // The first `catch` opens the containing folder instead; the second is reached only when that
    // fails as well.
    handOver(commandToShowInFolder(absolute, process.platform))
      // Not every file manager can select a file.
      .catch(() => handOver(commandToOpenPath(dirname(absolute), process.platform)))
      .catch((error) => this.#logger.warn("The system showed no folder", { error }));
  }
}
