/*
 * Publishes events and looks at which of them reach the database, and when. A look right after
 * publishing, with no await between, shows only what was written at once; the waits show what
 * later turns add. The cases run from single events to a burst, a full disk and the end of the
 * router.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { openTestStore } from "./testing/open-test-store.ts";

const NUMBER = "json_extract(data, '$.n')";

function useFakeTimers(): void {
  // Real timers return even when the test fails, so that later tests which wait don't hang.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}

it("stores registered events that somebody may want to read later", async () => {
  const { publish, stored, router } = await openTestStore(["note.saved", "note.progress"]);
  // Registered but only of severity "debug", so it isn't stored, unlike the same type as a
  // warning.
  publish("note.saved", {}, { severity: "debug" });
  publish("note.saved", {}, { severity: "warning" });
  publish("note.progress");
  publish("note.read");
  router.dispose();
  expect(stored("type || ' ' || severity")).toEqual(["note.saved warning"]);
});

it("writes ordinary events ten at a time or after a moment, and the ends of operations at once", async () => {
  const onPersist = vi.fn();
  const { publish, stored } = await openTestStore(["note.saved", "export.completed"], { onPersist });
  useFakeTimers();
  const publishSaved = (count: number) => {
    for (let n = 0; n < count; n += 1) publish("note.saved");
  };
  // Nine stay in the buffer, and the tenth causes all ten to be written. The eleventh would wait
  // too, but goes along with the end of the export: 10 + 1 + 1 = 12.
  publishSaved(9);
  expect(stored("seq")).toHaveLength(0);
  publishSaved(1);
  expect(stored("seq")).toHaveLength(10);
  expect(onPersist).not.toHaveBeenCalled();
  publishSaved(1);
  publish("export.completed");
  expect(stored("seq")).toHaveLength(12);
  expect(onPersist).toHaveBeenCalledOnce();
});

it("stores a burst step by step, complete and in order", async () => {
  const onPersist = vi.fn();
  const { publish, stored } = await openTestStore(["note.saved", "export.completed"], { onPersist });
  const numbers = Array.from({ length: 3000 }, (_, n) => n);
  for (const n of numbers) {
    // Each seventh number, 0 included, is the end of an export, so urgent events are mixed into
    // the burst and must not overtake the others.
    publish(n % 7 ? "note.saved" : "export.completed", { n });
    // An object without a prototype can't be turned into a string. The numbered events around it
    // must arrive all the same.
    if (n === 1500) publish("note.saved", { runId: Object.create(null) });
  }
  // Ends stored only in later steps have to be reported too, so the count must still grow.
  const told = onPersist.mock.calls.length;
  expect(stored(NUMBER).length).toBeLessThan(numbers.length);
  await vi.waitFor(() => expect(stored(NUMBER)).toEqual(numbers), 20_000);
  await vi.waitFor(() => expect(onPersist.mock.calls.length).toBeGreaterThan(told), 1000);
});

it("keeps everything while the disk is full, and stores it once there is room", async () => {
  const { connection, publish, stored } = await openTestStore(["note.saved", "export.completed"]);
  const pages = connection.raw.pragma("page_count", { simple: true });
  // The file may not grow beyond its present pages, so a write that needs a new one fails as on a
  // full disk.
  connection.raw.pragma(`max_page_count = ${pages}`);
  const numbers = Array.from({ length: 200 }, (_, n) => n);
  for (const n of numbers) publish(n % 7 ? "note.saved" : "export.completed", { n, text: "x".repeat(2000) });
  // Real time passes here, so attempts made meanwhile fail, and must lose nothing.
  await new Promise((resolve) => setTimeout(resolve, 250));
  expect(stored(NUMBER).length).toBeLessThan(numbers.length);
  connection.raw.pragma("max_page_count = 1000000");
  await vi.waitFor(() => expect(stored(NUMBER)).toEqual(numbers), 20_000);
});

it("writes what is left when it ends, also of a burst", async () => {
  const { publish, stored, router } = await openTestStore(["note.saved"]);
  for (let n = 0; n < 1005; n += 1) publish("note.saved");
  router.dispose();
  // Published after the disposal, this isn't stored, and disposing again adds nothing: the count
  // stays at 1005.
  publish("note.saved");
  router.dispose();
  expect(stored("seq")).toHaveLength(1005);
});
