/*
 * Decides whether a path leads to a mail archive and which file holds the messages.
 * validateMboxPath sends folders to validateAppleMailDirectory and all else to validateMboxFile,
 * which the folder check also uses for each name it tries. Only the beginning of a file is read
 * and judged by validateMboxContent. What doesn't fit comes back as an invalid result with a
 * message, though a failing stat still rejects.
 */
import type { WorkerFsApi } from "../../../../../../filesystem/worker/worker-fs-api.ts";
import { type MboxConfidence, validateMboxContent } from "./validate-mbox-content.ts";

export type MboxFormat = "standard" | "apple-directory";

export type MboxValidationResult =
  | {
      readonly valid: true;
      /** The file that holds the messages. */
      readonly mboxPath: string;
      readonly format: MboxFormat;
      readonly confidence: MboxConfidence;
      readonly message: string;
    }
  | { readonly valid: false; readonly confidence?: MboxConfidence; readonly message: string };

/**
 * readFileToBuffer may be absent, in which case a stream that fails leaves nothing to fall back
 * on.
 */
type Files = Pick<WorkerFsApi, "exists" | "stat" | "readdir" | "join" | "createReadStream"> &
  Partial<Pick<WorkerFsApi, "readFileToBuffer">>;

export const VALIDATION_BUFFER_SIZE = 64 * 1024;
/** Where Apple Mail puts the messages of an exported mailbox. */
export const APPLE_MAIL_CANDIDATES: readonly string[] = ["mbox", "mbox.mbox", "Messages.mbox"];

export function invalidResult(message: string, confidence?: MboxConfidence): MboxValidationResult {
  // Without a confidence, the key is left out altogether instead of being set to undefined.
  return { valid: false, message, ...(confidence && { confidence }) };
}

export async function validateMboxPath(files: Files, path: string): Promise<MboxValidationResult> {
  // A missing path counts as no folder, so validateMboxFile reports it as "File not found".
  const isFolder = (await files.exists(path)) && (await files.stat(path)).isDirectory();
  return isFolder ? validateAppleMailDirectory(files, path) : validateMboxFile(files, path);
}

export async function validateMboxFile(files: Files, path: string): Promise<MboxValidationResult> {
  if (!(await files.exists(path))) return invalidResult("File not found");
  if (!(await files.stat(path)).isFile()) return invalidResult("Path is not a file");
  const head = await readFileHead(files, path);
  // null means that reading failed, while an empty text was read and is reported as empty below.
  if (head === null) return invalidResult("Unable to read file");
  if (!head.trim()) return invalidResult("File is empty");
  const { valid, confidence, reason } = validateMboxContent(head);
  if (!valid) return invalidResult(reason, confidence);
  return { valid, mboxPath: path, format: "standard", confidence, message: reason };
}

/** A folder with one archive in it, as Apple Mail exports a mailbox and other services unpack. */
export async function validateAppleMailDirectory(
  files: Files,
  folder: string,
): Promise<MboxValidationResult> {
  if (!(await files.exists(folder))) return invalidResult("Directory not found");
  if (!(await files.stat(folder)).isDirectory()) return invalidResult("Path is not a directory");
  // If the folder can't be listed, the candidates are still tried by name.
  const entries = await files.readdir(folder).catch(() => []);
  const archives = entries.filter((name) => /\.mbox$/i.test(name));
  // The fixed names come first. Another archive is tried only if it is the sole one: with "a.mbox"
  // and "b.mbox" neither is picked, but "mbox.mbox" beside "b.mbox" is.
  for (const name of [...APPLE_MAIL_CANDIDATES, ...(archives.length === 1 ? archives : [])]) {
    const path = files.join(folder, name);
    const result = await validateMboxFile(files, path);
    // A candidate that doesn't exist is invalid too, so the search simply moves on to the next
    // name.
    if (!result.valid) continue;
    const message = `Apple Mail directory (${result.message})`;
    // The spread keeps mboxPath, which names the file inside the folder and not the folder itself.
    return { ...result, format: "apple-directory", message };
  }
  if (archives.length > 1)
    return invalidResult(`The folder holds ${archives.length} archives. Choose one of them`);
  return invalidResult(
    entries.length > 0 ? "Directory does not contain valid mbox data" : "Directory is empty",
  );
}

/** Nothing when the file can't be read. */
export async function readFileHead(files: Files, path: string): Promise<string | null> {
  try {
    const pieces: Uint8Array[] = [];
    let length = 0;
    for await (const chunk of files.createReadStream(path)) {
      pieces.push(Buffer.from(chunk));
      length += chunk.length;
      // Leaving the loop ends the stream, so a large archive isn't read to its end.
      if (length >= VALIDATION_BUFFER_SIZE) break;
    }
    // The last chunk may go past the limit, so the text is cut at 64 KiB. A character split there
    // becomes a replacement character.
    return Buffer.concat(pieces).toString("utf8", 0, VALIDATION_BUFFER_SIZE);
  } catch {
    // The whole file is read only when streaming failed. An empty buffer still gives an empty
    // text, not null.
    const content = await files.readFileToBuffer?.(path).catch(() => undefined);
    return content ? content.toString("utf8", 0, VALIDATION_BUFFER_SIZE) : null;
  }
}
