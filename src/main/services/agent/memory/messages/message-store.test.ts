import { expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import { projectCitationSidecarPublic } from "../../../vault-query/citations/citation-sidecar.ts";
import { validateCitations } from "../../../vault-query/citations/validate-citations.ts";
import { ThreadManager } from "../threads/thread-manager.ts";
import type { AgentMessage } from "./agent-message.ts";
import { MessageStore } from "./message-store.ts";

async function openMessages() {
  const { connection } = await applicationDatabase("memory");
  const thread = () => new ThreadManager(connection).create({ agentId: "archivist", vaultId: "vault-1" });
  return { connection, messages: new MessageStore(connection), thread, threadId: (await thread()).id };
}

const message = (number: number, details: Partial<AgentMessage> = {}) => ({
  id: `m${number}`,
  role: "user" as const,
  content: `Message ${number}`,
  stepIndex: 0,
  tokenCount: null,
  createdAt: `2026-01-02T03:04:0${number}.000Z`,
  ...details,
});

it("reads a conversation page by page, from its end", async () => {
  const { messages, thread, threadId } = await openMessages();
  const at = "2026-01-02T03:04:04.000Z";
  await messages.append(
    threadId,
    [1, 2, 3, 5, 4].map((number) => message(number, number > 3 ? { createdAt: at } : {})),
  );
  const elsewhere = await thread();
  await messages.append(elsewhere.id, [message(6)]);
  const page = async (...[options]: [Parameters<MessageStore["getMessages"]>[1]?]) =>
    (await messages.getMessages(threadId, options)).map(({ id }) => id);

  expect(await page({ limit: 2 })).toEqual(["m4", "m5"]);
  expect(await page({ limit: 2, before: message(4) })).toEqual(["m2", "m3"]);
  expect(await page({ limit: 2, before: message(2) })).toEqual(["m1"]);
  expect(await page()).toEqual(["m1", "m2", "m3", "m4", "m5"]);
  expect(await messages.getMessageCounts([threadId, elsewhere.id, "unknown"])).toEqual(
    new Map([
      [threadId, 5],
      [elsewhere.id, 1],
    ]),
  );
  await messages.deleteByThread(threadId);
  expect(await messages.getMessageCount(threadId)).toBe(0);
  expect(await messages.getMessageCount(elsewhere.id)).toBe(1);
});

it("gives back what was kept with an answer", async () => {
  const { messages, threadId } = await openMessages();
  const citationMap = buildCitationMap([{ blockId: 12, title: "Plan" }]);
  const promptProjection = projectCitationSidecarPublic({
    citationMap,
    validation: validateCitations("Yes [S1]", citationMap),
    unvalidatedMentionCount: 1,
  });
  const answer = message(1, {
    role: "assistant",
    content: [{ type: "text", text: "Yes [S1]" }],
    stepIndex: 2,
    tokenCount: 5,
    executionId: "job-1",
    ir: { version: 1, nodes: [{ kind: "text", content: "Yes [S1]" }] },
    promptProjection,
  });
  await messages.append(threadId, [answer]);
  expect(await messages.getMessages(threadId)).toEqual([{ ...answer, threadId }]);

  const [forOthers] = await messages.getMessages(threadId, { surface: "external" });
  expect(forOthers?.promptProjection).toMatchObject({ citationMap: { S1: { title: "Plan" } } });
  expect(forOthers?.promptProjection).not.toHaveProperty("unvalidatedMentionCount");
});

it("reads a message whose companions are damaged", async () => {
  const { connection, messages, threadId } = await openMessages();
  await messages.append(threadId, [message(1)]);
  connection.run("UPDATE agent_messages SET ir = '{', prompt_projection = '{}', execution_id = ''");
  const warn = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.services.agent.memory.messages"), "warn");
  expect(await messages.getMessages(threadId)).toEqual([{ ...message(1), threadId }]);
  expect(warn.mock.calls.map(([, attributes]) => attributes)).toEqual([
    { kind: "parse_failure", column: "ir" },
    { kind: "validation_failure", column: "prompt_projection" },
  ]);
});

it("takes a turn that is written again, and all of it or nothing", async () => {
  const { messages, thread, threadId } = await openMessages();
  await messages.append(threadId, [message(1), message(2, { role: "assistant", content: "Wel" })]);
  await messages.append(threadId, [
    message(1),
    message(2, { role: "assistant", content: "Well", createdAt: "later" }),
  ]);
  expect(await messages.getMessages(threadId)).toMatchObject([
    { content: "Message 1" },
    { content: "Well", createdAt: message(2).createdAt },
  ]);

  const elsewhere = await thread();
  await expect(messages.append(elsewhere.id, [message(3), message(1)])).rejects.toThrow("belongs elsewhere");
  await expect(messages.append("unknown", [message(3)])).rejects.toThrow("FOREIGN KEY");
  expect(await messages.getMessageCount(elsewhere.id)).toBe(0);
});
