import { hash } from "node:crypto";
import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";
import { toLikelyName } from "../../../shared/source-files/file-matches.ts";
import type { EnexNote } from "../enex/enex-note.ts";
import { BlockIdGenerator } from "../enml/blocks/block-id-generator.ts";

interface Copy {
  readonly id: string;
  /** The exports that hold it, by the vault. */
  readonly sourceFiles: readonly string[];
  /** The same but for those of which it has come already. Nothing in vaults that don't know them. */
  open: readonly string[] | undefined;
  /** The digest of what the note of this import says that is called so. */
  text?: string;
  /** The export in which the archive has it. */
  foundIn?: string;
}

/** Notes that are gone leave their names free between those of others. */
const MAX_FREE_NAMES = 3;

/**
 * Names the notes of an import. Notes made in the same second can have the same title, as those have that were copied to
 * another notebook. Then each keeps the name that it has in the vault, whichever notebooks were chosen this time. A copy
 * that says something else gets a name of its own, also if other notebooks share it that were not chosen.
 */
export class NoteNames {
  readonly #ids = new BlockIdGenerator();
  readonly #knownBlocks: KnownBlocks | undefined;
  readonly #toFile: (name: string) => string;
  readonly #areCopies: boolean;
  readonly #chosen: ReadonlySet<string>;
  /** By the name of the first one. */
  readonly #copies = new Map<string, Copy[]>();
  readonly #occurrences = new Map<string, number>();

  /**
   * An export of a notebook replaces earlier ones, whatever the archive calls these. But with `areCopies`, all come at once that
   * the archive has.
   */
  constructor(knownBlocks?: KnownBlocks, chosenFiles: readonly string[] = [], areCopies = false) {
    this.#knownBlocks = knownBlocks;
    this.#areCopies = areCopies;
    this.#toFile = areCopies ? (name) => name : toLikelyName;
    this.#chosen = new Set(chosenFiles.map(this.#toFile));
  }

  /**
   * `saysSame` tells whether the note of this name in the vault says the same. Answers nothing for an older state of a note
   * that the vault has.
   */
  nameNote(note: EnexNote, sourceFile: string, saysSame: (noteId: string) => boolean): string | undefined {
    const first = this.#ids.generateNoteId(note);
    if (!this.#occurrences.has(first)) this.#findCopies(first, note);
    const copies = this.#copies.get(first);
    if (!copies) return this.#nameNext(first, note);
    const file = this.#toFile(sourceFile);
    if (this.#areCopies) return this.#nameCopy(note, first, file, saysSame);
    const text = digestOf(note);
    const own = copies.filter(({ open }) => open?.includes(file));
    const unused = copies.filter((each) => each.text === undefined);
    let copy =
      own.find((each) => each.text === text) ??
      own.find((each) => each.text === undefined && (!this.#isShared(each, copies) || saysSame(each.id))) ??
      copies.find(({ open }) => open === undefined) ??
      unused.find(({ id }) => saysSame(id));
    if (!copy) {
      // The other notebooks that have shared it may go on doing so.
      copy = { id: this.#nameNext(first, note), sourceFiles: [], open: own[0]?.open ?? [] };
      copies.push(copy);
    }
    copy.text = text;
    copy.open = (copy.open ?? []).filter((name) => name !== file);
    return copy.id;
  }

  /** The vault tells from which export a note came. All others have older states of it. */
  #nameCopy(
    note: EnexNote,
    first: string,
    file: string,
    saysSame: (noteId: string) => boolean,
  ): string | undefined {
    const copies = this.#copies.get(first)!;
    const own = copies
      .filter((each) => each.foundIn === undefined && (each.open?.includes(file) ?? true))
      // What only this export has is rather its own than what it shares.
      .toSorted((one, other) => one.sourceFiles.length - other.sourceFiles.length);
    let copy = (own.length > 1 && own.find(({ id }) => saysSame(id))) || own[0];
    if (!copy) {
      if (copies.some(({ foundIn }) => foundIn !== file)) return undefined;
      copy = { id: this.#nameNext(first, note), sourceFiles: [], open: [] };
      copies.push(copy);
    }
    copy.foundIn = file;
    return copy.id;
  }

  /** Whether notebooks have it that were not chosen. One with another copy has changed it there. */
  #isShared(copy: Copy, copies: readonly Copy[]): boolean {
    const hasOther = (file: string) =>
      copies.some((other) => other !== copy && other.sourceFiles.includes(file));
    return copy.sourceFiles.some((file) => !this.#chosen.has(file) && !hasOther(file));
  }

  #findCopies(first: string, note: EnexNote): void {
    const copies: Copy[] = [];
    let next = 0;
    for (let occurrence = 0; occurrence <= next + MAX_FREE_NAMES; occurrence++) {
      const id = this.#ids.generateNoteId(note, occurrence);
      const metadata = this.#knownBlocks?.metadataOf(this.#ids.generateRootBlockId(id));
      if (!metadata) continue;
      const sourceFiles = [...new Set([metadata.sourceFile ?? []].flat().map(this.#toFile))];
      copies.push({ id, sourceFiles, open: metadata.sourceFile === undefined ? undefined : sourceFiles });
      next = occurrence + 1;
    }
    this.#occurrences.set(first, next);
    if (copies.length > 0 || this.#areCopies) this.#copies.set(first, copies);
  }

  #nameNext(first: string, note: EnexNote): string {
    const occurrence = this.#occurrences.get(first) ?? 0;
    this.#occurrences.set(first, occurrence + 1);
    return this.#ids.generateNoteId(note, occurrence);
  }
}

const digestOf = ({ data, children: [{ rawContent }] }: EnexNote): string =>
  hash("sha256", JSON.stringify([rawContent, data.tasks]), "base64url");
