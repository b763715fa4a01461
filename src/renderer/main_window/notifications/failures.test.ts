import { expect, it, vi } from "vitest";

vi.stubGlobal("window", { kestrune: {} });
const { toFailure } = await import("./failures.ts");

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
