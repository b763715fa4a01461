/*
 * Pairs the data of a failure with the line expected from it, mainly to fix which text wins when
 * several are present.
 */
import { expect, it } from "vitest";
import { describeWorkerFailure } from "./describe-worker-failure.ts";

// The category "constructor" has no label, because labels come from a Map, where inherited names
// of objects aren't found.
it.each([
  [{ error: { message: "broken" }, message: "other" }, "broken"],
  [{ error: " ", message: "other" }, "other"],
  [{ error: "[object Object]", errorDetails: { inspect: "{ code: 5 }" } }, "{ code: 5 }"],
  [{ error: "broken", failureDiagnostics: { category: "worker.oom" } }, "broken"],
  [
    { error: "broken", errorDetails: { message: "heap" }, failureDiagnostics: { category: "worker.oom" } },
    "worker out-of-memory failure: heap",
  ],
  [{ errorDetails: { category: "worker.transport" } }, "worker transport failure"],
  [{ errorDetails: { category: "constructor" } }, undefined],
])("says of %j: %s", (data, text) => {
  expect(describeWorkerFailure(data)).toBe(text);
});
