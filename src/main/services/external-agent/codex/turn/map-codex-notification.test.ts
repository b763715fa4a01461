/*
 * Checks which event each notification becomes: the ends of a turn, a piece of text, a warning or
 * an error, and in one case nothing. The table matches in part, so further fields on an event
 * don't fail a row.
 */
import { expect, it } from "vitest";
import { mapCodexNotification } from "./map-codex-notification.ts";

const ended = (turn: object) => ({ method: "turn/completed", params: { turn: { id: "turn-1", ...turn } } });

// The first row has no status and still counts as completed. An error with only a type uses it as
// code and detail, while one with only a message gets the general code and has its key masked.
it.each([
  [ended({ durationMs: 5 }), "turn.completed", { terminalReason: "completed", durationMs: 5 }],
  [ended({ status: "interrupted" }), "turn.cancelled", { terminalReason: "cancelled" }],
  [
    ended({ status: "failed", error: { type: "limit" } }),
    "turn.failed",
    { terminalReason: "runtime_error", diagnosticCode: "limit", detail: "limit" },
  ],
  [
    ended({ status: "failed", error: { message: "Wrong key sk-1234567890" } }),
    "turn.failed",
    { diagnosticCode: "codex_turn_failed", detail: "Wrong key [secret]" },
  ],
  [{ method: "item/agentMessage/delta", params: { itemId: "item-1" } }, "content.delta", { delta: "" }],
  [
    { method: "configWarning", params: { a: 1 } },
    "warning",
    { diagnosticCode: "configWarning", detail: '{"a":1}' },
  ],
  [{ method: "error", params: { a: 1 } }, "error", { diagnosticCode: "codex_error", detail: '{"a":1}' }],
])("tells %j as %s", (notification, kind, fields) => {
  const event = mapCodexNotification(notification);
  expect(event).toMatchObject({ type: `agent.external.${kind}`, fields });
});

it("tells nothing of what is reported otherwise", () => {
  expect(mapCodexNotification({ method: "item/started", params: [] })).toBeUndefined();
});
