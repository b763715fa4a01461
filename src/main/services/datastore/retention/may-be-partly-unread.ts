import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { EvaluationReportSchema } from "../../../../../shared/imports/evaluation-report.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { eventPackageDir } from "../../../features/import-v2/packages/event-folders.ts";
import { EVALUATION_REPORT_FILENAME } from "../../../features/import-v2/packages/event-package.ts";

const ReportSchema = EvaluationReportSchema.pick({ fidelity: true, importerWarnings: true }).extend({
  memoryTelemetry: z.object({ thresholdCounts: z.record(z.string(), z.number()) }).nullable(),
});

/**
 * Whether an import may have kept texts because it could not read its source, as far as a package tells that was written
 * before its statistics did: its report counts all warnings, and hardly any but this one is missing among what it names.
 */
export async function mayBePartlyUnread(datastoreDir: string, sequence: number): Promise<boolean> {
  const path = join(eventPackageDir(datastoreDir, sequence), EVALUATION_REPORT_FILENAME);
  const text = await readFile(path, "utf8").catch(() => undefined);
  const { fidelity, importerWarnings, memoryTelemetry } =
    ReportSchema.safeParse(parseRecord(text)).data ?? {};
  if (!fidelity) return true;
  // Where reports didn't name any, imports didn't keep such texts either.
  if (!importerWarnings) return false;
  const { duplicateResolution, resourceResolution, warningCount } = fidelity;
  const ofMemory = memoryTelemetry?.thresholdCounts ?? {};
  const named = [
    ...importerWarnings.filter(({ code }) => !(code in ofMemory)).map(({ count }) => count),
    ...Object.values(ofMemory),
    resourceResolution.declared - resourceResolution.resolved,
    duplicateResolution.found > 0 ? 1 : 0,
  ];
  return warningCount > named.reduce((sum, count) => sum + count, 0);
}
