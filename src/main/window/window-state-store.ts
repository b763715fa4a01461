/*
 * Holds the last known look of each window by name and carries it from one run to the next in a
 * JSON file. The file is read once, at construction; after that, changes stay in memory until
 * persistStates writes the whole map. Failures to read or write are logged and not thrown, so a
 * file that can't be parsed means starting with no remembered states.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { z } from "zod";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../core/platform/common-user-path.ts";
import { messageOf } from "../libs/message-of.ts";
import { type WindowState, WindowStateSchema } from "./window-state.ts";

/** Names that child windows get; none of them comes back. */
const PASSING_WINDOW_NAME = /^window-\d+$/;

/** Remembers how each window looked: in memory while the application runs, in a file between two runs. */
export class WindowStateStore {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.window.state");
  readonly #file = join(getCommonUserPath("config"), "windows.json");
  readonly #states: Map<string, WindowState>;

  constructor() {
    const isNew = !existsSync(this.#file);
    this.#states = isNew ? new Map() : this.#load();
    // A first run writes an empty file at once. A file that exists but can't be read is left as it
    // is until the next persistStates.
    if (isNew) this.#write();
  }

  getState(name: string): WindowState | undefined {
    return this.#states.get(name);
  }

  saveState(name: string, state: WindowState): void {
    this.#states.set(name, { ...state, firstTime: false });
  }

  clearState(name: string): void {
    this.#states.delete(name);
  }

  setFirstTimeFlag(name: string, firstTime: boolean): void {
    // May create an entry that holds nothing but the flag. A later saveState sets the flag to
    // false again.
    this.#states.set(name, { ...this.#states.get(name), firstTime });
  }

  persistStates(): void {
    this.#write();
    this.#logger.debug("Window states persisted to disk", { count: this.#states.size });
  }

  #load(): Map<string, WindowState> {
    try {
      // Entries are taken as unknown here and checked one by one, so one damaged entry doesn't
      // cost the others.
      const entries = z.record(z.string(), z.unknown()).parse(JSON.parse(readFileSync(this.#file, "utf8")));
      return new Map(Object.entries(entries).flatMap(([name, entry]) => this.#readEntry(name, entry)));
    } catch (error) {
      this.#logger.error("Failed to load window states", { error });
      return new Map();
    }
  }

  /**
   * Gives one pair or none, which flatMap joins into the list of entries.
   */
  #readEntry(name: string, entry: unknown): [string, WindowState][] {
    if (PASSING_WINDOW_NAME.test(name)) return [];
    const { success, data, error } = WindowStateSchema.safeParse(entry);
    if (success) return [[name, data]];
    this.#logger.warn("Ignoring a damaged window state", { name, error: error.message });
    return [];
  }

  #write(): void {
    const file = this.#file;
    try {
      this.#ensureFolder(dirname(file));
      writeFileSync(file, JSON.stringify(Object.fromEntries(this.#states), null, 2));
      this.#logger.debug("Window states saved to disk", { file, count: this.#states.size });
    } catch (error) {
      this.#logger.error("Failed to save window states to disk", { error: messageOf(error), file });
    }
  }

  #ensureFolder(folder: string): void {
    if (existsSync(folder)) return;
    this.#logger.debug("Window state directory does not exist, creating it", { folder });
    try {
      mkdirSync(folder, { recursive: true });
    } catch (error) {
      // If the folder is still missing, the write that follows fails and is logged by #write.
      this.#logger.warn("Failed to create window state directory, attempting fallback", { folder, error });
    }
  }
}
