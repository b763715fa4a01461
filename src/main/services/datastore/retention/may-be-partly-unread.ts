import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { EvaluationReportSchema } from "../../../../../shared/imports/evaluation-report.ts";
import { eventPackageDir } from "../../../features/import-v2/packages/event-folders.ts";
import { EVALUATION_REPORT_FILENAME } from "../../../features/import-v2/packages/event-package.ts";
import { parseRecord } from "../../../libs/parse-record.ts";

const ReportSchema = EvaluationReportSchema.pick({ fidelity: true, importerWarnings: true });

/**
 * Whether an import may have kept texts because it could not read its source, as far as a package tells that was written
 * before its statistics did. Its report counts all warnings, but names only the importer's.
 */
export async function mayBePartlyUnread(datastoreDir: string, sequence: number): Promise<boolean> {
  const path = join(eventPackageDir(datastoreDir, sequence), EVALUATION_REPORT_FILENAME);
  const text = await readFile(path, "utf8").catch(() => undefined);
  const { fidelity, importerWarnings } = ReportSchema.safeParse(parseRecord(text)).data ?? {};
  if (!fidelity) return true;
  // Where reports didn't name any, imports didn't keep such texts either.
  if (!importerWarnings) return false;
  const { declared, resolved } = fidelity.resourceResolution;
  const namedCount = importerWarnings.reduce((sum, { count }) => sum + count, 0);
  return fidelity.warningCount > namedCount + declared - resolved;
}
