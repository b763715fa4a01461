import { decodeText } from "../../../../../../../shared/decode-text.ts";
import { MAX_CSV_ROWS } from "../../../shared/documents/inline/inline-blockifier.ts";
import { nameOf } from "../walk/name-of.ts";
import { readWholeFile } from "../walk/read-content.ts";
import type { WalkedEntry } from "../walk/walked-entry.ts";
import { classifyFile } from "./classify-file.ts";
import type { BlockifierKey, FileClassification } from "./file-classification.ts";

/** A larger file is data for a program. */
export const MAX_AGENT_TEXT_BYTES = 1024 * 1024;

/** Small ones hold no zeros, and say nothing before their pages are read. */
const PDF_BEGINNING = "%PDF-";

/**
 * Nothing but the vault knows what the files of a project's agent said before it changed them. So each text is kept to the
 * letter, whatever its file is called, and can be found. Notes and tables are read as such.
 */
export async function classifyAgentFile(file: WalkedEntry): Promise<FileClassification> {
  const classification = classifyFile(nameOf(file), file.headBytes);
  const writtenText = await readAgentText(file);
  if (writtenText === undefined) return classification;
  if (await hasOwnForm(writtenText, classification.blockifierKey)) return { ...classification, writtenText };
  const others = classification.previewRenderers.filter(
    (renderer) => !["base", "blockified", "text"].includes(renderer),
  );
  return {
    ...classification,
    treatment: "blockify",
    blockifierKey: "text",
    previewRenderers: ["base", "blockified", ...others],
    writtenText,
  };
}

/** What a file of a project's agent says, as far as the vault keeps it. */
export function decodeAgentText(bytes: Uint8Array): string | undefined {
  if (bytes.byteLength > MAX_AGENT_TEXT_BYTES) return undefined;
  const text = decodeText(bytes);
  return text.startsWith(PDF_BEGINNING) || text.includes("\0") ? undefined : text;
}

async function readAgentText({ absolutePath, stat }: WalkedEntry): Promise<string | undefined> {
  if ((stat.size ?? 0) > MAX_AGENT_TEXT_BYTES) return undefined;
  // One that was moved or deleted a moment ago is looked for again soon.
  return readWholeFile(absolutePath).then(decodeAgentText, () => undefined);
}

async function hasOwnForm(text: string, blockifierKey?: BlockifierKey): Promise<boolean> {
  if (blockifierKey !== "csv") return blockifierKey === "markdown";
  const { readTable } = await import("../../../shared/documents/inline/read-table.ts");
  try {
    const { length } = readTable(text).rows;
    return length > 0 && length <= MAX_CSV_ROWS;
  } catch {
    return false;
  }
}
