import { z } from "zod";
import {
  type EvaluationReport,
  EvaluationReportSchema,
} from "../../../../../shared/imports/evaluation-report.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  buildDatastoreUri,
  buildEvaluationReportPath,
  buildEventMetadataPath,
} from "../../../filesystem/paths/event-package-paths.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import type { WorkerFiles } from "../../../filesystem/worker/worker-files.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { StoredRewind } from "../retention/prune-link-inputs.ts";
import { isUndoneBy, traceReturns } from "../rewind/trace-returns.ts";
import type { GetEvaluationReportRequest } from "./event-package-records.ts";

type Files = Pick<WorkerFiles, "exists" | "readFile" | "readdir">;

const log = OTelLoggerFactory.getLogger("kestrune.services.datastore");

/**
 * What an import has written about itself, by default the newest one that the datastore's present state comes from. Null
 * where there is nothing that can be read.
 */
export async function readEvaluationReport(
  fsApi: Files,
  { vaultId, datastoreGuid, eventSequence }: GetEvaluationReportRequest,
  rewinds: readonly StoredRewind[],
): Promise<EvaluationReport | null> {
  const sequences =
    eventSequence == null
      ? selectLasting(await listEvents(fsApi, vaultId, datastoreGuid), rewinds)
      : [eventSequence];
  const known = new Set(rewinds.map((rewind) => rewind.eventSequence));
  for (const sequence of sequences) {
    const path = buildVaultUri(vaultId, buildEvaluationReportPath(datastoreGuid, sequence));
    if (await fsApi.exists(path)) return readReport(fsApi, path);
    // A vault that was rebuilt doesn't know which imports were taken back then.
    const metadataPath = buildVaultUri(vaultId, buildEventMetadataPath(datastoreGuid, sequence));
    if (!known.has(sequence) && (await isOfRewind(fsApi, metadataPath))) return null;
  }
  return null;
}

async function isOfRewind(fsApi: Files, metadataPath: string): Promise<boolean> {
  if (!(await fsApi.exists(metadataPath))) return false;
  return parseRecord(await fsApi.readFile(metadataPath))?.datasourceName === "rewind";
}

async function readReport(fsApi: Files, path: string): Promise<EvaluationReport | null> {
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

async function listEvents(fsApi: Files, vaultId: string, datastoreGuid: string): Promise<readonly number[]> {
  const events = `${buildDatastoreUri(vaultId, datastoreGuid)}/events`;
  try {
    const sequences = (await fsApi.readdir(events)).map((name) => Number.parseInt(name, 10));
    return sequences.filter((sequence) => !Number.isNaN(sequence));
  } catch (error) {
    log.debug("[DatastoreSubsystem] Could not list events directory", { events, error: messageOf(error) });
    return [];
  }
}

/** Of the events those that were not taken back, the newest first. */
function selectLasting(sequences: readonly number[], rewinds: readonly StoredRewind[]): readonly number[] {
  const newestFirst = sequences.toSorted((one, other) => other - one);
  const returns = traceReturns(rewinds, newestFirst[0] ?? 0);
  return newestFirst.filter((sequence) => !returns.some(isUndoneBy(sequence)));
}
