import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import { PackageCsv } from "../../../features/import-v2/packages/history/package-csv.ts";
import type { LastingBlocks } from "./lasting-blocks.ts";

/** Larger files are told as they stand: each page would have to read all of them. */
const MOST_BYTES = 16 * 1024 * 1024;
const PAGE_RECORDS = 1000;
/** Every text that came is compared with every one that went from the same place. */
const MOST_COMPARISONS = 2500;
/** How much two texts share, from 0 to 1, when one of them is the other one rewritten. */
const LEAST_SIMILARITY = 0.5;

/** The beginning of a text tells enough. */
const COMPARED_CHARS = 10_000;

/** Signs of scripts that write no spaces count for themselves. */
const WORDS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]|[\p{L}\p{M}\p{N}]+/gu;

interface Change {
  readonly record: DiffRecord;
  readonly words: ReadonlyMap<string, number>;
}

/**
 * Notes and documents know their paragraphs by what these say, so one that was edited is told as gone, with a new one in
 * its place. This finds out which belong together.
 */
export class RewrittenTexts {
  /** What the new texts were before, by their `source_uid`. */
  readonly #formerTexts = new Map<string, DiffRecord>();
  readonly #replaced = new Set<string>();
  readonly #deleted = new Map<string, DiffRecord>();
  readonly #lasting: LastingBlocks | undefined;

  private constructor(lasting: LastingBlocks | undefined) {
    this.#lasting = lasting;
  }

  /** Blocks that are known to last have no need of it. */
  static async find(path: string, size: number, lasting: LastingBlocks | undefined): Promise<RewrittenTexts> {
    const rewritten = new RewrittenTexts(lasting);
    if (size > MOST_BYTES) return rewritten;
    const csv = await PackageCsv.open(path);
    try {
      await rewritten.#read(csv);
    } finally {
      await csv.close();
    }
    return rewritten;
  }

  /** Whether the text lives on in a new one. */
  isReplaced({ diff_type, sourceUid = "" }: DiffRecord): boolean {
    return diff_type === "deleted" && this.#replaced.has(sourceUid);
  }

  formerTextOf({ sourceUid = "" }: DiffRecord): DiffRecord | undefined {
    return this.#formerTexts.get(sourceUid);
  }

  /** The name of the note, conversation or the like that went with the text. */
  goneEntryOf(record: DiffRecord): string | undefined {
    const seen = new Set<DiffRecord>();
    for (let above: DiffRecord | undefined = record; above && !seen.has(above); ) {
      if (above.is_entry === "1") return above.content;
      seen.add(above);
      above = this.#deleted.get(above.container ?? "");
    }
    return undefined;
  }

  async #read(csv: PackageCsv): Promise<void> {
    const added = new Map<string, DiffRecord[]>();
    const deleted = new Map<string, DiffRecord[]>();
    for (let page = await csv.take(PAGE_RECORDS); page.length > 0; page = await csv.take(PAGE_RECORDS)) {
      for (const record of page) {
        const { diff_type, container = "", sourceUid = "" } = record;
        if (this.#lasting?.has(record)) continue;
        if (diff_type === "deleted") this.#deleted.set(sourceUid, record);
        const siblings = diff_type === "added" ? added : diff_type === "deleted" ? deleted : undefined;
        const place = (diff_type === "deleted" && this.#lasting?.nameNow(container)) || container;
        const known = siblings?.get(place);
        if (known) known.push(record);
        else siblings?.set(place, [record]);
      }
    }
    for (const [container, came] of added) this.#pair(came, deleted.get(container) ?? []);
  }

  #pair(came: readonly DiffRecord[], went: readonly DiffRecord[]): void {
    if (came.length * went.length > MOST_COMPARISONS || went.length === 0) return;
    const left = new Set(went.map(toChange));
    for (const { record, words } of came.map(toChange)) {
      let best: Change | undefined;
      let bestSimilarity = LEAST_SIMILARITY;
      for (const old of left) {
        // Going back can replace a text by what it was before it went and came anew.
        const isSame = old.record.sourceUid === record.sourceUid;
        const similarity = isSame ? Number.POSITIVE_INFINITY : compare(words, old.words);
        if (similarity <= bestSimilarity) continue;
        best = old;
        bestSimilarity = similarity;
      }
      if (!best) continue;
      left.delete(best);
      this.#replaced.add(best.record.sourceUid ?? "");
      this.#formerTexts.set(record.sourceUid ?? "", best.record);
    }
  }
}

function toChange(record: DiffRecord): Change {
  const words = new Map<string, number>();
  for (const [word] of (record.content ?? "").slice(0, COMPARED_CHARS).matchAll(WORDS)) {
    words.set(word, (words.get(word) ?? 0) + 1);
  }
  return { record, words };
}

/** The share of the words that both texts have. */
function compare(one: ReadonlyMap<string, number>, other: ReadonlyMap<string, number>): number {
  const count = (words: ReadonlyMap<string, number>) =>
    [...words.values()].reduce((sum, times) => sum + times, 0);
  let shared = 0;
  for (const [word, times] of one) shared += Math.min(times, other.get(word) ?? 0);
  return (2 * shared) / Math.max(count(one) + count(other), 1);
}
