/*
 * Runs the store of fidelity results on a vault database and checks which result a query gets
 * after imports, rewinds, reparses, updates and deletions. Tests call openResults for a vault with
 * one datastore, "mails", store variations of RESULT and read them back through
 * getFidelityResults. States that the store itself doesn't produce are made by SQL on
 * import_quality or by added event rows. The sequences given to persistResult have to fit those
 * event rows, since the store compares the two.
 */
import { SqliteError } from "better-sqlite3";
import { expect, it, vi } from "vitest";
import type { FidelityAnalysisResult } from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import type { NativeEvaluationResult } from "../../../../../shared/fidelity/native-evaluation.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { markPackageOwed, settleOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { FidelityResults } from "./fidelity-results.ts";

// With spy the module keeps its real behaviour, and a single test can still make one call fail.
vi.mock(import("../../../database/write-without-stalling.ts"), { spy: true });

const VAULT = "vault-1a";
/**
 * Its grade B differs from the A of RESULT, which shows the tests which of the two was read.
 */
const GRADED: NativeEvaluationResult = {
  schemaVersion: "1.0.0",
  evaluatorId: "mbox-native-quality",
  evaluatorVersion: "1.0.0",
  evaluatorActivation: "graduated",
  datasourceName: "mbox",
  operationCorrelationId: "import-1",
  importId: "import-1",
  datastoreGuid: "mails",
  eventSequence: 1,
  eventPackagePath: null,
  pluginVersion: null,
  reportSchemaVersion: null,
  grade: "B",
  verdict: "minor_issues",
  summary: "",
  categoryResults: [],
  caveats: [],
  evidenceRefs: [],
};
const RESULT: FidelityAnalysisResult = {
  analysisType: "full",
  generatedAt: "2026-01-01",
  pluginId: "mbox",
  importId: "import-1",
  datastoreGuid: "mails",
  dimensions: null,
  aggregate: null,
  overallGrade: "A",
  categoryResults: null,
  fileResults: null,
  fallbackStats: null,
};

/**
 * The datastore row has to be there, since a result is inserted only where its datastore is found.
 * The vault is returned too, for changes made past the store.
 */
async function openResults() {
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  addRow(vault, "datastore", { guid: "mails", datasource: addRow(vault, "datasource", {}) });
  const logger = { debug() {}, info() {}, warn() {}, error() {} } as never;
  return { results: new FidelityResults(dbInfra.connectionManager, logger), vault };
}

it("finds the result of an import, or the newest of a datastore", async () => {
  const { results, vault } = await openResults();
  // Asks with the id that lacks its prefix, unless the query brings a vaultId of its own, which
  // the spread puts in its place.
  const read = (query: object) => results.getFidelityResults({ vaultId: "1a", ...query }).result?.importId;
  await results.persistResult(VAULT, RESULT, ["late"], 1);
  await results.persistResult("1a", { ...RESULT, importId: "import-2" }, [], 3);
  // From here on the two rows differ in the form of their vault id, and both have to be found.
  vault.run("UPDATE import_quality SET vault_id = '1a' WHERE correlation_id = 'import-1'");
  expect(read({ datastoreGuid: "mails" })).toBe("import-2");
  expect(read({ operationCorrelationId: "import-1" })).toBe("import-1");
  // The row is found by its import and then turned down, because it belongs to "mails".
  expect(read({ operationCorrelationId: "import-1", datastoreGuid: "notes" })).toBeUndefined();
  expect(read({ operationCorrelationId: "import-1", eventSequence: 2 })).toBeUndefined();
  // A row without a sequence can't contradict the one asked for, so the same question that failed
  // for import-1 succeeds here.
  vault.run("UPDATE import_quality SET event_sequence = NULL WHERE correlation_id = 'import-2'");
  expect(read({ operationCorrelationId: "import-2", eventSequence: 2 })).toBe("import-2");
  expect(read({})).toBeUndefined();
  expect(read({ vaultId: "vault-gone", datastoreGuid: "mails" })).toBeUndefined();
  expect(await results.persistResult("vault-gone", RESULT, [], 1)).toBe(false);
});

it("tells of a source that has gone back what was found out about the import to which it went", async () => {
  const { results, vault } = await openResults();
  const read = () => results.getFidelityResults({ vaultId: VAULT, datastoreGuid: "mails" }).result?.importId;
  for (const sequence of [1, 2, 3]) {
    await results.persistResult(VAULT, { ...RESULT, importId: `import-${sequence}` }, [], sequence);
  }
  // The source tip is the sequence just before the rewind, so a rewind at 4 has the tip 3.
  const goBack = (event_sequence: number, target_sequence: number) => {
    const event_id = addRow(vault, "event", { guid: `rewind-${event_sequence}` });
    const sequences = { event_sequence, target_sequence, source_tip_sequence: event_sequence - 1 };
    addRow(vault, "event_rewind", { event_id, datastore_guid: "mails", ...sequences });
  };
  // Takes back what lies between 1 and 4, so the results of 2 and 3 are passed over although they
  // are newer.
  goBack(4, 1);
  expect(read()).toBe("import-1");
  // This goes back to a time before the rewind at 4, which therefore no longer counts. Otherwise 2
  // would still lie between 1 and 4 and be left out, while 3 is now left out by the range from 2
  // to 5.
  goBack(5, 2);
  expect(read()).toBe("import-2");
  // A sequence after the last rewind lies in no range that was taken back.
  await results.persistResult(VAULT, { ...RESULT, importId: "import-6" }, [], 6);
  expect(read()).toBe("import-6");
});

it("looks past what earlier versions said of runs without a source, and drops it with the next result", async () => {
  const { results, vault } = await openResults();
  const read = () => results.getFidelityResults({ vaultId: VAULT, datastoreGuid: "mails" }).result?.importId;
  const persist = (importId: string, eventSequence: number | null) =>
    results.persistResult(VAULT, { ...RESULT, importId }, [], eventSequence);
  // With no other result at hand, one without a sequence is still told: such rows are sorted last,
  // not left out.
  await persist("unchanged", null);
  expect(read()).toBe("unchanged");
  await persist("import-1", 1);
  await persist("reparse", 2);
  await persist("unchanged", null);
  // The event comes only now, because storing "unchanged" would otherwise have deleted the result
  // of the reparse as well. It turns that stored result into one without a source, which leaves
  // import-1 as the best answer.
  const event_id = addRow(vault, "event", { guid: "reparse" });
  addRow(vault, "event_reparse", { event_id, datastore_guid: "mails", event_sequence: 2 });
  expect(read()).toBe("import-1");
  await persist("import-2", 3);
  const ids = vault.all("SELECT correlation_id AS id FROM import_quality ORDER BY id");
  expect(ids).toEqual([{ id: "import-1" }, { id: "import-2" }]);
});

it.each([
  ["its own grade", RESULT, { overallGrade: "A" }],
  ["that of the importer's counts", { ...RESULT, nativeEvaluation: GRADED }, { overallGrade: "B" }],
  [
    "its own grade where those tell none",
    { ...RESULT, nativeEvaluation: { ...GRADED, grade: null } },
    { overallGrade: "A", nativeEvaluation: { grade: null } },
  ],
])("reads a result with %s", async (_, result, expected) => {
  const { results, vault } = await openResults();
  const read = () => results.getFidelityResults({ vaultId: VAULT, datastoreGuid: "mails" }).result;
  await results.persistResult(VAULT, result, [], 1);
  expect(read()).toMatchObject({ generatedAt: "2026-01-01", ...expected });
  // Older rows hold the result alone, and damaged ones nothing but their columns.
  vault.run("UPDATE import_quality SET raw_comparison_data = ?", JSON.stringify(RESULT));
  // A bare result is returned as it stands, so the grade is A even in the case whose column holds
  // B.
  expect(read()).toEqual(RESULT);
  vault.run("UPDATE import_quality SET raw_comparison_data = '{'");
  const { overallGrade } = expected;
  // The text can't be parsed, so the columns answer, and overall_grade has held the grade to tell
  // since the row was written.
  expect(read()).toMatchObject({ pluginId: "mbox", overallGrade, fallbackStats: null });
  // Now the columns fail to parse too, and the store turns that error into an answer without a
  // result.
  vault.run("UPDATE import_quality SET dimensional_scores = '{'");
  expect(read()).toBeNull();
});

it("waits for an import that keeps the vault busy for longer than any patience", async () => {
  const { results, vault } = await openResults();
  const gate = getVaultCommitGate();
  // The test holds the gate as a running import would, and only the first write fails, so the
  // second one really reaches the table.
  await gate.acquire(VAULT, "manual");
  vi.mocked(writeWithoutStalling).mockRejectedValueOnce(new SqliteError("locked", "SQLITE_BUSY"));
  const persisted = results.persistResult(VAULT, RESULT, [], 1);
  // Releasing the gate before the store has queued for it would not show that it waits.
  await vi.waitUntil(() => gate.waitingCount(VAULT) === 1);
  expect(vault.all("SELECT * FROM import_quality")).toEqual([]);
  gate.release(VAULT);
  expect(await persisted).toBe(true);
  expect(gate.isHeld(VAULT)).toBe(false);
});

it("keeps no result of an import whose source was updated meanwhile, or is being updated", async () => {
  const { results, vault } = await openResults();
  const datastoreId = vault.get<{ id: number }>("SELECT _id AS id FROM datastore")!.id;
  const event_id = addRow(vault, "event", { guid: "import-2" });
  const update = { importId: "import-2", refs: { eventId: event_id }, input: {}, getStageMetadata: () => {} };
  // The update owes its package but has no event yet, so only the owed run can tell that the
  // blocks may have changed.
  markPackageOwed(vault, datastoreId, update as never);
  expect(results.isJudgeable(VAULT, "mails", "import-1", 1)).toBe(false);
  expect(await results.persistResult(VAULT, RESULT, [], 1)).toBe(false);
  settleOwedPackage(vault, datastoreId, { isOlderOwed: false });
  // With the debt settled, the event at 2 is what refuses a result for 1. A result for 2 passes,
  // as only later events count.
  addRow(vault, "event_update", { event_id, datastore_guid: "mails", event_sequence: 2 });
  expect(await results.persistResult(VAULT, RESULT, [], 1)).toBe(false);
  expect(await results.persistResult(VAULT, RESULT, [], 2)).toBe(true);
});

it("keeps nothing of a source that was deleted while its import was analysed", async () => {
  const { results, vault } = await openResults();
  vault.run("DELETE FROM datastore");
  expect(await results.persistResult(VAULT, RESULT, [], 1)).toBe(false);
  expect(vault.all("SELECT * FROM import_quality")).toEqual([]);
});
