/*
 * Fills a database of version 8 with conversations in different states, migrates it and checks
 * which of them are listed as forgotten, and with which time.
 */
import { expect, it } from "vitest";
import { addRow } from "../../testing/add-row.ts";
import { applicationDatabase } from "../../testing/application-database.ts";

/**
 * The last version without the table `forgotten_threads`.
 */
const beforeForgetting = 8;

it("finds the conversations that earlier versions have deleted or cleared, but none that may come back", async () => {
  const { connection, migrate } = await applicationDatabase("memory", beforeForgetting);
  // Gives a conversation one run, from 03:00:01.234 to 03:00:09, under the conversation's own id.
  // An outcome of null leaves the run unfinished.
  const run = (threadId: string, hasSteps: boolean, outcome: string | null = "completed") => {
    const times = { started_at: "2026-01-02T03:00:01.234Z", completed_at: "2026-01-02T03:00:09.000Z" };
    addRow(connection, "agent_runs", { run_id: threadId, thread_id: threadId, outcome, ...times });
    if (hasSteps) addRow(connection, "agent_steps", { run_id: threadId });
  };
  // "deleted" and "replaced by an earlier state" get no row here; only the steps of the latter
  // tell them apart.
  for (const id of ["cleared", "kept", "just begun", "gone on"]) addRow(connection, "agent_threads", { id });
  // Older than the end of the run, so nothing was cleared in between.
  addRow(connection, "agent_messages", {
    id: "1",
    thread_id: "kept",
    created_at: "2026-01-02T03:00:00.000Z",
  });
  // The earliest message left is two hours younger than the run, whose own messages must be gone.
  addRow(connection, "agent_messages", {
    id: "2",
    thread_id: "gone on",
    created_at: "2026-01-02T05:00:00.000Z",
  });
  run("deleted", false);
  run("cleared", true);
  run("kept", true);
  run("just begun", false, null);
  run("replaced by an earlier state", true);
  run("gone on", true);

  expect(await migrate()).toBeUndefined();
  expect(connection.all("SELECT thread_id AS id FROM forgotten_threads ORDER BY id")).toEqual([
    { id: "cleared" },
    { id: "deleted" },
    { id: "gone on" },
  ]);
  // What is said in it since stays.
  const sql = "SELECT forgotten_at AS time FROM forgotten_threads WHERE thread_id = 'gone on'";
  expect(connection.get(sql)).toEqual({ time: Date.parse("2026-01-02T03:00:01.234Z") });
});
