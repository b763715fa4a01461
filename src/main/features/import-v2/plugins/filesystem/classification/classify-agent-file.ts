import { decodeText } from "../../../../../../../shared/decode-text.ts";
import { nameOf } from "../walk/name-of.ts";
import { readWholeFile } from "../walk/read-content.ts";
import type { WalkedEntry } from "../walk/walked-entry.ts";
import { classifyFile } from "./classify-file.ts";
import type { FileClassification } from "./file-classification.ts";

/** A larger file is data for a program. */
export const MAX_AGENT_TEXT_BYTES = 1024 * 1024;

/** Small ones hold no zeros, and say nothing before their pages are read. */
const PDF_BEGINNING = "%PDF-";

/**
 * Nothing but the vault knows what the files of a project's agent said before it changed them. So each text is kept line by
 * line, whatever its file is called. Only notes are read as such, which loses no words.
 */
export async function classifyAgentFile(file: WalkedEntry): Promise<FileClassification> {
  const classification = classifyFile(nameOf(file), file.headBytes);
  if (classification.blockifierKey === "markdown" || !(await holdsAgentText(file))) return classification;
  const others = classification.previewRenderers.filter(
    (renderer) => !["base", "blockified", "text"].includes(renderer),
  );
  return {
    ...classification,
    treatment: "blockify",
    blockifierKey: "text",
    previewRenderers: ["base", "blockified", ...others],
  };
}

/** Whether the vault keeps what a file of a project's agent says. */
export function isAgentText(bytes: Uint8Array): boolean {
  if (bytes.byteLength > MAX_AGENT_TEXT_BYTES) return false;
  const text = decodeText(bytes);
  return !text.startsWith(PDF_BEGINNING) && !text.includes("\0");
}

async function holdsAgentText({ absolutePath, stat }: WalkedEntry): Promise<boolean> {
  if ((stat.size ?? 0) > MAX_AGENT_TEXT_BYTES) return false;
  // A file that can't be read is told of where its text is wanted.
  return readWholeFile(absolutePath).then(isAgentText, () => true);
}
