import { setImmediate as letOthersWork } from "node:timers/promises";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";

// Some hold all that a model has read, and the text index forgets each word of it.
const EVENTS_AT_ONCE = 5;

/** Deletes stored events a few at a time, so that nobody has to wait. */
export async function deleteEvents(
  connect: () => QueryConnection,
  events: readonly { readonly seq: number }[],
): Promise<void> {
  for (let start = 0; start < events.length; start += EVENTS_AT_ONCE) {
    await writeWithoutStalling(connect, (connection) => {
      for (const { seq } of events.slice(start, start + EVENTS_AT_ONCE)) {
        connection.run("DELETE FROM events WHERE seq = ?", seq);
      }
    });
    await letOthersWork();
  }
}
