/*
 * Resolves the chosen source to paths, scans them one after another and turns the counts into a
 * report. Having no paths leads to an unavailable report, and whatever is thrown on the way leads
 * to a failed one, so callers have to look at the status instead of catching errors.
 */
import type { PluginInput } from "../../../framework/plugin-context.ts";
import { scanFolderForEnexFiles } from "../enex/scan-folder-for-enex-files.ts";
import {
  buildFailedInventoryReport,
  buildInventoryReport,
  buildUnavailableSourceInventoryReport,
} from "./inventory-reports.ts";
import {
  type EnexInventoryCounts,
  type InventoryScanContext,
  scanEnexInventoryFile,
} from "./scan-enex-inventory-file.ts";
import { type SourceInventoryReport, SourceInventoryReportSchema } from "./source-inventory-report.ts";

type InventoryInput = Pick<PluginInput["importInput"], "source">;

/** Counts what chosen exports hold before anything is imported. It never fails, but says so. */
export async function scanSourceInventory(
  input: InventoryInput,
  context: InventoryScanContext,
): Promise<SourceInventoryReport> {
  const startedAt = performance.now();
  const inputType = input.source.type;
  const { maxBytesRead } = context.limits;
  // A function, so that the elapsed time is taken when a report is built and not at the start.
  const frame = () => ({ inputType, maxBytesRead, elapsedMs: Math.round(performance.now() - startedAt) });
  try {
    // Inside the try, so a cancellation also ends as a failed report.
    context.cancellationToken.throwIfCancelled();
    const paths = await resolveInventorySourceFiles(input, context);
    if (paths.length === 0) {
      return buildUnavailableSourceInventoryReport({
        generatedAt: new Date().toISOString(),
        datasourceName: "evernote",
        pluginId: "evernote",
        inputType,
        reason: "No ENEX files were available for source inventory scanning.",
      });
    }
    const files: EnexInventoryCounts[] = [];
    for (const path of paths) {
      context.cancellationToken.throwIfCancelled();
      files.push(await scanEnexInventoryFile(path, context));
    }
    // A report that does not fit the schema throws here and becomes a failed one; the counts are
    // then dropped.
    return SourceInventoryReportSchema.parse(buildInventoryReport(files, frame()));
  } catch {
    return buildFailedInventoryReport(frame());
  }
}

export async function resolveInventorySourceFiles(
  { source }: InventoryInput,
  { fsApi }: Pick<InventoryScanContext, "fsApi">,
): Promise<string[]> {
  // Paths are not checked here. A file that is missing shows up only when it is scanned.
  if (source.type === "file") return [source.path];
  if (source.type === "files") return source.files.map(({ path }) => path);
  return source.type === "directory" ? scanFolderForEnexFiles(source.path, fsApi) : [];
}
