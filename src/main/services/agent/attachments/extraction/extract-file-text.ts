import { decodeText } from "../../../../../../shared/decode-text.ts";
import { readFileSignature } from "../../../../features/import-v2/shared/read-file-signature.ts";
import { cutToBytes } from "../../../../libs/cut-to-bytes.ts";
import { OFFICE_TYPES, PDF } from "./document-types.ts";
import { type FileText, type FileToRead, missText } from "./file-text.ts";
import { NoTextError } from "./no-text-error.ts";

interface DocumentKind {
  readonly label: string;
  readonly mimeType: string;
  readonly extension: string;
  /** Most files are plain texts, which need no library. */
  load(): Promise<(bytes: Buffer, fileName: string) => Promise<string>>;
}

const DOCUMENT_KINDS: readonly DocumentKind[] = [
  {
    label: "PDF",
    mimeType: PDF,
    extension: ".pdf",
    load: async () => (await import("./read-pdf.ts")).readPdf,
  },
  {
    label: "DOCX",
    mimeType: OFFICE_TYPES.document,
    extension: ".docx",
    load: async () => (await import("./read-word.ts")).readWord,
  },
  {
    label: "XLSX",
    mimeType: OFFICE_TYPES.workbook,
    extension: ".xlsx",
    load: async () => (await import("./workbook/read-workbook.ts")).readWorkbook,
  },
  {
    label: "PPTX",
    mimeType: OFFICE_TYPES.presentation,
    extension: ".pptx",
    load: async () => (await import("./read-slides.ts")).readSlides,
  },
];

const TEXT_TYPE = /^(?:text\/|application\/(?:json|xml|yaml|javascript)$|.*\+(?:json|xml)$)/;

/** What can be read of a file. Only `readFileText` calls this, in its thread. */
export async function extractFileText(file: FileToRead): Promise<FileText> {
  const { fileName, buffer: bytes } = file;
  const type = (file.mimeType || readFileSignature(bytes)?.mimeType || "").toLowerCase();
  const name = fileName.toLowerCase();
  const kind = DOCUMENT_KINDS.find((known) => type === known.mimeType || name.endsWith(known.extension));
  try {
    const text = kind ? await readDocument(kind, file) : readPlainText(bytes, type, name);
    return { hasText: true, text: takePart(text, file), length: text.length };
  } catch (error) {
    if (error instanceof NoTextError) return missText(error.message);
    return missText(`Failed to extract ${kind?.label ?? "the"} text from ${fileName}: ${error}`);
  }
}

async function readDocument(kind: DocumentKind, { buffer, fileName }: FileToRead): Promise<string> {
  const read = await kind.load();
  return read(Buffer.from(buffer.buffer, buffer.byteOffset, buffer.byteLength), fileName);
}

function takePart(text: string, { offset = 0, mostBytes }: FileToRead): string {
  if (offset > 0 && offset >= text.length) {
    return `[The text ends before that: it has ${text.length} characters.]`;
  }
  const end = mostBytes === undefined ? undefined : offset + mostBytes;
  const part = text.slice(offset, end);
  // Providers refuse half characters.
  return (mostBytes === undefined ? part : cutToBytes(part, mostBytes)).toWellFormed();
}

function readPlainText(bytes: Uint8Array, type: string, name: string): string {
  const text = !type || TEXT_TYPE.test(type) ? decodeText(bytes) : undefined;
  // Hardly any text has a zero character, and hardly any other file has none.
  if (text === undefined || (!type && text.includes("\0"))) {
    throw new NoTextError(`Unsupported file type: ${type || name}`);
  }
  return text;
}
