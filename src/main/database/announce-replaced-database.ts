import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseEventType, type ReplacedDatabase } from "../../../shared/channels/database.ts";
import { createBusEvent } from "../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../core/event-bus/central-event-bus.ts";
import { listFilesBeside } from "./set-aside-database.ts";

type Replaced = Omit<ReplacedDatabase, "message">;
type EventBus = Pick<CentralEventBus, "publish">;

const NOTE = "replaced-";
/** By then, a window has said it. */
const TOLD_WITHIN_MS = 60_000;

/** Tells the user. It stays among the window's notifications. */
export function announceReplacedDatabase(eventBus: EventBus, replaced: Replaced): void {
  const note = join(dirname(replaced.keptPath), `${NOTE}${replaced.database}.json`);
  writeFileSync(note, JSON.stringify(replaced));
  setTimeout(() => rmSync(note, { force: true }), TOLD_WITHIN_MS).unref();
  const message = `${replaced.summary} Old file: ${replaced.keptPath}`;
  eventBus.publish(
    createBusEvent({
      type: DatabaseEventType.REPLACED,
      category: "SYSTEM",
      severity: "error",
      data: { ...replaced, message } satisfies ReplacedDatabase,
      metadata: { source: "database", rendererChannel: DatabaseEventType.REPLACED },
    }),
  );
}

/** For the start: an earlier run may have ended before anybody could read it. */
export function announceAgain(eventBus: EventBus, databaseFolder: string): void {
  for (const note of listFilesBeside(join(databaseFolder, NOTE), "")) {
    if (statSync(note).mtimeMs > performance.timeOrigin) continue;
    const replaced = JSON.parse(readFileSync(note, "utf8")) as Replaced;
    // Otherwise the old one is still in its place.
    if (existsSync(replaced.keptPath)) announceReplacedDatabase(eventBus, replaced);
    else rmSync(note);
  }
}
