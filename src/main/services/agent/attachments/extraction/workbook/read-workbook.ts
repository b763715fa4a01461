import { buffer } from "node:stream/consumers";
import { ZipArchive } from "archiver";
import readSheets from "read-excel-file/node";
import { NoTextError } from "../no-text-error.ts";
import { readPackageParts } from "../read-package-parts.ts";
import { completeCells } from "./complete-cells.ts";
import { dropStyles } from "./drop-styles.ts";
import { placeCells } from "./place-cells.ts";
import { showLeadingZeros } from "./show-leading-zeros.ts";
import { writeCell, writeNumber } from "./write-cell.ts";

const PARTS = /^xl\/(?:_rels\/|worksheets\/)?[^/]+\.(?:xml|rels)$/;

/** Each row of a workbook is a line, below the name of its sheet. */
export async function readWorkbook(bytes: Buffer, fileName: string): Promise<string> {
  const parts = (await readPackageParts(bytes, PARTS)).map(({ name, xml }) => ({ name, xml: simplify(xml) }));
  // The library would believe whatever an archive says of its sizes, so it gets one of our own.
  const archive = new ZipArchive({ store: true });
  const styles = parts.find(({ xml }) => xml.includes("<cellXfs"))?.xml ?? "";
  for (const { name, xml } of parts) {
    const complete = completeCells(placeCells(xml));
    archive.append(dropStyles(showLeadingZeros(complete, styles), styles), { name });
  }
  const [packed] = await Promise.all([buffer(archive), archive.finalize()]);
  const sheets = parts.length > 0 ? await readSheets(packed, { parseNumber: writeNumber }) : [];
  // A sheet can be a mere chart.
  const tables = sheets.map(({ sheet, data }) => ({ sheet, rows: data ?? [] }));
  if (tables.every(({ rows }) => rows.length === 0)) {
    throw new NoTextError(`No extractable text found in ${fileName}`);
  }
  return tables
    .flatMap(({ sheet, rows }) => [`Sheet: ${sheet}`, ...rows.map((row) => row.map(writeCell).join(" | "))])
    .join("\n");
}

/** Programs also write `<x:c>` for `<c>`, and "true" for "1", which the library doesn't take for it. */
function simplify(xml: string): string {
  return xml.replace(/(<\/?)\w+:/g, "$1").replace('date1904="true"', 'date1904="1"');
}
