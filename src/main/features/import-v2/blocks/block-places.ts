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

  get(sourceUid: string | null): BlockPlace | undefined {
    if (sourceUid === null) return undefined;
    return this.#written.get(sourceUid) ?? this.#known.get(sourceUid);
  }

  set(sourceUid: string, place: BlockPlace): void {
    this.#written.set(sourceUid, place);
  }
}
