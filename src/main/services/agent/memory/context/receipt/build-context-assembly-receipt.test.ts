/*
 * Checks the receipt built from a small composed prompt and a set of overridable inputs. The cases
 * cover what it reveals, how it counts tokens and messages, and which status each source gets.
 * Most compare only the parts they are about, so other fields can grow without breaking them.
 */
import { expect, it } from "vitest";
import { buildScopeAuthority } from "../../scope/build-scope-authority.ts";
import { compose } from "../prompt/compose-prompt.ts";
import type { PromptContribution } from "../prompt/prompt-contribution.ts";
import { buildContextAssemblyReceipt, type ContextAssemblyInput } from "./build-context-assembly-receipt.ts";

const note = (id: string, content: string): PromptContribution => ({
  id,
  tier: "developer",
  priority: 1,
  mutableBy: "developer",
  source: "notes",
  content,
});
/**
 * The second text is empty: compose drops it, yet the receipt must still list it as omitted.
 */
const contributions = [note("rules", "Answer in harbour verse"), note("empty", "")];
const memoryBudget = { totalBudget: 1000, systemPromptBudget: 100, historyBudget: 500, retrievalBudget: 50 };

/**
 * Prompt and contributions come from the same list, so the layers found in the one agree with the
 * counts taken from the other. Optional sources are absent unless a case adds them.
 */
const build = (details: Partial<ContextAssemblyInput> = {}) =>
  buildContextAssemblyReceipt({
    assemblyId: "a-1",
    threadId: "t-1",
    vaultId: "vault-1",
    model: "m-1",
    promptVersion: "1",
    baseSystemPrompt: compose(contributions),
    promptContributions: contributions,
    tokenBudget: { ...memoryBudget, derivedBudget: 0, toolResultBudget: 0 },
    historyMessages: [],
    totalHistoryMessages: 0,
    userMessage: "My harbour",
    toolNames: ["harbour_search", "read"],
    ...details,
  });

const sourceOf = (type: string, details?: Partial<ContextAssemblyInput>) =>
  build(details).sources.find((source) => source.type === type);

it("tells what a run's prompt is made of, and nothing of what it says", () => {
  const receipt = build({
    promptLayer: { contributionsById: { rules: { truncationReason: "char-cap-truncation" } } },
    historyMessages: [{ role: "user", content: "An earlier harbour" }],
  });
  // Only the developer tier has text. The others have no markers in the prompt, hence no hash and
  // no bytes.
  expect(receipt.prompt.layers).toMatchObject([
    { layer: "system", present: false, hash: null, byteLength: 0 },
    { layer: "developer", present: true, contributionCount: 1 },
    { layer: "user", present: false, contributionCount: 0 },
  ]);
  expect(receipt.prompt.contributions).toMatchObject([
    { selected: true, truncationReason: "char-cap-truncation" },
    { selected: false, omittedReason: "empty" },
  ]);
  // What is left is 1000 - 100 - 500 - 50 = 350, as the derived and tool result budgets are 0.
  expect(receipt.budget.allocation).toMatchObject({
    outputReserve: 0,
    inputBudget: 1000,
    unallocatedBudget: 350,
  });
  // The word is in an instruction, an earlier message, the user's message and a tool name, so a
  // leak of any of these shows up here.
  expect(JSON.stringify(receipt)).not.toMatch(/harbour/i);
  // The same tools in another order must give the same hash.
  expect(receipt.toolCatalog.namesHash).toBe(
    build({ toolNames: ["read", "harbour_search"] }).toolCatalog.namesHash,
  );
});

it("counts summaries apart from the messages that are sent word for word", () => {
  const entry = { checkpointId: "c-1", coveredMessageCount: 30, tokenEstimate: 40 };
  // One of the 11 messages stands for the selected summary, so 10 are sent word for word.
  const details = {
    historyMessages: Array.from({ length: 11 }, () => ({ role: "user" as const, content: "" })),
    totalHistoryMessages: 40,
    selectedHistoryTokenEstimate: 100,
    summaryCheckpoints: { selected: [entry], omitted: [] },
  };
  // The 100 tokens given include the summary's 40, which leaves 60 for the history.
  expect(build(details).budget.estimated).toMatchObject({ historyTokens: 60, summaryCheckpointTokens: 40 });
  // Of 40 messages 10 are sent, so 30 count as trimmed.
  expect(sourceOf("conversation-history", details)).toMatchObject({ selectedCount: 10, trimmedCount: 30 });
  expect(build()).not.toHaveProperty("summaryCheckpoints");
  expect(sourceOf("summary-checkpoint")).toBeUndefined();
});

it("adds up what the model reads in one go", () => {
  const { estimated: alone } = build().budget;
  const { estimated } = build({
    retrieval: { selected: 2, tokenEstimate: 30 },
    blockContext: { selected: 1, tokenEstimate: 500 },
    toolResults: { messages: [], selected: 1, trimmed: 0, didTrim: false, tokenEstimate: 7 },
  }).budget;
  // Only the 30 tokens of retrieval raise the total. The 500 of the block context and the 7 of the
  // tool results stay out of it.
  expect(estimated).toMatchObject({ toolResultsTokens: 7, totalTokens: alone.totalTokens + 30 });
});

it("says of each source of context how much of it was taken, and why", () => {
  const scopeAuthority = buildScopeAuthority({ effectiveScopeParams: { datastoreIds: [1] } });
  // The receipt is built for vault-1, so the second owner is from another vault.
  const owners = [{ vaultId: "vault-1" }, { vaultId: "vault-2" }];
  // No input at all means disabled, whereas an empty one means that nothing was found.
  expect(sourceOf("retrieval")).toMatchObject({ status: "disabled", selectionReason: "disabled" });
  expect(sourceOf("retrieval", { retrieval: {} })).toMatchObject({
    status: "omitted",
    selectionReason: "no-hits",
  });
  expect(sourceOf("retrieval", { scopeAuthority, retrieval: { owners } })).toMatchObject({
    status: "narrowed",
    totalCount: 2,
    selectedCount: 1,
    omittedCount: 1,
  });
  // The total is 2 selected + 1 omitted + 1 tombstoned = 4, and the tombstoned one counts among
  // the 2 omitted.
  expect(
    sourceOf("block-context", { blockContext: { selected: 2, omitted: 1, tombstoned: 1, owners } }),
  ).toMatchObject({ status: "selected", totalCount: 4, omittedCount: 2, selectionReason: "no-live-blocks" });
  expect(sourceOf("derived", { derived: {} })).toMatchObject({ factCounts: { projects: 0 } });
});
