/** A change to the vault, with what it takes to undo it. */
export interface BlockEffect {
  readonly effectType: "block_insert" | "block_update" | "block_delete";
  /** The block's `source_uid`. */
  readonly targetId: string;
  readonly previousState?: unknown;
  readonly newState?: unknown;
}

/** The temporary database of an import, as far as its journal of changes goes. */
export interface EffectStore {
  recordEffectSync(effect: BlockEffect): number;
  executeSync(sql: string, args?: readonly unknown[]): { readonly rows: readonly Record<string, unknown>[] };
}
