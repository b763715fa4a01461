import { OFFICE_TYPES, PDF } from "./document-types.ts";
import { extractPdfText } from "./extract-pdf-text.ts";
import { extractDocxText, extractPptxText, extractXlsxText } from "./office-text.ts";

export interface FileToExtract {
  readonly buffer: Uint8Array;
  readonly mimeType?: string | undefined;
  readonly fileName: string;
}

interface DocumentKind {
  readonly label: string;
  readonly mimeType: string;
  readonly extension: string;
  extract(bytes: Uint8Array, fileName: string): Promise<string>;
}

const DOCUMENT_KINDS: readonly DocumentKind[] = [
  { label: "PDF", mimeType: PDF, extension: ".pdf", extract: extractPdfText },
  { label: "DOCX", mimeType: OFFICE_TYPES.document, extension: ".docx", extract: extractDocxText },
  { label: "XLSX", mimeType: OFFICE_TYPES.workbook, extension: ".xlsx", extract: extractXlsxText },
  { label: "PPTX", mimeType: OFFICE_TYPES.presentation, extension: ".pptx", extract: extractPptxText },
];

const TEXT_EXTENSIONS = [".txt", ".md", ".csv", ".json"];

/** What a model can read of a file. Where that is nothing, the text says why, in brackets. */
export async function extractFileText({ buffer, mimeType = "", fileName }: FileToExtract): Promise<string> {
  const type = mimeType.toLowerCase();
  const name = fileName.toLowerCase();
  const kind = DOCUMENT_KINDS.find((known) => type === known.mimeType || name.endsWith(known.extension));
  if (!kind) {
    return isTextLike(type, name)
      ? new TextDecoder().decode(buffer)
      : `[Unsupported file type: ${type || name}]`;
  }
  try {
    return await kind.extract(buffer, fileName);
  } catch (error) {
    return `[Failed to extract ${kind.label} text from ${fileName}: ${error}]`;
  }
}

function isTextLike(mimeType: string, name: string): boolean {
  if (mimeType) return mimeType.startsWith("text/") || mimeType === "application/json";
  return TEXT_EXTENSIONS.some((extension) => name.endsWith(extension));
}
