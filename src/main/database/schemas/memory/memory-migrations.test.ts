import { expect, it } from "vitest";
import { addRow } from "../../testing/add-row.ts";
import { applicationDatabase } from "../../testing/application-database.ts";

const beforeForgetting = 8;

it("finds the conversations that earlier versions have deleted or cleared, but none that may come back", async () => {
  const { connection, migrate } = await applicationDatabase("memory", beforeForgetting);
  const run = (threadId: string, hasSteps: boolean, outcome: string | null = "completed") => {
    addRow(connection, "agent_runs", { run_id: threadId, thread_id: threadId, outcome });
    if (hasSteps) addRow(connection, "agent_steps", { run_id: threadId });
  };
  for (const id of ["cleared", "kept", "just begun"]) addRow(connection, "agent_threads", { id });
  addRow(connection, "agent_messages", { thread_id: "kept" });
  run("deleted", false);
  run("cleared", true);
  run("kept", true);
  run("just begun", false, null);
  run("replaced by an earlier state", true);

  expect(await migrate()).toBeUndefined();
  expect(connection.all("SELECT thread_id AS id FROM forgotten_threads ORDER BY id")).toEqual([
    { id: "cleared" },
    { id: "deleted" },
  ]);
});
