/*
 * Reads the evaluation report from the package of an import's event and checks it against its
 * schema. Every failure ends in null, so an analysis goes on without the report.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import {
  type EvaluationReport,
  EvaluationReportSchema,
} from "../../../../../shared/imports/evaluation-report.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { buildEvaluationReportPath } from "../../../filesystem/paths/event-package-paths.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ImportPlace } from "./resolve-source-file-paths.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.features.fidelity-analysis");

/** What the import has written about itself. */
export async function loadEvaluationReport({
  vaultId,
  vaultPath,
  datastoreGuid,
  eventSequence,
}: ImportPlace): Promise<EvaluationReport | null> {
  // Without a sequence there is no telling which event's package to look in.
  if (eventSequence === null || !vaultPath) return null;
  const path = join(vaultPath, buildEvaluationReportPath(datastoreGuid, eventSequence));
  // A report that isn't there is no fault and is not logged, unlike one that can't be read or
  // doesn't fit.
  if (!existsSync(path)) return null;
  const place = { vaultId, datastoreGuid, eventSequence };
  try {
    const { data, error } = EvaluationReportSchema.safeParse(JSON.parse(await readFile(path, "utf8")));
    if (data) return data;
    logger.warn("Invalid evaluation report schema", { ...place, error: z.prettifyError(error) });
  } catch (error) {
    // Unreadable files and broken JSON both end up here, since reading and parsing share the try.
    const details = { ...place, error: messageOf(error) };
    logger.warn("Failed to load evaluation report for native quality", details);
  }
  return null;
}
