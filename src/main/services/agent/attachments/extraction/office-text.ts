import {
  findMainDocument,
  MAIN_DOCUMENT,
  ROOT_RELATIONSHIPS,
} from "../../../../features/import-v2/plugins/word/package/relationships.ts";
import { extractXmlText, type TextElements } from "./extract-xml-text.ts";
import { NoTextError } from "./no-text-error.ts";
import { type PackagePart, readPackageParts } from "./read-package-parts.ts";

const SHARED_STRINGS = "xl/sharedStrings.xml";
const IN_DOCUMENTS: TextElements = { text: "w:t", line: "w:(?:p|br|cr)" };
/** A large letter is a paragraph of its own, and its word goes on in the next one. */
const END_OF_DROP_CAP =
  /(<w:framePr\s[^<>]*w:dropCap="(?:drop|margin)"(?:(?!<\/w:p>|<w:framePr).)*)<\/w:p>\s*<w:p(?:\s[^<>]*)?>/gs;
const IN_SLIDES: TextElements = { text: "a:t", line: "a:(?:p|br)" };
// Some programs write the names of a workbook's elements with a prefix.
const IN_WORKBOOKS: TextElements = { text: "(?:\\w+:)?t", line: "(?:\\w+:)?(?:si|is|rPh)" };

export async function extractDocxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const read = async (path: string) => (await readPackageParts(bytes, (name) => name === path))[0]?.xml;
  const xml =
    (await read(MAIN_DOCUMENT)) ?? (await read(findMainDocument((await read(ROOT_RELATIONSHIPS)) ?? "")));
  // Workbooks and presentations that bear the wrong extension have a main part as well.
  if (!xml?.includes("<w:")) throw new NoTextError(`No document.xml found in ${fileName}`);
  return extractXmlText(xml.replace(END_OF_DROP_CAP, "$1"), IN_DOCUMENTS);
}

/** The texts of the cells, without numbers. */
export async function extractXlsxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const isWorksheet = isXmlBelow("xl/worksheets/");
  const parts = await readPackageParts(bytes, (name) => name === SHARED_STRINGS || isWorksheet(name));
  const shared = parts.filter(({ name }) => name === SHARED_STRINGS);
  const worksheets = parts.filter(({ name }) => name !== SHARED_STRINGS);
  return joinTexts([...shared, ...worksheets], IN_WORKBOOKS, fileName);
}

export async function extractPptxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const slides = await readPackageParts(bytes, isXmlBelow("ppt/slides/slide"));
  if (slides.length === 0) throw new NoTextError(`No slides found in ${fileName}`);
  return joinTexts(slides, IN_SLIDES, fileName);
}

const isXmlBelow = (beginning: string) => (name: string) =>
  name.startsWith(beginning) && name.endsWith(".xml");

function joinTexts(parts: readonly PackagePart[], elements: TextElements, fileName: string): string {
  const texts = parts.map(({ xml }) => extractXmlText(xml, elements)).filter(Boolean);
  if (texts.length === 0) throw new NoTextError(`No extractable text found in ${fileName}`);
  return texts.join("\n");
}
