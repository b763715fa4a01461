/*
 * Checks which events the router selects, and uses the number of debug records to tell how far
 * shouldRoute got.
 */
import { afterEach, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { createBusEvent } from "./bus-event.ts";
import { PersistenceRouter } from "./persistence-router.ts";

afterEach(() => vi.restoreAllMocks());

// Two records mean a match, one means a completed stream without a usable placeholder id, and none
// means another type of event.
it.each([
  ["stream:completed", { placeholderMessageId: "m", content: "Done" }, true, 2],
  ["stream:completed", { placeholderMessageId: "" }, false, 1],
  ["stream:completed", undefined, false, 1],
  ["stream:error", { placeholderMessageId: "m" }, false, 0],
])("selects completed streams with a placeholder: %s with %o", (type, data, selected, records) => {
  const debug = vi.fn();
  // Has to precede the constructor, which fetches its logger at once.
  vi.spyOn(OTelLoggerFactory, "getLogger").mockReturnValue({ debug } as never);
  const event = createBusEvent({ type, category: "SYSTEM", severity: "info", data });
  expect(new PersistenceRouter().shouldRoute(event)).toBe(selected);
  expect(debug).toHaveBeenCalledTimes(records);
});
