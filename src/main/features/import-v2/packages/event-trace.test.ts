/*
 * Checks the trace through the file it leaves in a temporary folder: what is written and in which
 * order, what a reader skips, how a start time filters, and how trimming bears appends that run at
 * the same time. Lines are also planted by hand, since appending would refuse the damaged ones.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { DatastoreTraceEvent } from "./datastore-trace-event.ts";
import {
  appendDatastoreEvent,
  filterEventsSince,
  readDatastoreEvents,
  trimDatastoreEventTrace,
} from "./event-trace.ts";

const traceOf = (folder: string) => join(folder, ".events.log");

function completed(eventSequence: number, ts = "2026-01-01T00:00:00.000Z"): DatastoreTraceEvent {
  const importId = `import-${eventSequence}`;
  const schemaVersion = "kestrune.datastore-event.v1";
  return { type: "commit-completed", schemaVersion, ts, importId, eventSequence };
}

describe("the trace of a datastore", () => {
  it("has one line of declared fields for each event, in the order in which they came", async () => {
    const folder = tempFolder();
    // `Object.assign` gets the undeclared `note` past the type check, so that its removal happens
    // at run time. The second event is refused for its `importId` of 257 characters, without an
    // error for the caller.
    await Promise.all([
      appendDatastoreEvent(folder, Object.assign({ note: "dropped" }, completed(1))),
      appendDatastoreEvent(folder, { ...completed(2), importId: "x".repeat(257) } as DatastoreTraceEvent),
      appendDatastoreEvent(folder, completed(3)),
    ]);
    expect(readFileSync(traceOf(folder), "utf8")).toBe(
      `${JSON.stringify(completed(1))}\n${JSON.stringify(completed(3))}\n`,
    );
  });

  it("is read without what is damaged or of another version", async () => {
    const folder = tempFolder();
    const lines = [
      JSON.stringify(completed(1)),
      '{"type":"commit-comp',
      "",
      JSON.stringify(completed(2)).replace(".v1", ".v2"),
      JSON.stringify(completed(3)).replace("commit-completed", "commit-undone"),
      JSON.stringify(completed(4)),
    ];
    // The last line has no line end, and it still has to be read.
    writeFileSync(traceOf(folder), lines.join("\n"));
    expect(await readDatastoreEvents(folder)).toEqual([completed(1), completed(4)]);
    expect(await readDatastoreEvents(join(folder, "missing"))).toEqual([]);
  });

  it("can be read from a time on", () => {
    const events = [
      completed(1, "2026-01-01T00:00:00.000Z"),
      completed(2, "2026-01-01T00:00:00.001Z"),
      completed(3, "once"),
    ];
    // 01:00 at +01:00 is midnight UTC, the very time of the first event. The comparison is strict,
    // so that event is left out, and so is the third, whose time can't be parsed.
    expect(filterEventsSince(events, "2026-01-01T01:00:00+01:00")).toEqual([events[1]]);
    expect(filterEventsSince(events, "yesterday")).toEqual(events);
    expect(filterEventsSince(events)).toEqual(events);
  });

  it("keeps its last 10000 lines, damaged ones too, and those that come while it is trimmed", async () => {
    const folder = tempFolder();
    const lines = Array.from({ length: 10_000 }, (_, index) => `line ${index}`);
    // The blank lines between don't count, so this is exactly the limit and the file must stay
    // untouched, blanks included.
    writeFileSync(traceOf(folder), `${lines.join("\n\n")}\n`);
    const before = readFileSync(traceOf(folder), "utf8");
    await trimDatastoreEventTrace(folder);
    expect(readFileSync(traceOf(folder), "utf8")).toBe(before);

    await appendDatastoreEvent(folder, completed(1));
    await Promise.all([trimDatastoreEventTrace(folder), appendDatastoreEvent(folder, completed(2))]);
    const kept = readFileSync(traceOf(folder), "utf8").split("\n");
    // Of the 10,000 kept lines, 9,999 are old ones and the last is the first completed event.
    expect(kept.slice(0, 9_999)).toEqual(lines.slice(1));
    expect(await readDatastoreEvents(folder)).toMatchObject([
      completed(1),
      completed(2),
      { type: "trace-trimmed", droppedCount: 1, keptCount: 10_000 },
    ]);
    // The temporary file of the trim must be gone.
    expect(readdirSync(folder)).toEqual([".events.log"]);
  });
});
