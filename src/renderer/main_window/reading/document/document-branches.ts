import { Store } from "../../bridge/store.ts";
import { writeLog } from "../../bridge/write-log.ts";
import type { ShownPath } from "./arrange-rows.ts";
import { type BranchChoices, BranchTree } from "./branch-tree.ts";
import type { DocumentReader } from "./document-reader.ts";
import type { DocumentRow } from "./document-row.ts";
import { findBlocks } from "./find-in-document.ts";

/** Only turns that don't follow the one before them tell which one they follow. */
const HAS_PARENT = { field: "metadata", operator: "contains", value: '"parent":' };

/** What was chosen in each document, as long as the window lives. */
const choices = new Map<string, BranchChoices>();

/** Finds out whether a conversation has branches, and which of them are shown. */
export class DocumentBranches {
  /** Nothing while everything is shown. */
  readonly path = new Store<ShownPath | null>(null);
  readonly #database: string;
  readonly #rootId: number;
  readonly #reader: DocumentReader;
  #turns: readonly DocumentRow[] = [];
  #tree: BranchTree | null = null;
  /** The places of turns in the document. */
  readonly #starts = new Map<number, number>();
  /** The turn that the reader was last led to. */
  #wanted: number | null = null;

  constructor(database: string, rootId: number, reader: DocumentReader) {
    this.#database = database;
    this.#rootId = rootId;
    this.#reader = reader;
  }

  async learn(): Promise<void> {
    this.#turns = await this.#readTurns();
    const tree = new BranchTree(this.#turns);
    this.#tree = tree.hasForks ? tree : null;
    this.#starts.clear();
    this.#follow();
    if (this.#wanted !== null) this.show(this.#wanted);
  }

  /** Follows the branches that lead to a turn. */
  show(turnId: number): void {
    this.#wanted = turnId;
    if (!this.#tree || !this.path.value?.hidden.has(turnId)) return;
    choices.set(this.#key, this.#tree.chooseFor(turnId, this.#choices));
    this.#follow();
  }

  get #key(): string {
    return `${this.#database}/${this.#rootId}`;
  }

  get #choices(): BranchChoices {
    return choices.get(this.#key) ?? new Map();
  }

  async #readTurns(): Promise<readonly DocumentRow[]> {
    const { rows } = this.#reader.state.value!;
    const known = rows.filter((row) => row !== undefined);
    const turns = known.filter(({ depth }) => depth === 1);
    if (known.length === rows.length) return turns;
    // None may be known yet of who begins in the middle of a long answer.
    if (turns.length > 0 && turns.every(({ message }) => message === null)) return [];
    const { blocks } = await findBlocks(this.#database, this.#rootId, HAS_PARENT);
    return blocks.length > 0 ? await this.#reader.readTurns() : [];
  }

  #follow(): void {
    const path = this.#tree && { ...this.#tree.findPath(this.#choices), gaps: [] };
    this.path.set(path);
    // What isn't found keeps its room until it comes into sight.
    if (!path) return;
    this.#findGaps(path).catch((error: unknown) => {
      writeLog("warn", "The places of other branches could not be found", { error });
    });
  }

  /** Also what hasn't been fetched of other branches takes no room. */
  async #findGaps(path: ShownPath): Promise<void> {
    const { rows } = this.#reader.state.value!;
    if (!rows.includes(undefined)) return;
    for (const [index, row] of rows.entries()) if (row?.depth === 1) this.#starts.set(row.id, index);
    const gaps: [number, number][] = [];
    let start: number | null = null;
    for (const { id } of this.#turns) {
      const isHidden = path.hidden.has(id);
      if (isHidden === (start !== null)) continue;
      const place = await this.#findStart(id);
      if (start !== null) gaps.push([start, place]);
      start = isHidden ? place : null;
    }
    if (start !== null) gaps.push([start, rows.length]);
    if (this.path.value === path) this.path.set({ ...path, gaps });
  }

  async #findStart(id: number): Promise<number> {
    const start = this.#starts.get(id) ?? (await this.#reader.findPlace(id)) ?? 0;
    this.#starts.set(id, start);
    return start;
  }
}
