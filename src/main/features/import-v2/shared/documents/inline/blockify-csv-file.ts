import { decodeText } from "../../../../../../../shared/decode-text.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { type CsvRecord, parseCsvSync } from "../../csv.ts";
import { DocumentShapes } from "../../vocabulary/shapes.ts";
import { type BlockifierInput, type BlockifierResult, MAX_CSV_ROWS } from "./inline-blockifier.ts";

const NOTHING: BlockifierResult = { blocks: [], resources: [] };

/** Each row becomes a block that names its columns. */
export async function blockifyCsvFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, parentSourceUid, ctime, mtime, caps } = input;
  const text = decodeText(await caps.readBytes(absolutePath));
  const rows = text.trim() === "" ? [] : readRows(text);
  if (!rows) return { ...NOTHING, stats: { parseError: 1 } };
  const rowCount = rows.length;
  if (rowCount === 0) return NOTHING;
  if (rowCount > MAX_CSV_ROWS) return { ...NOTHING, stats: { skippedTooManyRows: 1, rowCount } };
  const blocks = rows.map(
    (row, index): PluginBlockOutput => ({
      source_uid: `${parentSourceUid}::row:${index}`,
      content: formatCsvRowContent(row),
      ctime,
      mtime,
      structure_type: "sequence",
      is_boundary: false,
      is_entry: false,
      container: parentSourceUid,
      sequence: index,
      metadata: {
        shape: DocumentShapes.container.tableRow(),
        processed_data: { parserDatasource: "markdown", blockType: "csv-row", row: { ...row } },
      },
    }),
  );
  return { blocks, resources: [], stats: { rowCount } };
}

function readRows(text: string): CsvRecord[] | undefined {
  try {
    return parseCsvSync(text, { relaxColumnCount: true });
  } catch {
    return undefined;
  }
}

function formatCsvRowContent(row: CsvRecord): string {
  return Object.entries(row)
    .map(([name, value]) => `${name}: ${value}`)
    .join(" | ");
}
