import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";
import { toPlainName } from "../../../shared/to-plain-name.ts";
import type { EnexNote } from "../enex/enex-note.ts";
import { BlockIdGenerator } from "../enml/blocks/block-id-generator.ts";

interface KnownCopy {
  readonly id: string;
  /** Nothing in vaults that don't know it. */
  readonly sourceFile: string | undefined;
}

/**
 * Names the notes of an import. Notes made in the same second can have the same title, as those have that were copied to
 * another notebook. Then each keeps the name that it has in the vault, whichever notebooks were chosen this time.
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

  nameNote(note: EnexNote, sourceFile = ""): string {
    const first = this.#ids.generateNoteId(note);
    return this.#takeCopy(first, note, toPlainName(sourceFile)) ?? this.#nameNext(first, note);
  }

  #takeCopy(first: string, note: EnexNote, sourceFile: string): string | undefined {
    if (!this.#occurrences.has(first)) {
      const copies = this.#findCopies(note);
      this.#occurrences.set(first, copies.length);
      if (copies.length > 0) this.#copies.set(first, copies);
    }
    const copies = this.#copies.get(first) ?? [];
    const own = copies.findIndex((copy) => copy.sourceFile === sourceFile);
    const index = own >= 0 ? own : copies.findIndex((copy) => copy.sourceFile === undefined);
    return index < 0 ? undefined : copies.splice(index, 1)[0]!.id;
  }

  /** None of a note that the vault has only once, as nearly all are. */
  #findCopies(note: EnexNote): KnownCopy[] {
    const copies: KnownCopy[] = [];
    const second = this.#ids.generateRootBlockId(this.#ids.generateNoteId(note, 1));
    if (!this.#knownBlocks?.find(second)) return copies;
    while (true) {
      const id = this.#ids.generateNoteId(note, copies.length);
      const metadata = this.#knownBlocks.metadataOf(this.#ids.generateRootBlockId(id));
      if (!metadata) return copies;
      const { sourceFile } = metadata;
      copies.push({ id, sourceFile: typeof sourceFile === "string" ? toPlainName(sourceFile) : undefined });
    }
  }

  #nameNext(first: string, note: EnexNote): string {
    const occurrence = this.#occurrences.get(first) ?? 0;
    this.#occurrences.set(first, occurrence + 1);
    return this.#ids.generateNoteId(note, occurrence);
  }
}
