/*
 * Runs the observer against a real temporary folder. The tests hand their events to write(), which
 * creates a new observer, ends its log files and returns what each file holds, keyed by file name.
 * The assertions then read the JSON files by their message lines and the text files by pattern.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type BusEvent, createBusEvent } from "../bus-event.ts";
import { EventLogFileObserver } from "./event-log-file-observer.ts";

describe("EventLogFileObserver", () => {
  let folder: string;
  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), "event-log-"));
  });
  afterEach(() => rm(folder, { recursive: true }));

  /** What each file holds after these events. */
  async function write(...events: Partial<BusEvent>[]): Promise<Record<string, string>> {
    const observer = new EventLogFileObserver(folder);
    for (const fields of events) {
      await observer.onEvent({
        ...createBusEvent({ type: "garden:changed", category: "SYSTEM", severity: "info", data: {} }),
        ...fields,
      });
    }
    // onEvent resolves once its records are queued, so the files can only be read after this wait.
    await observer.flush();
    // An event after flush must leave no trace; otherwise "Event: late" would turn up in the exact
    // lists below.
    await observer.onEvent(createBusEvent({ type: "late", category: "", severity: "", data: {} }));
    const files = await Promise.all(
      (await readdir(folder)).map(async (name) => [name, await readFile(join(folder, name), "utf8")]),
    );
    return Object.fromEntries(files);
  }

  // The indent of exactly two spaces picks the record's own message and skips that of a nested
  // error, which stands deeper.
  const messages = (text: string | undefined) =>
    [...(text ?? "").matchAll(/^ {2}"message": "(.*)",$/gm)].map(([, message]) => message);

  it("sorts events into all, errors and timings", async () => {
    // The category is compared with its case: "upper" stays out of the error files, "lower" gets
    // in, and "last" gets in by its severity. A completed task without data is no timing, with
    // empty data it is one, and a duration of 0 counts because only the key's presence matters.
    const files = await write(
      { type: "upper", category: "ERROR", severity: "error" },
      { type: "lower", category: "error", severity: "error", data: { error: new Error("Frost") } },
      { type: "last", severity: "fatal" },
      { type: "TASK_COMPLETED", data: undefined },
      { type: "TASK_COMPLETED" },
      { type: "timed", data: { duration: 0 } },
      { type: "STATE_TRANSITION" },
    );
    expect(messages(files["events.json"])).toEqual([
      "Event: upper",
      "Event: lower",
      "Event: last",
      "Event: TASK_COMPLETED",
      "Event: TASK_COMPLETED",
      "Event: timed",
      "Event: STATE_TRANSITION",
      "Execution Lifecycle: STATE_TRANSITION",
    ]);
    expect(messages(files["errors.json"])).toEqual(["Error Event: lower", "Error Event: last"]);
    expect(messages(files["performance.json"])).toEqual([
      "Performance: TASK_COMPLETED",
      "Performance: timed",
    ]);
    expect(files["errors.log"]).toMatch(
      /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] ERROR: Error Event: lower\n\{/,
    );
    expect(files["errors.log"]).toContain('"message": "Frost"');
    expect(files[`events-${new Date().toISOString().slice(0, 10)}.log`]).toBe(files["events.log"]);
  });

  it("writes nothing of what the window sends and gets back", async () => {
    const files = await write(
      { type: "ipc:request:received", data: { args: ["secret"] } },
      { type: "ipc:async:task:completed", data: { result: "secret" } },
      { type: "hitl:request-responded", data: { response: "secret" } },
    );
    // The files do exist, since opening creates them, but they are empty.
    expect(Object.values(files).join("")).toBe("");
  });

  it("writes events whose payload has no JSON text", async () => {
    const timer = setTimeout(() => {}, 0);
    clearTimeout(timer);
    // A timer is replaced by a marker and the rest of its record survives. A plain circular object
    // makes the serialization fail, so a note takes the place of the fields below the heading
    // line.
    const circular: Record<string, unknown> = {};
    circular.self = circular;
    const { "events.log": text } = await write({ data: { timer } }, { data: circular });
    expect(text).toContain('"timer": "[Circular/Timer Reference]"');
    expect(text).toMatch(/INFO: Event: garden:changed\n\[Serialization Error: Converting circular/);
  });
});
