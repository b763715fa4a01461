/*
 * Pins the exact wording of the summaries, one event to a row: the expected line, the type and the
 * data. Many rows leave data out on purpose, because the fallbacks decide what is shown when an
 * event tells little.
 */
import { expect, it } from "vitest";
import { summarizeEvent } from "./summarize-event.ts";

/**
 * The name goes before the id, so run-1 appears in no summary.
 */
const run = { agentName: "Ada", executionId: "run-1" };
/**
 * All four count as sources, but the prompt layer is not named by itself. Retrieval shows its 3,
 * the derived source is silent because it is disabled, and the attachments give their reason
 * instead of a zero.
 */
const sources = [
  { type: "prompt-layer", selectedCount: 4 },
  { type: "retrieval", selectedCount: 3 },
  { type: "derived", selectedCount: 0, selectionReason: "disabled" },
  { type: "attachment", selectedCount: 0, selectionReason: "too large" },
];

it.each<[string, string, Record<string, unknown>]>([
  ["datastore #7 — deletion failed", "datastore.delete.failed", { datastoreId: 7 }],
  [
    "Letters — waiting for import to finish",
    "datastore.delete.failed",
    { datastoreName: "Letters", errorCode: "OPERATION_IN_PROGRESS", conflict: { operationType: "import" } },
  ],
  [
    "datastore #? — another operation is still running",
    "datastore.delete.failed",
    { errorCode: "OPERATION_IN_PROGRESS" },
  ],
  [
    "1 snapshot + 2 archives reclaimed — 3.0 MB (2 skipped)",
    "datastore.tail-prune.completed",
    { snapshotPrunedCount: 1, dataArchivePrunedCount: 2, reclaimedBytes: 3 * 1024 ** 2, skippedCount: 2 },
  ],
  [
    "Context assembly — 4 sources, 1,200 est. tokens, retrieval 3, attachments too large",
    "agent.context.assembly",
    { sources, budget: { estimated: { totalTokens: 1200 } } },
  ],
  ["Context assembly — 0 sources, 0 est. tokens", "agent.context.assembly", {}],
  ["Ada", "agent.execution.completed", run],
  [
    "Ada — completed with 1 error step",
    "agent.execution.completed",
    { ...run, "kestrune.run.error_step_count": 1, "kestrune.run.tool_failure_count": 0 },
  ],
  [
    "agent run — completed with 2 error steps, 1 failing tool",
    "agent.execution.completed",
    { "kestrune.run.error_step_count": 2, "kestrune.run.tool_failure_count": 1 },
  ],
  [
    "Ada — completed with 1 refused step",
    "agent.execution.completed",
    { ...run, "kestrune.run.tool_failure_count": 1, "kestrune.run.tool_not_allowed_count": 1 },
  ],
  [
    "Letters — 1 note → 1,234 blocks",
    "import.completed",
    { datastoreName: "Letters", statistics: { datastore: { rootBlockCount: 1, blockCount: 1234 } } },
  ],
  ["gmail import — 5 blocks", "import.completed", { datasourceName: "gmail", blockCount: 5, statistics: {} }],
  ["Import completed", "import.completed", {}],
  ["Letters suspended", "import.suspended", { datastoreName: "Letters" }],
  [
    "Letters — failed at parsing — Bad date",
    "import.failed",
    { name: "Letters", stage: "parsing", error: "Bad date" },
  ],
  [
    "photo.png refused — 1 byte — 2 tokens — too many files",
    "agent.attachment.refused",
    { displayName: "photo.png", byteCount: 1, tokenEstimate: 2, refusalReason: "too many files" },
  ],
  ["Home opened", "vault.opened", { vault: { name: "Home" } }],
  ["vault.opened", "vault.opened", {}],
  ["local-utility.terminal", "local-utility.terminal", { name: "x" }],
])("says %j of %s", (summary, type, data) => {
  // The last two rows give back the type itself: the first has a verb but no subject, the second
  // has a name but a type that ends in no verb.
  expect(summarizeEvent(type, data)).toBe(summary);
});
