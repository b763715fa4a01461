import { z } from "zod";
import {
  type EvaluationReport,
  EvaluationReportSchema,
} from "../../../../../shared/imports/evaluation-report.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  buildDatastoreUri,
  buildEvaluationReportPath,
} from "../../../filesystem/paths/event-package-paths.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import type { WorkerFiles } from "../../../filesystem/worker/worker-files.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { parseRecord } from "../../../libs/parse-record.ts";

type Files = Pick<WorkerFiles, "exists" | "readFile" | "readdir">;

const log = OTelLoggerFactory.getLogger("kestrune.services.datastore");

/** What an import has written about itself, by default the newest one. Null where there is nothing that can be read. */
export async function readEvaluationReport(
  fsApi: Files,
  vaultId: string,
  datastoreGuid: string,
  eventSequence: number | null | undefined,
): Promise<EvaluationReport | null> {
  const sequence = eventSequence ?? (await findNewestEvent(fsApi, vaultId, datastoreGuid));
  if (sequence === undefined) return null;
  const path = buildVaultUri(vaultId, buildEvaluationReportPath(datastoreGuid, sequence));
  if (!(await fsApi.exists(path))) return null;
  const record = parseRecord(await fsApi.readFile(path));
  if (!record) {
    log.warn("[DatastoreSubsystem] Invalid JSON in evaluation report", { path });
    return null;
  }
  const { success, data, error } = EvaluationReportSchema.safeParse(record);
  if (success) return data;
  const details = { path, error: z.prettifyError(error) };
  log.warn("[DatastoreSubsystem] Evaluation report failed schema validation", details);
  return null;
}

async function findNewestEvent(fsApi: Files, vaultId: string, datastoreGuid: string) {
  const events = `${buildDatastoreUri(vaultId, datastoreGuid)}/events`;
  try {
    const sequences = (await fsApi.readdir(events)).map((name) => Number.parseInt(name, 10));
    return sequences.filter((sequence) => !Number.isNaN(sequence)).toSorted((one, other) => other - one)[0];
  } catch (error) {
    log.debug("[DatastoreSubsystem] Could not list events directory", { events, error: messageOf(error) });
    return undefined;
  }
}
