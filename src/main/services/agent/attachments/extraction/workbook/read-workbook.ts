import { buffer } from "node:stream/consumers";
import { ZipArchive } from "archiver";
import readSheets from "read-excel-file/node";
import { NoTextError } from "../no-text-error.ts";
import { readPackageParts } from "../read-package-parts.ts";
import { completeCells } from "./complete-cells.ts";
import { showLeadingZeros } from "./show-leading-zeros.ts";
import { writeCell, writeNumber } from "./write-cell.ts";

const PARTS = /^xl\/(?:_rels\/|worksheets\/)?[^/]+\.(?:xml|rels)$/;

/** Each row of a workbook is a line, below the name of its sheet. */
export async function readWorkbook(bytes: Buffer, fileName: string): Promise<string> {
  const parts = await readPackageParts(bytes, PARTS);
  // The library would believe whatever an archive says of its sizes, so it gets one of our own.
  const archive = new ZipArchive({ store: true });
  const styles = parts.find(({ name }) => name === "xl/styles.xml")?.xml ?? "";
  for (const { name, xml } of parts) {
    archive.append(showLeadingZeros(completeCells(xml), styles), { name });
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
