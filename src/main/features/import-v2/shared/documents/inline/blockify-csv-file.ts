import { decodeText } from "../../../../../../../shared/decode-text.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { PLAIN_TEXT_DATASOURCE } from "../../../parsing/text-datasource.ts";
import { DocumentShapes } from "../../vocabulary/shapes.ts";
import { type BlockifierInput, type BlockifierResult, MAX_CSV_ROWS } from "./inline-blockifier.ts";
import { readTable, type Table } from "./read-table.ts";

interface Column {
  readonly index: number;
  /** "" when it has none. */
  readonly name: string;
  /** The same name may stand above several columns. */
  readonly key: string;
}

interface Cell extends Column {
  readonly value: string;
}

const NOTHING: BlockifierResult = { blocks: [], resources: [] };
const EMPTY: Table = { columns: [], rows: [] };
/** Longer numbers, such as those of phones, are names like others. */
const MAX_NUMBER = 2 ** 32 - 2;

/** Each row becomes a block that names its columns. */
export async function blockifyCsvFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, parentSourceUid, ctime, mtime, caps } = input;
  const text = decodeText(await caps.readBytes(absolutePath));
  const table = text.trim() === "" ? EMPTY : tryToRead(text);
  if (!table) return { ...NOTHING, stats: { parseError: 1 } };
  const { rows } = table;
  const rowCount = rows.length;
  if (rowCount === 0) return NOTHING;
  if (rowCount > MAX_CSV_ROWS) return { ...NOTHING, stats: { skippedTooManyRows: 1, rowCount } };
  const columns = describeColumns(table);
  const blocks = rows.map((row, index): PluginBlockOutput => {
    const cells = nameCells(row, columns);
    return {
      source_uid: `${parentSourceUid}::row:${index}`,
      content: formatCsvRowContent(cells),
      ctime,
      mtime,
      structure_type: "sequence",
      is_boundary: false,
      is_entry: false,
      container: parentSourceUid,
      sequence: index,
      metadata: {
        shape: DocumentShapes.container.tableRow(),
        processed_data: {
          parserDatasource: PLAIN_TEXT_DATASOURCE,
          blockType: "csv-row",
          row: Object.fromEntries(cells.map(({ key, value }) => [key, value])),
        },
      },
    };
  });
  return { blocks, resources: [], stats: { rowCount } };
}

function tryToRead(text: string): Table | undefined {
  try {
    return readTable(text);
  } catch {
    return undefined;
  }
}

/** Those that are called by numbers, such as years, come first. */
function describeColumns({ columns, rows }: Table): readonly Column[] {
  const count = rows.reduce((most, { length }) => Math.max(most, length), 0);
  const all = Array.from({ length: count }, (_, index) => {
    const name = columns[index] ?? "";
    const isOwn = name !== "" && columns.indexOf(name) === index;
    return { index, name, key: isOwn ? name : `${name} (${index + 1})`.trimStart() };
  });
  const numbered = all.filter(({ name }) => isNumber(name));
  const others = all.filter(({ name }) => !isNumber(name));
  return [...numbered.sort((one, other) => Number(one.name) - Number(other.name)), ...others];
}

const isNumber = (name: string): boolean => /^(?:0|[1-9]\d*)$/.test(name) && Number(name) <= MAX_NUMBER;

function nameCells(row: readonly string[], columns: readonly Column[]): readonly Cell[] {
  // Spreadsheets fill lines up to the longest one.
  const end = row.findLastIndex((value) => value !== "");
  return columns
    .filter(({ index, name }) => index <= end || (name !== "" && index < row.length))
    .map((column) => ({ ...column, value: row[column.index]! }));
}

const formatCsvRowContent = (cells: readonly Cell[]): string =>
  cells.map(({ name, value }) => (name === "" ? value : `${name}: ${value}`)).join(" | ");
