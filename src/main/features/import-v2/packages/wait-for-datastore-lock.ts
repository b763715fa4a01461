import { setTimeout } from "node:timers/promises";
import { LockBusyError } from "./datastore-write-lock.ts";

const MAX_WAIT_MS = 30_000;
const RETRY_MS = 100;

/** Repeats the work while somebody else has the datastore's lock, as whoever builds its index does for a moment. */
export async function waitForDatastoreLock<Result>(work: () => Promise<Result>): Promise<Result> {
  const deadline = performance.now() + MAX_WAIT_MS;
  while (true) {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof LockBusyError) || performance.now() > deadline) throw error;
    }
    await setTimeout(RETRY_MS);
  }
}
