/*
 * Streams the recorded losses from the export's temporary database into a CSV file, which reaches
 * its final name through a temporary one. Without losses no file is written.
 */
import { createWriteStream } from "node:fs";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { stringify } from "csv-stringify";
import { replaceThroughTemporary } from "../../../filesystem/atomic/replace-through-temporary.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { LossRecord } from "../working-database/rows.ts";

const LOSS_REPORT_FILENAME = "_loss_report.csv";

/**
 * The order here is the order of the columns. Only `description` differs from the key it is read
 * from.
 */
const COLUMNS: readonly { readonly header: string; readonly key: keyof LossRecord }[] = [
  { header: "loss_id", key: "loss_id" },
  { header: "block_id", key: "block_id" },
  { header: "reference_id", key: "reference_id" },
  { header: "loss_type", key: "loss_type" },
  { header: "loss_category", key: "loss_category" },
  { header: "description", key: "loss_description" },
  { header: "is_recoverable", key: "is_recoverable" },
  { header: "recovery_method", key: "recovery_method" },
];

/** Lists what the exported files lack of what the vault has, if anything. */
export async function writeLossReport(
  { fsApi, logger, tempDb }: ExportStageContext,
  folder: string,
): Promise<void> {
  const losses = tempDb.countLosses();
  if (losses === 0) return;
  const path = fsApi.join(folder, LOSS_REPORT_FILENAME);
  fsApi.validateWritable(path);
  await replaceThroughTemporary(fsApi.toPhysicalPath(path), {
    // `pipeline` settles when the file is written or a stream has failed, so the temporary file
    // isn't taken for complete too early. The cast writes "true" and "false", where the CSV
    // library would put "1" and nothing.
    create: (temporary) =>
      pipeline(
        Readable.from(tempDb.getLossReport()),
        stringify({ header: true, columns: [...COLUMNS], cast: { boolean: String } }),
        createWriteStream(temporary),
      ),
  });
  logger.debug("Wrote loss report", { path, losses });
}
