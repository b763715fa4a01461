/*
 * Keeps four separate tallies of names, one for each kind, so that the same word as type and as
 * variant doesn't mix. Blocks go in through add, and the numbers can be asked for by exact name or
 * summed over the names that fit a condition.
 */
import type { CountedBlock } from "./counted-block.ts";

const KINDS = ["type", "variant", "subtype", "blockType"] as const;
export type TypeKind = (typeof KINDS)[number];

/** How many blocks there are of each type, variant, subtype and block type. */
export class TypeCounts {
  readonly #counts: Readonly<Record<TypeKind, Map<string, number>>> = {
    type: new Map(),
    variant: new Map(),
    subtype: new Map(),
    blockType: new Map(),
  };

  add(block: CountedBlock): void {
    for (const kind of KINDS) {
      const name = block[kind];
      // Missing names arrive as empty texts and are left out, so has and sum never meet them.
      if (name !== "") this.#counts[kind].set(name, (this.#counts[kind].get(name) ?? 0) + 1);
    }
  }

  has(kind: TypeKind, name: string): boolean {
    return this.#counts[kind].has(name);
  }

  get(kind: TypeKind, name: string): number {
    return this.#counts[kind].get(name) ?? 0;
  }

  /**
   * Adds blocks, not names: with "heading-1" seen twice and "heading-2" once, a condition that
   * fits both gives 3.
   */
  sum(kind: TypeKind, isMeant: (name: string) => boolean): number {
    let total = 0;
    for (const [name, count] of this.#counts[kind]) if (isMeant(name)) total += count;
    return total;
  }
}
