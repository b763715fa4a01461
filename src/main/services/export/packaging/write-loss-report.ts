import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { stringify } from "csv-stringify";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { LossRecord } from "../working-database/rows.ts";

const LOSS_REPORT_FILENAME = "_loss_report.csv";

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

export async function writeLossReport(context: ExportStageContext, losses: number): Promise<void> {
  const { fsApi, logger, outputDir, tempDb } = context;
  const path = fsApi.join(outputDir, LOSS_REPORT_FILENAME);
  await pipeline(
    Readable.from(tempDb.getLossReport()),
    stringify({ header: true, columns: [...COLUMNS], cast: { boolean: String } }),
    fsApi.createWriteStream(path, { encoding: "utf8" }),
  );
  logger.debug("Wrote loss report", { path, losses });
}
