/*
 * Tests the migration that moves recorded steps into the table of invocations, and its reversal.
 * Each test opens a database at the version before or after the move, adds rows by hand, runs one
 * direction and compares the rows or the schema that remain. The cases are repeated steps, a move
 * that stopped halfway, and rows that the old table could not hold.
 */
import { describe, expect, it } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { addRow } from "../../testing/add-row.ts";
import { applicationDatabase } from "../../testing/application-database.ts";
import { schemaSnapshot } from "../../testing/schema-snapshot.ts";
import { agentReceiptsMigrations } from "./agent-receipts-migrations.ts";

/**
 * A count of applied migrations that also serves as a zero-based index: entry 3 of the list is
 * version 4, whose reversal is taken here.
 */
const beforeInvocations = 3;
const atInvocations = 4;
const { down } = agentReceiptsMigrations[beforeInvocations]!;

function addSteps(connection: QueryConnection, table: string): void {
  // The run's receipt goes in first because the step refers to it.
  for (const run of ["first", "retry"]) {
    addRow(connection, "agent_run_receipts", { run_id: run });
    addRow(connection, table, { run_id: run, step_index: 0, invocation_id: `of ${run}` });
  }
}

describe("the receipts of invocations", () => {
  it("are all kept when two runs recorded the same step of one invocation", async () => {
    const { connection, migrate } = await applicationDatabase("agent-receipts", beforeInvocations);
    addSteps(connection, "agent_run_receipt_steps");
    // Both rows now share invocation and step 0, which the new table's unique rule forbids.
    // "retry" was inserted later, so it keeps the id.
    connection.run("UPDATE agent_run_receipt_steps SET invocation_id = 'same'");

    expect(await migrate()).toBeUndefined();

    expect(connection.all("SELECT run_id, invocation_id FROM action_invocations ORDER BY run_id")).toEqual([
      { run_id: "first", invocation_id: null },
      { run_id: "retry", invocation_id: "same" },
    ]);
  });

  // SELECT 1 changes nothing and leaves both the old table and the copy; the DROP leaves the copy
  // alone.
  it.each([
    { stopped: "before the old table went", statement: "SELECT 1" },
    { stopped: "before the new table had its name", statement: "DROP TABLE agent_run_receipt_steps" },
  ])("are all found again where an older run was stopped $stopped", async ({ statement }) => {
    const { connection, migrate } = await applicationDatabase("agent-receipts", beforeInvocations);
    addSteps(connection, "agent_run_receipt_steps");
    // The table's SQL comes from a database that really ran the migration, so the half-finished
    // copy cannot drift from its definition.
    const newest = (await applicationDatabase("agent-receipts", atInvocations)).connection;
    const { sql } = newest.get<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE name = 'action_invocations'",
    )!;
    // A string pattern replaces only the first match, which is the table's name.
    connection.run(sql.replace("action_invocations", "action_invocations_new"));
    // SELECT * copies by position, so both tables must list their columns in the same order.
    connection.run("INSERT INTO action_invocations_new SELECT * FROM agent_run_receipt_steps");
    connection.raw.exec(statement);

    expect(await migrate()).toBeUndefined();

    expect(connection.all("SELECT invocation_id FROM action_invocations ORDER BY run_id")).toEqual([
      { invocation_id: "of first" },
      { invocation_id: "of retry" },
    ]);
  });

  it("return to their old table unless one of them belongs to no run", async () => {
    const { connection } = await applicationDatabase("agent-receipts", atInvocations);
    const expected = await applicationDatabase("agent-receipts", beforeInvocations);
    addSteps(connection, "action_invocations");
    // This one row without a run gives the "1 row(s)" in the message and blocks the reversal until
    // it is deleted.
    addRow(connection, "action_invocations", { run_id: null, step_index: 0 });

    expect(() => down?.(connection)).toThrow("refusing to reverse — 1 row(s) in action_invocations");
    connection.run("DELETE FROM action_invocations WHERE run_id IS NULL");
    down?.(connection);

    expect(schemaSnapshot(connection.raw)).toEqual(schemaSnapshot(expected.connection.raw));
    expect(connection.all("SELECT run_id FROM agent_run_receipt_steps")).toHaveLength(2);
  });
});
