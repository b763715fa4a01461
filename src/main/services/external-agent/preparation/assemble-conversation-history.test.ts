import { expect, it, vi } from "vitest";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { computeContextBudget } from "../../agent/memory/history/budget/compute-context-budget.ts";
import { toInjectedSummary } from "../../agent/memory/history/injected-summary.ts";
import { createDefaultInstances } from "../instances/default-provider-instances.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";
import { assembleConversationHistory, type FindHistorySource } from "./assemble-conversation-history.ts";

const [CODEX] = createDefaultInstances();
const ATTACHED = { contextText: "A list", workspaceId: "none", selectedCount: 2, omittedCount: 0 };
const REQUEST: ExternalTurnRequest = {
  instanceId: CODEX!.id,
  vaultId: "vault-1",
  threadId: "thread-1",
  userId: "ada",
  message: "And now?",
  consentVersion: "1",
  scopeLockHash: "hash",
  attachmentContext: ATTACHED,
};

const assemble = (findEngine: FindHistorySource) => assembleConversationHistory(REQUEST, CODEX!, findEngine);

it("tells a program what was said before, as far as there is room beside the message", async () => {
  const summary = toInjectedSummary("They greeted each other.");
  const turns = [
    { role: "user", content: "How many birds?" },
    { role: "assistant", content: "Three" },
  ] as const;
  // The checkpoint stands for 4 of the 7 messages and 2 more are passed on as turns, so the
  // receipt has to report 7 - 4 - 2 = 1 as omitted.
  const checkpoint = { checkpointId: "c", coveredMessageCount: 4, tokenEstimate: 9 };
  const hydrateThreadHistoryWithReceipt = vi.fn(async () => ({
    messages: [summary, ...turns],
    metrics: { totalMessages: 7, selectedTokenEstimate: 20 },
    summaryCheckpoints: { selected: [checkpoint], omitted: [] },
    provenance: computeContextBudget({ modelId: "codex", providerId: null, model: null }).provenance,
  }));
  const history = await assemble(async () => ({ hydrateThreadHistoryWithReceipt }));
  expect(history).toMatchObject({
    conversationHistory: turns,
    conversationSummary: [summary],
    contextAssemblyReceipt: {
      status: "ok",
      history: {
        turnCount: 2,
        totalMessages: 7,
        coveredBySummaryCount: 4,
        omittedCount: 1,
        tokenEstimate: 20,
      },
      summaryCheckpoints: { selectedCount: 1, omittedCount: 0 },
      attachments: { count: 2 },
    },
  });
  // Neither the request nor the instance names a model, so the provider kind serves as the model
  // id. The attached text takes up room as the message does, so both are in the reserve.
  expect(hydrateThreadHistoryWithReceipt).toHaveBeenCalledWith("thread-1", {
    modelId: "codex",
    reserveInputTokens: estimateTokens("And now?") + estimateTokens("A list"),
  });
});

// The two cases take different ways out, an undefined engine and a rejected promise, but must give
// the same result. The budget still names the model, because it is computed without the engine.
it.each<[string, FindHistorySource]>([
  ["there is no assistant", async () => undefined],
  ["the assistant can't be opened", () => Promise.reject(new Error("database is locked"))],
])("goes on with the message alone where %s", async (_, findEngine) => {
  expect(await assemble(findEngine)).toMatchObject({
    conversationHistory: [],
    conversationSummary: [],
    contextAssemblyReceipt: {
      status: "fail-open",
      budget: { provenance: { source: "fallback", model: { id: "codex" } } },
    },
  });
});
