import { createHash } from "node:crypto";
import { closeSync, fstatSync, ftruncateSync, openSync, readSync, statSync, writeFileSync } from "node:fs";
import { messageOf } from "../../../libs/message-of.ts";
import { giveUpWithoutDestination } from "../packaging/give-up-without-destination.ts";
import { nameStoredFile, typeOfStoredFile } from "../packaging/name-stored-file.ts";
import { createStoredFileFinder } from "../packaging/stored-file-finder.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { RESOURCES_MISSING } from "../pipeline/stage-problems.ts";
import type { StoredFile } from "../selection/stored-files.ts";
import { toProvisionalHash } from "../transform/write-target.ts";
import { escapeHtml } from "./formats/escape-html.ts";
import { END_OF_NOTE } from "./formats/render-enex.ts";
import { nameAttachedFiles } from "./name-attached-files.ts";

/** Texts can't have it: their angle brackets are escaped. */
export const START_OF_ATTACHMENT = '<resource>\n<data encoding="base64">\n';

interface Attachment {
  /** The name under which the vault stores it. */
  readonly storedName: string;
  readonly mime: string;
  readonly filename: string;
}

const FIND_NOTES_WITH_FILES = "SELECT DISTINCT root_id FROM stored_files";
const FILES_OF_NOTE = `
  SELECT name, filename, mime_type, MIN(block_id) AS block_id FROM stored_files WHERE root_id = ?
  GROUP BY name ORDER BY block_id`;
/** Whole groups of three bytes, so that the pieces in base64 can follow each other. */
const PIECE_BYTES = 57 * 16_384;

/**
 * Notes carry their pictures and files within them. What comes back adds those of one note to its document, and gives by
 * how much that lets it grow, in bytes.
 */
export function createFileAttacher(context: ExportStageContext) {
  const notes = new Set(context.tempDb.execute(FIND_NOTES_WITH_FILES).map(({ root_id }) => root_id));
  const find = createStoredFileFinder(context);
  return async (rootId: number, path: string): Promise<number> =>
    notes.has(rootId) ? attachFiles(context, { rootId, path, find }) : 0;
}

interface NoteWithFiles {
  readonly rootId: number;
  readonly path: string;
  readonly find: ReturnType<typeof createStoredFileFinder>;
}

async function attachFiles(
  context: ExportStageContext,
  { rootId, path, find }: NoteWithFiles,
): Promise<number> {
  const attachments = findAttachments(context, rootId);
  const sizeBefore = statSync(path).size;
  const missing: string[] = [];
  const sums = new Map<string, string>();
  const note = openSync(path, "a");
  try {
    ftruncateSync(note, sizeBefore - END_OF_NOTE.length);
    for (const attachment of attachments) {
      context.cancellationToken.throwIfCancelled();
      const { size } = fstatSync(note);
      try {
        const sum = writeAttachment(note, attachment, await find(attachment.storedName));
        sums.set(toProvisionalHash(attachment.storedName), sum);
      } catch (error) {
        giveUpWithoutDestination(error);
        ftruncateSync(note, size);
        context.logger.warn("Failed to attach a file", { ...attachment, error: messageOf(error) });
        missing.push(attachment.filename);
      }
    }
    writeFileSync(note, END_OF_NOTE);
  } finally {
    closeSync(note);
  }
  nameAttachedFiles(path, sizeBefore, sums);
  if (missing.length > 0) {
    context.pushWarning({
      stage: "format-rendering",
      code: RESOURCES_MISSING,
      message: `${missing.length} of ${attachments.length} attachment(s) could not be added to a note`,
      details: { rootId, missing: missing.length, filenames: missing },
    });
  }
  return statSync(path).size - sizeBefore;
}

const findAttachments = ({ tempDb }: ExportStageContext, rootId: number): Attachment[] =>
  tempDb
    .execute<StoredFile>(FILES_OF_NOTE, [rootId])
    .map((file) => ({ storedName: file.name, mime: typeOfStoredFile(file), filename: nameStoredFile(file) }));

/** Gives the MD5 sum of the file. */
function writeAttachment(note: number, { mime, filename }: Attachment, path: string): string {
  const sum = createHash("md5");
  const file = openSync(path, "r");
  try {
    writeFileSync(note, START_OF_ATTACHMENT);
    const buffer = Buffer.allocUnsafe(PIECE_BYTES);
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      sum.update(buffer.subarray(0, length));
      writeFileSync(note, `${buffer.toString("base64", 0, length)}\n`);
    }
  } finally {
    closeSync(file);
  }
  const attributes = `<resource-attributes><file-name>${escapeHtml(filename)}</file-name></resource-attributes>`;
  writeFileSync(note, `</data>\n<mime>${escapeHtml(mime)}</mime>\n${attributes}\n</resource>\n`);
  return sum.digest("hex");
}
