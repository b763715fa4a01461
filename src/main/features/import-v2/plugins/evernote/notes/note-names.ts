import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";
import { toPlainName } from "../../../shared/to-plain-name.ts";
import type { EnexNote } from "../enex/enex-note.ts";
import { BlockIdGenerator } from "../enml/blocks/block-id-generator.ts";

interface KnownCopy {
  readonly id: string;
  /** Nothing in vaults that don't know it. */
  readonly sourceFiles: readonly string[] | undefined;
  /** By a note of this import that says what the vault has. */
  isTaken?: boolean;
}

/**
 * Names the notes of an import. Notes made in the same second can have the same title, as those have that were copied to
 * another notebook. Then each keeps the name that it has in the vault, whichever notebooks were chosen this time. A copy
 * that says something else gets a name of its own.
 */
export class NoteNames {
  readonly #ids = new BlockIdGenerator();
  readonly #knownBlocks: KnownBlocks | undefined;
  /** By the name of the first one. */
  readonly #copies = new Map<string, KnownCopy[]>();
  readonly #occurrences = new Map<string, number>();

  constructor(knownBlocks?: KnownBlocks) {
    this.#knownBlocks = knownBlocks;
  }

  /** `saysSame` tells whether the note of this name in the vault says the same. */
  nameNote(note: EnexNote, sourceFile: string, saysSame: (noteId: string) => boolean): string {
    const first = this.#ids.generateNoteId(note);
    return this.#takeCopy(first, note, toPlainName(sourceFile), saysSame) ?? this.#nameNext(first, note);
  }

  #takeCopy(
    first: string,
    note: EnexNote,
    sourceFile: string,
    saysSame: (noteId: string) => boolean,
  ): string | undefined {
    if (!this.#occurrences.has(first)) {
      const copies = this.#findCopies(note);
      this.#occurrences.set(first, copies.length);
      if (copies.length > 0) this.#copies.set(first, copies);
    }
    const copies = this.#copies.get(first) ?? [];
    const copy =
      copies.find((each) => each.sourceFiles?.includes(sourceFile) && (!each.isTaken || saysSame(each.id))) ??
      copies.find(({ sourceFiles }) => sourceFiles === undefined) ??
      copies.find(({ id, isTaken }) => !isTaken && saysSame(id));
    // One that the notebooks share goes on being one for as long as it says the same in both.
    const isShared = copy?.sourceFiles && copy.sourceFiles.length > 1 && saysSame(copy.id);
    if (copy && isShared) copy.isTaken = true;
    else if (copy) copies.splice(copies.indexOf(copy), 1);
    return copy?.id;
  }

  #findCopies(note: EnexNote): KnownCopy[] {
    const copies: KnownCopy[] = [];
    while (true) {
      const id = this.#ids.generateNoteId(note, copies.length);
      const metadata = this.#knownBlocks?.metadataOf(this.#ids.generateRootBlockId(id));
      if (!metadata) return copies;
      const { sourceFile } = metadata;
      const sourceFiles = sourceFile === undefined ? undefined : [sourceFile].flat().map(toPlainName);
      copies.push({ id, sourceFiles });
    }
  }

  #nameNext(first: string, note: EnexNote): string {
    const occurrence = this.#occurrences.get(first) ?? 0;
    this.#occurrences.set(first, occurrence + 1);
    return this.#ids.generateNoteId(note, occurrence);
  }
}
