import { stringifyCsvSync } from "../../../features/import-v2/shared/csv.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import type { TransformedTreeRow } from "../working-database/rows.ts";
import { readTree } from "./exported-tree.ts";
import {
  FLATTENED_CSV_COLUMNS,
  RAW_CSV_COLUMNS,
  toFlattenedCsvRow,
  toRawCsvRow,
} from "./formats/csv-rows.ts";
import { RenderedTrees } from "./rendered-trees.ts";
import { TextFile } from "./text-file.ts";

const FILENAME = "blocks.csv";
const ROWS_AT_ONCE = 500;

/** All blocks of all trees in one table. */
export async function renderSingleFileCsv(
  context: ExportStageContext,
  rootIds: readonly number[],
): Promise<FormatRenderingResult> {
  const trees = new RenderedTrees(context, rootIds.length);
  const firstRoot = rootIds[0]!;
  let recordCount = 0;
  try {
    const file = new TextFile(trees.pathOf(FILENAME));
    try {
      const writeRows = createRowWriter(context, file);
      for (const rootId of rootIds) {
        context.cancellationToken.throwIfCancelled();
        const stored = { rootId, rows: context.tempDb.iterateTreeWithTransformations(rootId) };
        const tree = readTree(context, stored, ({ rows }) => writeRows(rows));
        if (!tree) continue;
        recordCount += tree.blockCount;
        trees.addTree("Streamed", "trees to CSV");
      }
      file.end();
    } finally {
      file.close();
    }
    await trees.queue(firstRoot, FILENAME, recordCount);
    await context.tempDb.markTreeCompleted(firstRoot, file.size);
    trees.addFile(FILENAME, file.size);
  } catch (error) {
    context.cancellationToken.throwIfCancelled();
    trees.removeFile(FILENAME);
    const message = messageOf(error);
    await trees.queue(firstRoot, FILENAME, recordCount);
    await context.tempDb.markTreeFailed(firstRoot, message);
    const details = { rootId: firstRoot, filename: FILENAME };
    trees.warn("TREE_RENDER_FAILED", `Failed to render CSV: ${message}`, details);
  }
  return trees.result;
}

function createRowWriter(context: ExportStageContext, file: TextFile) {
  const { input } = context;
  const isRaw = input.options.csvVariant === "raw";
  const columns = isRaw ? RAW_CSV_COLUMNS : FLATTENED_CSV_COLUMNS;
  const toRecord = isRaw ? toRawCsvRow : toFlattenedCsvRow;
  const { sourceFormat: datasource } = context.require("sourceSelection");
  const source = { datasource, datastoreGuid: input.datastoreId };
  file.write(stringifyCsvSync([], columns));
  return (rows: Iterable<TransformedTreeRow>) => {
    let records: object[] = [];
    const write = () => {
      file.write(stringifyCsvSync(records, columns, { header: false }));
      records = [];
    };
    for (const row of rows) {
      records.push(toRecord(row, source));
      if (records.length >= ROWS_AT_ONCE) write();
    }
    write();
  };
}
