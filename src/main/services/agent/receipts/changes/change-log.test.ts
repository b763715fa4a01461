import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import type { AgentChange } from "../../../../../../shared/agent/agent-change.ts";
import { leaveOutTexts } from "../../../../database/schemas/agent-receipts/leave-out-texts.ts";
import { addRow } from "../../../../database/testing/add-row.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { tempActorsDatabase } from "../../../../database/testing/temp-actors-database.ts";
import { addRow as addToVault, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { keepOnlyIds } from "../../../../libs/keep-only-ids.ts";
import { ChangeLog } from "./change-log.ts";

const VAULT = "vault-1";
const RUN = "0a1b2c3d-0000-4000-8000-000000000001";
const IMPORT = "0a1b2c3d-0000-4000-8000-000000000002";
const SOURCE = "5b1d7c1e-52f0-4c8e-8f3f-0e6a3c1d9b24";
const FILE = "0a1b2c3d-0000-4000-8000-000000000004";
const FACT = "0a1b2c3d-0000-4000-8000-000000000003";

interface Receipt {
  readonly action_id: string;
  readonly inputs?: object;
  readonly outputs?: object;
  readonly [column: string]: string | number | null | object | undefined;
}

async function openLog(actionIds: readonly string[]) {
  const open = async (schemaType: string) => (await applicationDatabase(schemaType)).connection;
  const receipts = await open("agent-receipts");
  const memory = await open("memory");
  const files = await open("agent-workspace");
  const vault = tempVault();
  const actors = (await tempActorsDatabase()).get("actors.db");
  addRow(actors, "agents", { id: "archivist", name: "Archivist" });
  addRow(memory, "agent_threads", { id: "thread-1", title: "Tidy up" });
  addRow(memory, "agent_runs", { run_id: RUN, thread_id: "thread-1" });
  addRow(receipts, "agent_run_receipts", {
    run_id: RUN,
    vault_id: VAULT,
    actor_type: "agent",
    started_at: 5,
  });
  let step = 0;
  /** As a step of an agent's run, unless the receipt says otherwise. */
  const record = ({ inputs = {}, outputs = {}, ...columns }: Receipt) => {
    step += 1;
    addRow(receipts, "action_invocations", {
      run_id: RUN,
      step_index: step,
      actor_id: "archivist",
      surface: "in-app",
      vault_id: VAULT,
      commit_status: "committed",
      completed_at: step * 10,
      // The history tells as much of calls that belong to no conversation.
      inputs: JSON.stringify(leaveOutTexts(inputs, true) ?? {}),
      outputs: JSON.stringify(leaveOutTexts(outputs, true) ?? {}),
      ...(columns as Record<string, string | number | null>),
    });
  };
  const log = new ChangeLog({
    openDatabases: async () => ({ receipts, memory, files, vault, actors }),
    actionIds,
    findDeed: () => undefined,
    findThreadOfJob: async (runId) => (runId === "going on" ? "thread-1" : undefined),
  });
  return { receipts, memory, files, vault, record, log };
}

const tell = ({ actionId, actorName, thing, thread }: AgentChange) =>
  [actionId, thing?.name, actorName, thread?.title].join(" / ");

it("lists what agents and programs outside have changed in a vault, page by page", async () => {
  const { log, record } = await openLog(["note.add", "shell.openUrl"]);
  const note = { action_id: "note.add" };
  const ofNobody = { ...note, run_id: null };
  record({ ...note, vault_id: null, completed_at: null });
  record({ ...note, inputs: { name: "kept" } });
  record({ action_id: "note.read" });
  record({ action_id: "shell.openUrl" });
  record({ ...note, error_type: "provider-error" });
  record({ ...note, gate: "hitl" });
  record({ ...note, commit_status: "rolled_back" });
  record({ ...note, vault_id: "vault-2" });
  const undone = [
    { success: false, error: "There is none" },
    { ok: false, message: "It runs" },
  ];
  const sameName = { success: true, oldName: "Post", newName: "Post" };
  const sameText = { success: true, oldDescription: "From Ann", description: "From Ann" };
  for (const outputs of [...undone, { wasKnown: false }, { reparsed: 0 }, sameName, sameText])
    record({ ...note, outputs });
  record({ ...ofNobody, actor_id: "user-1" });
  record({ ...ofNobody, actor_id: "user-1", surface: "mcp", caller_name: "Sorter" });
  record({ ...ofNobody, surface: "mcp", caller_name: "Codex", run_execution_id: RUN });
  record({ ...ofNobody, run_execution_id: "going on" });

  const { changes, nextOffset } = await log.list({ vaultId: VAULT });
  expect(changes.map(tell)).toEqual([
    "note.add /  / Archivist / Tidy up",
    "note.add /  / Codex / Tidy up",
    "note.add /  / Sorter / ",
    "note.add /  / Archivist / Tidy up",
    "note.add /  / Archivist / Tidy up",
  ]);
  expect(changes.map(({ time }) => time)).toEqual([180, 170, 160, 20, 5]);
  expect(nextOffset).toBeNull();

  const first = await log.list({ vaultId: VAULT, limit: 3 });
  const rest = await log.list({ vaultId: VAULT, limit: 3, offset: first.nextOffset! });
  expect([...first.changes, ...rest.changes]).toEqual(changes);
  expect((await log.list({ vaultId: VAULT, since: 100 })).changes).toHaveLength(3);
});

it("names what was changed as it is called now, and finds it also after the conversation was deleted", async () => {
  const receipts: readonly (readonly [Receipt, object, afterwards?: object])[] = [
    [
      {
        action_id: "fs.workspace.write",
        inputs: { projectId: "4", path: "a.md" },
        outputs: { projectId: "4", entry: { entryId: FILE, logicalPath: "a.md" } },
      },
      { kind: "file", id: "4", name: "plan.md" },
    ],
    [
      { action_id: "datastore.rename", inputs: { id: 3, newName: "Post" }, outputs: { oldName: "Mail" } },
      { kind: "source", id: "3", name: "Letters" },
    ],
    [
      { action_id: "datastore.delete", outputs: { deletedDatastore: { _id: 9, name: "Old mail" } } },
      { kind: "source", name: "Old mail" },
      { kind: "source", name: null },
    ],
    [
      { action_id: "import.start", inputs: { datastoreName: "Post" }, outputs: { importId: IMPORT } },
      { kind: "source", id: "3", name: "Letters" },
    ],
    [
      { action_id: "import.reprocess", inputs: { datastoreId: SOURCE }, outputs: { importId: "running" } },
      { kind: "source", id: "3", name: "Letters" },
    ],
    [
      { action_id: "filesystem.promoteReference", outputs: { datastoreGuid: SOURCE } },
      { kind: "source", id: "3", name: "Letters" },
    ],
    [
      {
        action_id: "project.create",
        actor_id: `project:${VAULT}:9`,
        inputs: { name: "Move" },
        outputs: { project: { _id: 4, name: "Move" } },
      },
      { kind: "project", id: "4", name: "Moving" },
    ],
    [
      { action_id: "project.updateDocumentBlock", actor_id: `project:${VAULT}:4` },
      { kind: "project", id: "4", name: "Moving" },
    ],
    [
      {
        action_id: "augment.summarize",
        inputs: { blockIds: [7, 8] },
        outputs: {
          augmentedBlocks: [
            { sourceBlockId: 8, augmentationBlockId: 11, status: "created" },
            { sourceBlockId: 7, augmentationBlockId: 0, status: "failed" },
          ],
        },
      },
      { kind: "entry", id: "8", name: "Dear Ada", count: 1, datastoreId: 3, rootId: 7 },
    ],
    [
      { action_id: "memory.remember", inputs: { content: "Likes tea" }, outputs: { recordId: FACT } },
      { kind: "fact", id: FACT, name: "Likes coffee" },
    ],
    [
      { action_id: "reading.postpone", inputs: { blockId: 7 } },
      { kind: "entry", id: "7", name: "Post", count: 1, datastoreId: 3, rootId: 7 },
    ],
  ];
  const {
    log,
    record,
    vault,
    files,
    memory,
    receipts: database,
  } = await openLog(receipts.map(([{ action_id }]) => action_id));
  addToVault(vault, "datasource", { _id: 1 });
  addToVault(vault, "datastore", { _id: 3, guid: SOURCE, name: "Letters" });
  addToVault(vault, "event", { _id: 1, guid: IMPORT, type: 1 });
  addToVault(vault, "event_import", { event_id: 1, datastore: 3 });
  addToVault(vault, "project", { _id: 4, guid: "moving", name: "Moving", datastore_id: 3 });
  addToVault(vault, "block", { _id: 7, datastore: 3, content: "Post" });
  addToVault(vault, "block", { _id: 8, datastore: 3, content: "Dear Ada", root_id: 7, container: 7 });
  addRow(files, "agent_workspaces", { workspace_id: "w", project_id: "4" });
  addRow(files, "agent_workspace_manifest_entries", {
    entry_id: FILE,
    workspace_id: "w",
    logical_path: "plan.md",
  });
  addRow(memory, "memory_records", { id: FACT, vault_id: VAULT, content: "Likes coffee" });
  for (const [receipt] of receipts) record(receipt);
  const list = async () => (await log.list({ vaultId: VAULT })).changes.map(({ thing }) => thing).reverse();
  expect(await list()).toEqual(receipts.map(([, thing]) => thing));
  const { changes } = await log.list({ vaultId: VAULT, datastoreId: 3 });
  expect(changes.map(({ actionId }) => actionId)).toEqual([
    "reading.postpone",
    "augment.summarize",
    "filesystem.promoteReference",
    "import.reprocess",
    "import.start",
    "datastore.rename",
  ]);

  const forget = (json: string | null) => JSON.stringify(keepOnlyIds(JSON.parse(json ?? "{}")) ?? null);
  const rows = database.all<{ id: number; inputs: string; outputs: string }>(
    "SELECT rowid AS id, inputs, outputs FROM action_invocations",
  );
  for (const { id, inputs, outputs } of rows) {
    const sql = "UPDATE action_invocations SET inputs = ?, outputs = ? WHERE rowid = ?";
    database.run(sql, forget(inputs), forget(outputs), id);
  }
  memory.run("DELETE FROM agent_threads");
  expect(await list()).toEqual(receipts.map(([, thing, afterwards = thing]) => afterwards));
  expect((await log.list({ vaultId: VAULT })).changes.some(({ thread }) => thread)).toBe(false);
});

it("lists translations, which are made in the background, once one of them was kept", async () => {
  const { log, record, receipts, vault } = await openLog(["augment.translate"]);
  addToVault(vault, "datasource", { _id: 1 });
  addToVault(vault, "datastore", { _id: 3, guid: SOURCE, name: "Letters" });
  addToVault(vault, "block", { _id: 7, datastore: 3, content: "Liebe Ada" });
  const kept = { augmentedBlocks: [{ sourceBlockId: 7, augmentationBlockId: 11, status: "created" }] };
  const done = { result_json: JSON.stringify(kept) };
  const cutOff = { metadata_json: JSON.stringify(kept) };
  const failed = { metadata_json: "{}" };
  for (const columns of [done, cutOff, failed]) {
    const jobId = randomUUID();
    addRow(receipts, "action_work_jobs", {
      job_id: jobId,
      action_id: "augment.translate",
      vault_id: VAULT,
      actor_id: "a",
      actor_type: "agent",
      invocation_id: jobId,
      status: "done",
      execution_mode: "durable",
      persistence_mode: "durable-job",
      created_at: 1,
      updated_at: 1,
      ...columns,
    });
    record({ action_id: "augment.translate", outputs: { augmentedBlocks: [], jobId } });
  }
  const { changes } = await log.list({ vaultId: VAULT });
  expect(changes.map(({ time, thing }) => [time, thing?.name])).toEqual([
    [20, "Liebe Ada"],
    [10, "Liebe Ada"],
  ]);
});
