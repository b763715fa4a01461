import { expect, it, vi } from "vitest";
import { resolveToolCallStatuses } from "../../../../../../shared/agent/turn-parts.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import type { StepModelResponse, StepToolResult } from "../journal/agent-step.ts";
import { ThreadManager } from "../threads/thread-manager.ts";
import { buildTurnPartsFromSteps } from "./build-turn-parts-from-steps.ts";
import { MessagePartsStore } from "./message-parts-store.ts";
import { TurnPartsBuilder } from "./turn-parts-builder.ts";

function recordTurn(executionId = "job-1") {
  const turn = new TurnPartsBuilder(executionId);
  turn.text("");
  turn.text("Hel");
  turn.text("lo");
  turn.toolCall("c::1", "note.read", { id: 1 });
  turn.toolResult("c::1", false, "Not there");
  turn.reasoning("Hm");
  turn.text("Done");
  turn.error("Too long");
  return turn;
}

const CALL = { toolCallId: "c::1", toolName: "note.read", args: { id: 1 } };

async function openParts() {
  const { connection } = await applicationDatabase("memory");
  const { id } = await new ThreadManager(connection).create({ agentId: "archivist", vaultId: "vault-1" });
  return { connection, parts: new MessagePartsStore(connection), threadId: id };
}

it("puts a turn in order while it goes on", () => {
  const parts = recordTurn().toOrderedParts();
  expect(parts.map(({ partId }) => partId)).toEqual([
    "text-0",
    "c::1",
    "result:c::1",
    "reasoning-3",
    "text-4",
    "error-5",
  ]);
  expect(parts.map(({ seq }) => seq)).toEqual([0, 1, 2, 3, 4, 5]);
  expect(parts).toMatchObject([
    { text: "Hello" },
    { ...CALL, status: "pending" },
    { success: false, error: "Not there" },
    { text: "Hm" },
    { text: "Done" },
    { message: "Too long" },
  ]);
  expect(resolveToolCallStatuses(parts).slice(0, 2)).toMatchObject([{ kind: "text" }, { status: "error" }]);
});

it("tells from its journal what a run did", () => {
  const result = (toolCallId: string, error: string | null = null): StepToolResult => ({
    toolCallId,
    toolName: "note.read",
    result: "long",
    error,
    durationMs: 1,
  });
  const step = (text: string | null, toolCallIds: string[] = [], toolResults: StepToolResult[] = []) => ({
    modelResponse: {
      text,
      toolCalls: toolCallIds.map((toolCallId) => ({ ...CALL, toolCallId })),
    } as unknown as StepModelResponse,
    toolResults,
  });
  const parts = buildTurnPartsFromSteps("job-1", [
    step("One, "),
    step("two", ["a", "b"], [result("stray"), result("a"), result("a", "Gone")]),
    step(null),
  ]);
  expect(parts).toMatchObject([
    { kind: "text", text: "One, two" },
    { kind: "tool_call", toolCallId: "a" },
    { partId: "result:a", success: false, error: "Gone" },
    { kind: "tool_call", toolCallId: "b" },
    { partId: "result:stray", success: true },
  ]);
  expect(JSON.stringify(parts)).not.toContain("long");
});

it("keeps turns, also when they are written again", async () => {
  const { connection, parts, threadId } = await openParts();
  expect(await parts.hasParts(threadId)).toBe(false);
  const turn = recordTurn()
    .toOrderedParts()
    .map((part) => ({ ...part, startedAt: "2026-01-02T03:04:05.000Z" }));
  await parts.writeParts(threadId, turn);
  const longer = turn.map((part) => (part.kind === "text" ? { ...part, text: `${part.text}!` } : part));
  await parts.writeParts(threadId, longer);
  await parts.writeParts(threadId, recordTurn("job-0").toOrderedParts());
  expect(await parts.getOrderedParts(threadId, ["job-1", "unknown"])).toEqual(longer);
  expect((await parts.getOrderedParts(threadId)).map(({ executionId }) => executionId)).toEqual([
    ...Array(6).fill("job-0"),
    ...Array(6).fill("job-1"),
  ]);
  await expect(parts.writeParts("unknown", recordTurn("job-2").toOrderedParts())).rejects.toThrow(
    "FOREIGN KEY",
  );

  const elsewhere = await new ThreadManager(connection).create({ agentId: "archivist", vaultId: "vault-1" });
  await expect(parts.writeParts(elsewhere.id, turn)).rejects.toThrow("belongs elsewhere");
  expect(await parts.getOrderedParts(threadId, ["job-1"])).toEqual(longer);
  await parts.deleteForThread(threadId);
  expect(await parts.hasParts(threadId)).toBe(false);
});

it("passes over what can't be read, and keeps no keys that a tool was called with", async () => {
  const { connection, parts, threadId } = await openParts();
  const turn = new TurnPartsBuilder("job-1");
  turn.text("One");
  turn.toolCall("c1", "web.fetch", { apiKey: "hunter2" });
  turn.text("Two");
  turn.error("Refused https://example.com/?token=hunter2");
  await parts.writeParts(threadId, turn.toOrderedParts());
  expect(JSON.stringify(connection.all("SELECT payload FROM agent_message_parts"))).not.toContain("hunter2");

  connection.run("UPDATE agent_message_parts SET payload = '{' WHERE seq = 0");
  connection.run("UPDATE agent_message_parts SET payload = '{}' WHERE seq = 1");
  const warn = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.services.agent.memory.message-parts"), "warn");
  expect(await parts.getOrderedParts(threadId)).toMatchObject([{ text: "Two" }, { kind: "error" }]);
  expect(warn.mock.calls.map(([, attributes]) => attributes)).toEqual([
    { kind: "parse_failure" },
    { kind: "validation_failure" },
  ]);
});
