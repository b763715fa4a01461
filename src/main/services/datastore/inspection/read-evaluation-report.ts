import { z } from "zod";
import {
  type EvaluationReport,
  EvaluationReportSchema,
} from "../../../../../shared/imports/evaluation-report.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import {
  buildDatastoreUri,
  buildEvaluationReportPath,
} from "../../../filesystem/paths/event-package-paths.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { parseRecord } from "../../../libs/parse-record.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { findService } from "../find-service.ts";
import { findHighestEventNumber } from "../packages/find-highest-event-number.ts";
import type { GetEvaluationReportRequest } from "./event-package-records.ts";

/** What an import has written about itself. Null where there is nothing that can be read. */
export async function readEvaluationReport(
  request: GetEvaluationReportRequest,
  { contextService, logger }: DatastoreServices,
): Promise<EvaluationReport | null> {
  logger.debug("[DatastoreSubsystem] Evaluation report request", { ...request });
  const fileSystem = findService(ServiceTokens.FileSystemInfra);
  if (!contextService || !fileSystem) {
    logger.warn("[DatastoreSubsystem] Context service not available for evaluation report");
    return null;
  }
  try {
    const context = await contextService.getActiveUserContext();
    if (context) return await readReport(request, new FileSystemAPI(context, fileSystem), logger);
    logger.warn("[DatastoreSubsystem] No active user context for evaluation report");
  } catch (error) {
    const details = { ...request, error: messageOf(error) };
    logger.warn("[DatastoreSubsystem] Failed to read evaluation report", details);
  }
  return null;
}

async function readReport(
  { vaultId, datastoreGuid, eventSequence }: GetEvaluationReportRequest,
  files: FileSystemAPI,
  logger: NamedLogger,
): Promise<EvaluationReport | null> {
  const vault = vaultDatabaseName(vaultId);
  const events = `${buildDatastoreUri(vault, datastoreGuid)}/events`;
  const sequence = eventSequence ?? (await findHighestEventNumber(files, events, datastoreGuid, logger));
  if (sequence === null) return null;
  const path = buildVaultUri(vault, buildEvaluationReportPath(datastoreGuid, sequence));
  if (!(await files.exists(path))) return null;
  const record = parseRecord(await files.readFile(path));
  if (!record) {
    logger.warn("[DatastoreSubsystem] Invalid JSON in evaluation report", { path });
    return null;
  }
  const { success, data, error } = EvaluationReportSchema.safeParse(record);
  if (success) return data;
  const details = { path, error: z.prettifyError(error) };
  logger.warn("[DatastoreSubsystem] Evaluation report failed schema validation", details);
  return null;
}
