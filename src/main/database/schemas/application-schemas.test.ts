/*
 * Tests the schemas against real databases in two ways. The first takes every schema but "actors"
 * from each of its earlier versions to the newest, breaking off again and again, and compares the
 * result with a fresh database. It reads the versions from `APPLICATION_MIGRATIONS`, so a new
 * migration is covered without a change here. The second checks with single rows that indexes and
 * column rules refuse what they must and nothing more.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../connection/query-connection.ts";
import { APPLICATION_MIGRATIONS } from "../migration/application-migrations.ts";
import { addRow } from "../testing/add-row.ts";
import { type ApplicationDatabase, applicationDatabase } from "../testing/application-database.ts";
import { schemaSnapshot } from "../testing/schema-snapshot.ts";
import { storedRows } from "../testing/stored-rows.ts";
import { PROJECT_WORKSPACE_THREAD_ID } from "./agent-workspace/project-workspace-thread-id.ts";

function countRows(connection: QueryConnection): number {
  return Object.values(storedRows(connection)).flat().length;
}

/** Stops the migration after one statement, after two and so on, until it reaches its end. */
async function migrateWithInterruptions({ connection, migrate }: ApplicationDatabase) {
  // Bound before the spy takes its place, or the mock would call itself without end.
  const run = connection.run.bind(connection);
  // Each round may go one statement further. If a migration needs three statements and nothing of
  // a stopped round is kept, rounds 1 to 3 are stopped and round 4 gets through.
  for (let allowed = 1; ; allowed += 1) {
    let done = 0;
    const interrupted = vi.spyOn(connection, "run").mockImplementation((query, ...parameters) => {
      const result = run(query as string, ...parameters);
      done += 1;
      // Thrown only after the statement has taken effect, so that the next round meets whatever a
      // broken-off migration leaves behind.
      if (done === allowed) throw new Error("stopped");
      return result;
    });
    // A failure comes back as its message and is not thrown; undefined means that the migration
    // has reached its end.
    const error = await migrate();
    // Taken off before returning too, so that the caller's later statements are not counted or
    // stopped.
    interrupted.mockRestore();
    if (!error) return;
    // Any other message is a failure of the migration itself, such as a statement that cannot be
    // repeated.
    expect(error).toBe("stopped");
  }
}

beforeEach(() => {
  // Swallows what is written to standard output during a test; true tells the writer that it may
  // go on.
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
});

describe.each(Object.keys(APPLICATION_MIGRATIONS).filter((schemaType) => schemaType !== "actors"))(
  "the %s schema",
  (schemaType) => {
    // Starting points, not targets: migrations 1, 2 and 3 give 0, 1 and 2, where 0 is the state
    // before the first migration.
    const versions = APPLICATION_MIGRATIONS[schemaType]!.map(({ version }) => version - 1);

    it.each(versions)(
      "is reached from version %i without losing a row, however often stopped",
      async (version) => {
        const fresh = await applicationDatabase(schemaType);
        const old = await applicationDatabase(schemaType, version);
        // A migration can only lose rows where there are some, so each table gets one.
        for (const table of Object.keys(storedRows(old.connection))) addRow(old.connection, table);
        const rowsBefore = countRows(old.connection);

        await migrateWithInterruptions(old);

        expect(schemaSnapshot(old.connection.raw)).toEqual(schemaSnapshot(fresh.connection.raw));
        // Creating a schema may insert rows of its own, as `createSemanticTables` does, so the
        // count is compared only where the schema existed before.
        if (version > 0) expect(countRows(old.connection)).toBe(rowsBefore);
      },
    );
  },
);

// In each case `first` goes in, `refused` must fail beside it, and `accepted` must then go in. The
// last two differ in a single value, which proves that this value caused the refusal.
describe("a second row", () => {
  const compaction = { thread_id: "{}", command: "compact", status: "running" };
  const projectWorkspace = { thread_id: PROJECT_WORKSPACE_THREAD_ID, project_id: "p", status: "active" };

  it.each([
    {
      title: "a running compaction beside a queued one",
      schemaType: "memory",
      table: "agent_command_artifacts",
      first: { ...compaction, id: "1", status: "queued" },
      refused: { ...compaction, id: "2" },
      accepted: { ...compaction, id: "2", status: "rejected" },
    },
    {
      title: "a summary of the same messages",
      schemaType: "memory",
      table: "agent_thread_summary_checkpoints",
      first: { id: "1", range_hash: "a" },
      refused: { id: "2", range_hash: "a" },
      accepted: { id: "2", range_hash: "b" },
    },
    {
      title: "the same step of an invocation",
      schemaType: "agent-receipts",
      table: "action_invocations",
      first: { run_id: null, invocation_id: "a", step_index: 0 },
      refused: { run_id: null, invocation_id: "a", step_index: 0 },
      accepted: { run_id: null, invocation_id: "a", step_index: 1 },
    },
    {
      title: "a file in the place of a revoked one",
      schemaType: "agent-workspace",
      table: "agent_workspace_manifest_entries",
      first: { entry_id: "1", logical_path: "a.txt", revoked_at: 5 },
      refused: { entry_id: "2", logical_path: "a.txt" },
      accepted: { entry_id: "2", logical_path: "b.txt" },
    },
    {
      title: "another active workspace of the project",
      schemaType: "agent-workspace",
      table: "agent_workspaces",
      first: { ...projectWorkspace, workspace_id: "1" },
      refused: { ...projectWorkspace, workspace_id: "2" },
      accepted: { ...projectWorkspace, workspace_id: "2", thread_id: "a thread" },
    },
    {
      title: "an event sequence that is no number",
      schemaType: "fidelity",
      table: "import_quality",
      first: { id: 1, correlation_id: "a" },
      refused: { id: 2, correlation_id: "b", event_sequence: "three" },
      accepted: { id: 2, correlation_id: "b", event_sequence: 3 },
    },
    {
      title: "an unknown state of a model switch",
      schemaType: "semantic",
      table: "vault_switch_history",
      first: { id: 1, state: "in-progress" },
      refused: { id: 2, state: "started" },
      accepted: { id: 2, state: "failed" },
    },
  ])("with $title is refused", async ({ schemaType, table, first, refused, accepted }) => {
    const { connection } = await applicationDatabase(schemaType);
    // Lets rows stand without their parents, so that a refusal can only come from the table's own
    // rules.
    connection.raw.pragma("foreign_keys = OFF");
    addRow(connection, table, first);
    // The second wording is that of a STRICT table, here for "three" in an integer column.
    expect(() => addRow(connection, table, refused)).toThrow(/constraint failed|cannot store TEXT/);
    addRow(connection, table, accepted);
  });
});
