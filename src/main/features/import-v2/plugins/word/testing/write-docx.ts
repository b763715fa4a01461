/*
 * Builds small Word files for tests. The string helpers make pieces of XML that nest into one
 * another, `documentXml` wraps them in a root that binds their prefixes, and `writeDocx` zips the
 * result with further parts. Nothing is escaped on the way, so a text with "&" or "<" must come
 * escaped already.
 */
import { createWriteStream, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { finished } from "node:stream/promises";
import { ZipArchive } from "archiver";

type Parts = Readonly<Record<string, string | Uint8Array>>;

const RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

/** A Word file whose body is this XML, with further parts by their paths. */
export async function writeDocx(path: string, body: string, parts: Parts = {}): Promise<string> {
  // Later keys win, so a caller can replace the body by passing "word/document.xml" among the
  // parts.
  return writeZip(path, { "word/document.xml": documentXml(body), ...parts });
}

export async function writeZip(path: string, parts: Parts): Promise<string> {
  mkdirSync(dirname(path), { recursive: true });
  const archive = new ZipArchive();
  // `pipe` returns the stream it writes to, which is awaited below.
  const output = archive.pipe(createWriteStream(path));
  for (const [name, content] of Object.entries(parts)) {
    archive.append(typeof content === "string" ? content : Buffer.from(content), { name });
  }
  await archive.finalize();
  // The end of the archive isn't yet the end of the file: without this wait, a test could open one
  // that is cut short.
  await finished(output);
  return path;
}

export const documentXml = (body: string): string =>
  `<w:document xmlns:w="w" xmlns:r="r" xmlns:a="a" xmlns:wp="wp"><w:body>${body}</w:body></w:document>`;

/**
 * Without `preserve`, spaces at either end of the text could be lost.
 */
export const run = (text: string, properties = ""): string =>
  `<w:r><w:rPr>${properties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;

/**
 * Content that begins with "<" is taken as finished runs; other text, even an empty one, is
 * wrapped in a run of its own.
 */
export const paragraph = (content: string, properties = ""): string =>
  `<w:p><w:pPr>${properties}</w:pPr>${content.startsWith("<") ? content : run(content)}</w:p>`;

export const item = (text: string, listId: number, level = 0): string =>
  paragraph(text, `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${listId}"/></w:numPr>`);

export const table = (...rows: readonly (readonly string[])[]): string => {
  // Cells pass through `paragraph`, so they may be text or markup. `table(["", ""])` gives one row
  // with two empty cells.
  const cells = (row: readonly string[]) => row.map((cell) => `<w:tc>${paragraph(cell)}</w:tc>`).join("");
  return `<w:tbl>${rows.map((row) => `<w:tr>${cells(row)}</w:tr>`).join("")}</w:tbl>`;
};

/** With the id of its link, where it has one. */
export const picture = (relationshipId: string, linkId = ""): string => {
  const name = `<wp:docPr>${linkId && `<a:hlinkClick r:id="${linkId}"/>`}</wp:docPr>`;
  return `<w:r><w:drawing><wp:inline>${name}<a:blip r:embed="${relationshipId}"/></wp:inline></w:drawing></w:r>`;
};

/** The large letter with which the next paragraph begins. */
export const dropCap = (letter: string): string => paragraph(letter, '<w:framePr w:dropCap="drop"/>');

/** The targets by their ids; each kind is an ending of the type, such as "image". */
export const relationships = (
  targets: Readonly<Record<string, readonly [kind: string, target: string]>>,
): string => {
  // No `TargetMode` is written, so a web address must be known as external by its scheme alone.
  const all = Object.entries(targets).map(
    ([id, [kind, target]]) => `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${kind}" Target="${target}"/>`,
  );
  return `<Relationships>${all.join("")}</Relationships>`;
};

/** A picture of one pixel. */
export const PIXEL = Buffer.from("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7", "base64");
