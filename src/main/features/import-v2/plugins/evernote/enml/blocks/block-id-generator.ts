import { createHash } from "node:crypto";
import type { EnexNote } from "../../enex/enex-note.ts";

const ID_DELIMITER = ":";
const OCCURRENCE_DELIMITER = "$";
const NOTE_ID_LENGTH = 12;
const CONTENT_HASH_LENGTH = 16;

export interface ParsedBlockId {
  readonly noteId: string;
  readonly contentHash: string;
  readonly occurrence: number;
}

/** Names blocks so that the next import of the same notes gives them the same names. */
export class BlockIdGenerator {
  /**
   * Exports have no ids, but a note keeps its time of creation, and mostly its title. The occurrence counts notes before
   * it that have the same ones.
   */
  generateNoteId({ data: { created = "", title } }: EnexNote, occurrence = 0): string {
    return digest(JSON.stringify([created, title, occurrence]), NOTE_ID_LENGTH);
  }

  generateBlockId(noteId: string, content: string, _structureType: string, occurrence: number): string {
    const hash = digest(content, CONTENT_HASH_LENGTH);
    return `${noteId}${ID_DELIMITER}${hash}${OCCURRENCE_DELIMITER}${occurrence}`;
  }

  generateRootBlockId(noteId: string): string {
    return `${noteId}${ID_DELIMITER}ROOT${OCCURRENCE_DELIMITER}0`;
  }

  parseBlockId(id: string): ParsedBlockId {
    const endOfNote = id.indexOf(ID_DELIMITER);
    if (endOfNote < 0) throw new Error(`Invalid block ID format: missing '${ID_DELIMITER}' delimiter`);
    const endOfHash = id.lastIndexOf(OCCURRENCE_DELIMITER);
    if (endOfHash < endOfNote) {
      throw new Error(`Invalid block ID format: missing '${OCCURRENCE_DELIMITER}' delimiter`);
    }
    const occurrence = Number.parseInt(id.slice(endOfHash + 1), 10);
    if (Number.isNaN(occurrence)) throw new Error("Invalid block ID format: occurrence is not a number");
    return { noteId: id.slice(0, endOfNote), contentHash: id.slice(endOfNote + 1, endOfHash), occurrence };
  }
}

const digest = (text: string, length: number): string =>
  createHash("sha256").update(text).digest("hex").slice(0, length);
