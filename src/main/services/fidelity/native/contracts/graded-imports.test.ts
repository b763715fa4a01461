import { join } from "node:path";
import { expect, it } from "vitest";
import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import {
  createTestVault,
  importInThread,
} from "../../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { readNativeCounters } from "../../counters/read-native-counters.ts";
import { loadEvaluationReport } from "../../pipeline/load-evaluation-report.ts";
import { evaluateNativeImportQuality } from "../evaluate-native-import-quality.ts";
import { type Datasource, SINGLE_FILES, SOURCES } from "./testing/sources.ts";

/** Imports the source as a user would. What is done to the vault afterwards is what got lost. */
async function gradeImport(datasourceName: Datasource, lose: (db: WorkerDbClient["db"]) => void = () => {}) {
  const { client, ...vault } = await createTestVault();
  const folder = join(vault.folder, "source");
  await SOURCES[datasourceName](folder);
  const path = join(folder, SINGLE_FILES[datasourceName] ?? "");
  const imported = await importInThread({ client, ...vault }, datasourceName, path);
  const { eventSequence = null, eventPackagePath = null } = imported;
  const place = { datastoreGuid: imported.datastoreGuid!, eventSequence, vaultId: "vault-1" };
  lose(client.db);
  return evaluateNativeImportQuality(
    {
      ...{ ...place, datasourceName, eventPackagePath, sourceFilePath: path, correlationId: "import" },
      evaluationReport: await loadEvaluationReport({ ...place, vaultPath: vault.folder }),
    },
    { buildNativeCounters: (guid) => readNativeCounters(client.db.raw, guid) },
    [],
    null,
  );
}

it.each(Object.keys(SOURCES) as Datasource[])("gives a faultless import of %s an A", async (datasource) => {
  const { grade, categoryResults, caveats } = await gradeImport(datasource);
  const judged = categoryResults.filter(({ status }) => status !== "unsupported");
  // Nothing is proved by what the source doesn't have.
  expect(judged.filter(({ sourceCount }) => !sourceCount).map(({ categoryId }) => categoryId)).toEqual([]);
  expect([grade, caveats]).toEqual(["A", []]);
});
