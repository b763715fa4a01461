import { expect, it } from "vitest";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import {
  EVALUATION_REPORT_SCHEMA_VERSION,
  type EvaluationReport,
} from "../../../../../shared/imports/evaluation-report.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { tempFileSystem } from "../../../filesystem/api/testing/temp-file-system.ts";
import { startDatastores, VAULT } from "../testing/start-datastores.ts";

const report = (importId: string): EvaluationReport => ({
  schemaVersion: EVALUATION_REPORT_SCHEMA_VERSION,
  generatedAt: "2026-01-01T00:00:00.000Z",
  importId,
  datastoreGuid: "mail",
  datasourceName: "mbox",
  importType: "import",
  contentProfile: null,
  fidelity: null,
  sourceCoverage: null,
  activity: null,
  timing: null,
  memoryTelemetry: null,
  resourceDiff: null,
  pluginEvaluation: { mbox: { totalEmails: 3 } },
  collectionWarnings: [],
});

it("tells what an import made of its source, the newest one unless told otherwise", async () => {
  const { ask } = await startDatastores();
  const events = `${VAULT}/datastores/mail/events`;
  const { infrastructure } = tempFileSystem({
    [`${events}/2/evaluation-report.json`]: JSON.stringify(report("second")),
    [`${events}/10/evaluation-report.json`]: JSON.stringify(report("tenth")),
    [`${events}/3/evaluation-report.json`]: "{",
    [`${events}/4/evaluation-report.json`]: JSON.stringify({ ...report("fourth"), importId: 4 }),
    [`${events}/11.tmp/evaluation-report.json`]: "still being written",
  });
  const container = DIContainer.getInstance();
  container.rebind(ServiceTokens.FileSystemInfra, infrastructure as never, { type: "singleton" });
  const read = (eventSequence: number | null, datastoreGuid = "mail") =>
    ask(DatastoreIpcChannel.GET_EVALUATION_REPORT, { datastoreGuid, eventSequence });

  expect(await read(null)).toEqual({ report: report("tenth") });
  expect(await read(2)).toEqual({ report: report("second") });
  for (const unreadable of [3, 4, 5]) expect(await read(unreadable)).toEqual({ report: null });
  expect(await read(null, "letters")).toEqual({ report: null });
});
