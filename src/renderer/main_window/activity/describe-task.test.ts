/*
 * Checks how describeTask turns a task's type and stored summary into a name and details. The
 * table mixes summaries that add something, ones that only repeat what is known already, and ids
 * that have to be looked up. A separate test covers a failed agent, whose reason is kept apart
 * from the details.
 */
import { expect, it } from "vitest";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import { describeTask } from "./describe-task.ts";

/**
 * An id that isn't in here, such as agent-that-was-deleted, must give empty details and not the
 * bare id.
 */
const names = new Map([
  ["auto-import-7f3a", "Update of “Notes”"],
  ["agent-1", "Mira"],
]);

it.each([
  ["import", "ChatGPT — 94 notes → 2,076 blocks", "Import", ""],
  [
    "import",
    "ChatGPT — failed at diff — [redacted:error-message chars=9 bytes=9]",
    "Import",
    "failed at diff",
  ],
  ["datastore.tail-prune", "2 snapshots reclaimed — 4.0 MB", "Clean-up", "4.0 MB"],
  ["datastore.delete", "ChatGPT deleted", "Deletion", ""],
  ["datastore.delete", "ChatGPT — waiting for import to finish", "Deletion", "waiting for import to finish"],
  ["schedule", "auto-import-7f3a completed", "Schedule", "Update of “Notes”"],
  ["schedule", "auto-import-that-has-ended completed", "Schedule", ""],
  ["agent.execution", "agent-1 — cancelled", "Assistant", "Mira"],
  ["agent.execution", "agent-that-was-deleted", "Assistant", ""],
  ["inbox.run", "Letter.pdf", "Inbox", "Letter.pdf"],
  ["sweep", "sweep", "Background work", ""],
])("describes %s: %s", (operationType, summary, name, details) => {
  // The source is “ChatGPT” in each row, so a part that begins with this name is expected to be
  // dropped.
  const operation = { operationType, summary, datastoreName: "ChatGPT" } as UiOperation;
  expect(describeTask(operation, names)).toMatchObject({ name, details });
});

it("tells whole why an agent has failed", () => {
  const reason = "OpenAI has trouble answering at the moment. Try again a little later.";
  const operation = { operationType: "agent.execution", status: "failed", summary: `agent-1 — ${reason}` };
  expect(describeTask(operation as UiOperation, names)).toMatchObject({ details: "Mira", reason });
});
