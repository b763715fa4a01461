import type { LongWrite } from "../../../shared/channels/vault.ts";
import { isAwaited } from "../core/events/awaited-work.ts";
import { findLongWrite } from "./long-writes.ts";

/** What is over sooner, nobody needs to be told of. */
const MOMENT_MS = 1000;

type Listener = (write: LongWrite | null) => void;

const waitedFor = new Map<symbol, LongWrite>();
const listeners = new Set<Listener>();
let told: LongWrite | null = null;

/** Tells for what people have to wait that have changed something, and when nobody has to any more. Gives what ends it. */
export function followWaiting(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** For a change that has to wait. Gives what is to be called when it has been made. */
export function tellWhoIsWaitedFor(databasePath: string): () => void {
  if (!isAwaited()) return () => {};
  const change = Symbol();
  const timer = setInterval(() => {
    const write = findLongWrite(databasePath)?.write;
    if (!write) return;
    clearInterval(timer);
    waitedFor.set(change, write);
    tellListeners();
  }, MOMENT_MS);
  return () => {
    clearInterval(timer);
    if (waitedFor.delete(change)) tellListeners();
  };
}

function tellListeners(): void {
  const write = waitedFor.values().next().value ?? null;
  if (write === told) return;
  told = write;
  for (const listener of listeners) listener(write);
}
