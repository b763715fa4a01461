/*
 * Runs the subsystem against a real vault with real imports, from the completed import to the
 * stored grade. Most tests import a few files, let analyse carry the import through the analysis
 * and then look at the events, the stored result or both. The others cover what surrounds an
 * analysis: rebuilt vaults, vaults that close in the middle, events that must start nothing, and
 * who may read the report.
 */
import { globSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import {
  FidelityEventType,
  FidelityIpcChannel,
  OperationEventType,
} from "../../../../shared/channels/fidelity.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { FidelityResultsAnswer } from "../../../../shared/fidelity/fidelity-results-query.ts";
import { agentContext } from "../../database/testing/test-contexts.ts";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../features/import-v2/framework/testing/write-files.ts";
import { startFidelity, VAULT } from "./testing/start-fidelity.ts";

const { ANALYSIS_STARTED, ANALYSIS_COMPLETED } = FidelityEventType;
/**
 * Real analyses take longer than the few seconds that Vitest grants a test by default.
 */
const WHILE_THREADS_RUN = { timeout: 60_000 };

const NOTES = {
  "Tea.md": "# Tea\n\nBuy **green** tea.\n\n- Sencha\n- Matcha\n",
  "Trip.md": "# Trip\n\nSee the [map](https://example.org/map).\n",
};

it("gives a faultless import the best grade, and finds what is lost", WHILE_THREADS_RUN, async () => {
  const { analyse, ask, events, import: importNotes, vault } = await startFidelity();
  const completed = await importNotes("markdown", NOTES);
  const { datastoreId: datastoreGuid, importId } = completed;
  expect(await analyse(completed)).toMatchObject({ datastoreGuid, analysisType: "full", overallGrade: "A" });
  // Matching a list also fixes its length and order: these four events and no others, with the
  // notice of the stored result ahead of the completion.
  expect(events).toMatchObject([
    [ANALYSIS_STARTED, { importId, datasourceName: "markdown" }],
    [
      OperationEventType.ARTIFACTS_READY,
      { operationCorrelationId: importId, artifacts: ["fidelity-results"] },
    ],
    ["datagrid:cache:invalidate", { entities: ["fidelity"] }],
    [ANALYSIS_COMPLETED, { importId }],
  ]);
  // Goes through the channel of the window, so the path that opens the vault for it is tested
  // along with the stored result.
  const read = async () => {
    const query = { vaultId: VAULT, datastoreGuid };
    return ((await ask(FidelityIpcChannel.GET_RESULTS, query)) as FidelityResultsAnswer).result;
  };
  expect(await read()).toMatchObject({
    importId,
    overallGrade: "A",
    dimensions: { recordMatching: { score: 1 } },
  });

  vault.run(
    "DELETE FROM block WHERE _id = (SELECT _id FROM block WHERE content LIKE '%Trip%' AND is_entry = 1)",
  );
  // The same import is judged again, now against a vault that lacks the entry block of Trip.md,
  // and the record shows up as a critical issue.
  await analyse(completed);
  expect(await read()).toMatchObject({
    dimensions: { recordMatching: { issues: [{ severity: "critical", record: "Trip.md" }] } },
    nativeEvaluation: { datasourceName: "markdown" },
  });
  // Two analyses of one datastore leave a single row: the second result takes the place of the
  // first.
  expect(vault.all("SELECT vault_id FROM import_quality")).toEqual([{ vault_id: VAULT }]);
});

it.each([
  ["once it is rebuilt", true],
  ["once somebody asks, where the application ended before", false],
])("grades the sources of a rebuilt vault by their last imports %s", WHILE_THREADS_RUN, async (_, isTold) => {
  // Event 1 is the import and event 2, written by hand below, a mere reparse. The rebuilt row
  // points to 2, so a grade proves that the search went back to the event that really imported
  // something.
  const { folder, import: importNotes, publish, subsystem, vault } = await startFidelity();
  const { datastoreId: datastoreGuid } = await importNotes("markdown", NOTES);
  // The last event has only parsed the texts anew.
  writeFiles(join(folder, "datastores", datastoreGuid, "events/2"), {
    "metadata.json": JSON.stringify({ importType: "reparse" }),
  });
  // This second source has unreadable event metadata. It must not keep the other from its grade.
  writeFiles(join(folder, "datastores/damaged/events/1"), { "metadata.json": "{" });
  addRow(vault, "datastore", { guid: "damaged", datasource: 1 });
  addRow(vault, "event_import", {
    event_id: addRow(vault, "event", { guid: "lost" }),
    datastore_guid: "damaged",
  });
  vault.run(
    "UPDATE event_import SET event_sequence = NULL, no_package = 1, event_package_path = NULL, metadata = ?",
    JSON.stringify({ rebuiltFrom: 2 }),
  );
  // In the other case nothing is published: the first read finds no result and thereby starts the
  // catching up itself.
  if (isTold) publish(VaultEventType.REHYDRATION_COMPLETED, { vaultId: VAULT });
  const read = () => subsystem.getFidelityResults({ vaultId: VAULT, datastoreGuid }).result;
  // Polls until there is a result, because the read that sets off the grading returns null at
  // once.
  await vi.waitUntil(read, { timeout: 20_000 });
  expect(read()).toMatchObject({ analysisType: "full", overallGrade: "A" });
});

it(
  "grades no more sources of a rebuilt vault once it is closed, until it is open again",
  WHILE_THREADS_RUN,
  async () => {
    const {
      connectionManager,
      events,
      import: importNotes,
      publish,
      subsystem,
      vault,
    } = await startFidelity();
    // Two sources are needed, so that one is still waiting when the vault closes during the
    // analysis of the other.
    const sources = [await importNotes("markdown", NOTES), await importNotes("markdown", NOTES)];
    vault.run(
      "UPDATE event_import SET event_sequence = NULL, no_package = 1, metadata = ?",
      JSON.stringify({ rebuiltFrom: 1 }),
    );
    const countStarted = () => events.filter(([type]) => type === ANALYSIS_STARTED).length;
    publish(VaultEventType.REHYDRATION_COMPLETED, { vaultId: VAULT });
    // Closing earlier would prove little: the round has to be at work on its first source.
    await vi.waitUntil(countStarted, { timeout: 20_000 });
    await connectionManager.closeConnection(`${VAULT}.db`);
    // Leaves time for a second analysis to start by mistake; the count below must still be 1.
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(countStarted()).toBe(1);
    const isGraded = ({ datastoreId: datastoreGuid }: (typeof sources)[number]) =>
      subsystem.getFidelityResults({ vaultId: VAULT, datastoreGuid }).result !== null;
    // Asking is what resumes the work. The closed round has taken the vault off the list of those
    // caught up, so the first read without a result starts a new round.
    await vi.waitUntil(() => sources.every(isGraded), { timeout: 20_000 });
  },
);

it("leaves alone what belongs to a project", async () => {
  const { events, import: importNotes, subsystem, vault } = await startFidelity();
  const completed = await importNotes("markdown", NOTES);
  const columns = "guid, name, datastore_id, ctime, mtime";
  // Ties the imported datastore to a project, which is all that sets this case apart from an
  // import that gets a grade.
  vault.run(`INSERT INTO project (${columns}) SELECT 'p1', 'Tea', _id, 1, 1 FROM datastore`);
  // Called directly instead of through the bus, so that the test can wait for its end before it
  // looks for events.
  await subsystem.onImportCompleted({ ...completed, eventSequence: 1 });
  expect(events).toEqual([]);
});

it("looks at the vault alone when the source can't be read", WHILE_THREADS_RUN, async () => {
  const { analyse, folder, import: importNotes, subsystem } = await startFidelity();
  const message = { uuid: "b", sender: "human", content: [{ type: "text", text: "Green or black?" }] };
  const conversation = {
    uuid: "a",
    name: "Tea",
    created_at: "2025-03-10T09:00:00Z",
    chat_messages: [message],
  };
  const completed = await importNotes("claude", { "conversations.json": JSON.stringify([conversation]) });
  const data = join(folder, "datastores", completed.datastoreId, "events/1/data");
  // Breaks the stored copy of the source only after the import has read it: the vault is whole,
  // but there is nothing left to compare it with.
  writeFileSync(globSync(join(data, "**/conversations.json"))[0]!, "[{");
  expect(await analyse(completed)).toMatchObject({ analysisType: "fallback" });
  // Looks the result up by the id of the import, where other tests use the datastore.
  const { result } = subsystem.getFidelityResults({ vaultId: VAULT, operationCorrelationId: "import-1" });
  expect(result).toMatchObject({
    fallbackStats: { warningCount: 1 },
    nativeEvaluation: { datasourceName: "claude" },
    telemetry: { comparison: { status: "failed" }, fallback: { details: { statsSource: "preflight" } } },
  });
  // The fallback must still have counted the blocks in the vault, not just reported a failed
  // comparison.
  expect(result?.fallbackStats?.totalBlocks).toBeGreaterThan(0);
});

it("tells of an import that can't be analysed, and begins nothing without a datastore or a change", async () => {
  const { analyse, events, publishCompletion } = await startFidelity();
  const completed = {
    importId: "import-1",
    vaultId: "vault-gone",
    datastoreId: "notes",
    datasourceName: "pdf",
    eventSequence: 1,
  };
  // No database is found for this vault, and the error thrown for that must come out as an event
  // that names it.
  expect(await analyse(completed)).toMatchObject({ error: expect.stringContaining("vault-gone") });
  // Forgets the events of the failure, so that the final check sees only what the three payloads
  // below cause.
  events.length = 0;
  publishCompletion({ ...completed, datastoreId: "" });
  publishCompletion({ ...completed, eventSequence: undefined });
  publishCompletion({ importId: 7 });
  await Promise.resolve();
  expect(events).toEqual([]);
});

it("lets go of a vault that is to be deleted", WHILE_THREADS_RUN, async () => {
  const { analyse, connectionManager, events, import: importNotes } = await startFidelity();
  const completed = await importNotes("markdown", NOTES);
  const analysed = analyse(completed);
  // Waits for the first event, which is published before the pipeline runs, so that the closing
  // hits an analysis already begun.
  await vi.waitUntil(() => events.length > 0);
  await connectionManager.closeConnection(`${VAULT}.db`);
  // The analysis has to end with an error by itself; if it held on to the vault, this would wait
  // until the timeout.
  expect(await analysed).toMatchObject({ error: expect.stringContaining("closed") });
});

it("shows the AI no report on a datastore that is closed to it", WHILE_THREADS_RUN, async () => {
  const { actions, analyse, import: importNotes, user, vault } = await startFidelity();
  const completed = await importNotes("markdown", NOTES);
  await analyse(completed);
  const query = { vaultId: VAULT, operationCorrelationId: "import-1" };
  // Gives the grade, the text of an error, or undefined when the action succeeds with an empty
  // result. The checks for undefined below therefore also show that the refusal isn't told as an
  // error.
  const report = async (surface: "in-app" | "mcp", context = user) => {
    const answer = await actions.invoke("import.getFidelityReport", query, context, { surface });
    return answer.success ? (answer.data as FidelityResultsAnswer).result?.overallGrade : answer.error;
  };
  expect(await report("mcp")).toBe("A");
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  // Denying the AI doesn't touch the user, who still gets the grade in the application.
  expect(await report("in-app")).toBe("A");
  expect(await report("mcp")).toBeUndefined();
  // Here the surface is that of the user but the context that of an agent: the context alone is
  // enough to withhold the report.
  expect(await report("in-app", agentContext("trusted", VAULT))).toBeUndefined();
});
