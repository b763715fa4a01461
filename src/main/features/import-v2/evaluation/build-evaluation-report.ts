/*
 * Gathers the sections of an evaluation report from the temporary database, the pipeline context
 * and the import statistics. Measured sections go through one guard that turns an error into null
 * and a collection warning, so a failing section leaves the others intact. The importer's warnings
 * and the files left out are not guarded: an error there rejects the whole report.
 */
import {
  ActivitySummarySchema,
  type CollectionWarning,
  EVALUATION_REPORT_SCHEMA_VERSION,
  type EvaluationReport,
} from "../../../../../shared/imports/evaluation-report.ts";
import { countLeftOut } from "../../../../../shared/imports/left-out.ts";
import { summarizeMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { collectContentProfile } from "./collect-content-profile.ts";
import { collectFidelity } from "./collect-fidelity.ts";
import { collectImporterWarnings } from "./collect-importer-warnings.ts";
import { collectPluginEvaluation } from "./collect-plugin-evaluation.ts";
import { collectResourceDiff } from "./collect-resource-diff.ts";
import { collectSourceCoverage } from "./collect-source-coverage.ts";
import { collectTiming } from "./collect-timing.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** Tells what an import made of its source. A section that can't be measured is null. */
export async function buildEvaluationReport(input: EvaluationReportInput): Promise<EvaluationReport> {
  const { importId, datastoreGuid, datasourceName, importType, statistics, pipelineContext } = input;
  const collectionWarnings: CollectionWarning[] = [];
  // The await inside the try is what catches a rejected promise as well as a plain throw. A
  // measure may also return null itself, for something the import doesn't have, and that adds no
  // warning.
  const collect = async <Section>(section: string, measure: () => Section | Promise<Section>) => {
    try {
      return await measure();
    } catch (error) {
      collectionWarnings.push({ section, message: messageOf(error) });
      return null;
    }
  };
  // The awaits run in the order written, so one section has finished before the next one starts.
  return {
    schemaVersion: EVALUATION_REPORT_SCHEMA_VERSION,
    generatedAt: new Date().toISOString(),
    importId,
    datastoreGuid,
    datasourceName,
    importType,
    contentProfile: await collect("contentProfile", () => collectContentProfile(input)),
    fidelity: await collect("fidelity", () => collectFidelity(input)),
    sourceCoverage: await collect("sourceCoverage", () => collectSourceCoverage(input)),
    activity: await collect("activity", () => ActivitySummarySchema.parse(statistics.activity)),
    entries: statistics.entries,
    timing: await collect("timing", () => collectTiming(input)),
    memoryTelemetry: await collect("memoryTelemetry", () =>
      summarizeMemoryTelemetry(pipelineContext.memoryTelemetry),
    ),
    resourceDiff: await collect("resourceDiff", () => collectResourceDiff(input)),
    pluginEvaluation: await collect("pluginEvaluation", () => collectPluginEvaluation(input)),
    importerWarnings: collectImporterWarnings(input),
    leftOutFiles: countLeftOut(pipelineContext.leftOut),
    leftOut: pipelineContext.leftOut,
    collectionWarnings,
  };
}
