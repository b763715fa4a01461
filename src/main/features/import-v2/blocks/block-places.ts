import type { WriteBlockRow } from "../framework/write-block-row.ts";

export interface BlockPlace {
  readonly rowId: number;
  /** Null for a root. */
  readonly rootId: number | null;
}

/**
 * Where blocks are in the vault, by `source_uid`. What a write adds lies above what was known before it, so that a
 * repeated write can start afresh.
 */
export class BlockPlaces {
  readonly #known: ReadonlyMap<string, BlockPlace>;
  readonly #written = new Map<string, BlockPlace>();

  constructor(known: ReadonlyMap<string, BlockPlace>) {
    this.#known = known;
  }

  get(sourceUid: string): BlockPlace | undefined {
    return this.#written.get(sourceUid) ?? this.#known.get(sourceUid);
  }

  /** Blocks that hang on each other in a circle all stand on the first level, as roots, though each names a parent. */
  ofContainer({ container, level }: WriteBlockRow): BlockPlace | undefined {
    return container === null || level === 1 ? undefined : this.get(container);
  }

  set(sourceUid: string, place: BlockPlace): void {
    this.#written.set(sourceUid, place);
  }
}
