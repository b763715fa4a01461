/*
 * Checks how failures get their message, and how repeated ones are counted and told.
 */
import { expect, it, vi } from "vitest";

const kestrune = { on: vi.fn() };
// The stub has to stand before the modules load, hence the imports with `await` below instead of
// ordinary ones.
vi.stubGlobal("window", { kestrune });
const { failureStore, followFailures, markFailuresRead, toFailure } = await import("./failures.ts");
const { toastStore } = await import("./notify.ts");

// The first case shows that the error goes before the event's own message, and that the text found
// is put into plainer words.
it.each([
  [
    { error: { message: "The disk is full" }, message: "Import failed" },
    "The drive is full. Make room on it, then try again.",
  ],
  [{ error: "No such file" }, "No such file"],
  [{ message: "Something odd" }, "Something odd"],
  [{ status: { phase: "error", since: 5, message: "The check failed" } }, "The check failed"],
  [{ error: {} }, "Something went wrong."],
  [null, "Something went wrong."],
])("finds the message in %j", (data, message) => {
  expect(toFailure({ id: "1", type: "x", timestamp: 5, data }).message).toBe(message);
});

it("tells a failure that comes again and again once, until the user has looked", () => {
  followFailures();
  const [, hear] = kestrune.on.mock.lastCall!;
  const fail = (message: string, type = "x") => hear({ id: message, type, timestamp: 5, data: { message } });
  for (const message of ["A", "B", "A", "B"]) fail(message);
  // Another type with the same message still counts as the same failure.
  fail("B", "y");
  const told = () => toastStore.value.map(({ message }) => message);
  expect([failureStore.value.unread, told()]).toEqual([2, ["B", "A"]]);

  // With nothing unread, "A" counts as new again, yet the list moves it to the front instead of
  // holding it twice.
  markFailuresRead();
  toastStore.set([]);
  fail("A");
  expect([failureStore.value.unread, told()]).toEqual([1, ["A"]]);
  expect(failureStore.value.list.map(({ message }) => message)).toEqual(["A", "B"]);
});
