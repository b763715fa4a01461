import { extractXmlText, type TextElements } from "./extract-xml-text.ts";
import { type PackagePart, readPackageParts } from "./read-package-parts.ts";

const DOCUMENT = "word/document.xml";
const SHARED_STRINGS = "xl/sharedStrings.xml";
const IN_DOCUMENTS: TextElements = { text: "w:t", line: "w:(?:p|br|cr)" };
const IN_SLIDES: TextElements = { text: "a:t", line: "a:(?:p|br)" };
// Some programs write the names of a workbook's elements with a prefix.
const IN_WORKBOOKS: TextElements = { text: "(?:\\w+:)?t", line: "(?:\\w+:)?(?:si|is|rPh)" };

export async function extractDocxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const [document] = await readPackageParts(bytes, (name) => name === DOCUMENT);
  return document ? extractXmlText(document.xml, IN_DOCUMENTS) : `[No document.xml found in ${fileName}]`;
}

/** The texts of the cells, without numbers. */
export async function extractXlsxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const isWorksheet = isXmlBelow("xl/worksheets/");
  const parts = await readPackageParts(bytes, (name) => name === SHARED_STRINGS || isWorksheet(name));
  const shared = parts.filter(({ name }) => name === SHARED_STRINGS);
  const worksheets = parts.filter(({ name }) => name !== SHARED_STRINGS);
  return joinTexts([...shared, ...worksheets], IN_WORKBOOKS) || noTextIn(fileName);
}

export async function extractPptxText(bytes: Uint8Array, fileName: string): Promise<string> {
  const slides = await readPackageParts(bytes, isXmlBelow("ppt/slides/slide"));
  if (slides.length === 0) return `[No slides found in ${fileName}]`;
  return joinTexts(slides, IN_SLIDES) || noTextIn(fileName);
}

const isXmlBelow = (beginning: string) => (name: string) =>
  name.startsWith(beginning) && name.endsWith(".xml");

function joinTexts(parts: readonly PackagePart[], elements: TextElements): string {
  return parts
    .map(({ xml }) => extractXmlText(xml, elements))
    .filter(Boolean)
    .join("\n");
}

const noTextIn = (fileName: string) => `[No extractable text found in ${fileName}]`;
