/*
 * Runs a table of stream events through a real emitter and a bus that merely collects, then checks
 * the type and payload of what comes out. Every row emits two events, its own and one of an
 * unlisted type, and expects a single publication.
 */
import { expect, it } from "vitest";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { AgentStreamEmitter, type AgentStreamEvent } from "./agent-stream-emitter.ts";

const CALL = { toolName: "vault.search", toolCallId: "call-1" };

it.each<[AgentStreamEvent, string, object]>([
  [{ type: "text-delta", text: "Hi" }, "agent:stream-chunk", { delta: "Hi", content: "Hi" }],
  [{ type: "tool-call", ...CALL, args: {} }, "agent:stream-tool-call", { ...CALL, args: {} }],
  [{ type: "tool-result", ...CALL, result: 3 }, "agent:tool-executed", { ...CALL, result: 3 }],
  [{ type: "step-finished", stepNumber: 1 }, "agent:step-finished", { stepNumber: 1 }],
  [{ type: "complete" }, "agent:stream-complete", { content: "" }],
  [{ type: "complete", finalText: "Hi" }, "agent:stream-complete", { content: "Hi", finalText: "Hi" }],
  [{ type: "error", error: "Gone" }, "agent:stream-error", { error: "Gone" }],
  [{ type: "aborted" }, "agent:stream-aborted", {}],
])("publishes %o as %s", (event, type, payload) => {
  const events: BusEvent[] = [];
  const refs = { runMode: "eval" };
  const emitter = new AgentStreamEmitter(
    { publish: (published) => void events.push(published) },
    "run-1",
    refs,
  );
  emitter.emit(event);
  emitter.emit({ type: "unheard-of" } as never);
  // An expected array matches only at equal length, so a publication for the unlisted type would
  // fail the row.
  expect(events).toMatchObject([
    { type, executionId: "run-1", correlationId: "run-1", metadata: { source: "agent" } },
  ]);
  // Unlike the match above, this comparison also catches surplus fields, such as the event's own
  // type left in the payload.
  expect(events[0]?.data).toEqual({ ...payload, executionId: "run-1", refs });
});
