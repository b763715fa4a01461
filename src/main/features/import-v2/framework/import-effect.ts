export type ImportEffectType =
  | "block_insert"
  | "block_update"
  | "block_delete"
  | "file_create"
  | "file_move"
  | "file_replace"
  | "file_delete";

/** Something that an import changed outside its temporary database; the states are any JSON values. */
export interface EffectInput {
  readonly effectType: ImportEffectType;
  /** A block's `source_uid`, or a file's path. */
  readonly targetId: string;
  readonly previousState?: unknown;
  readonly newState?: unknown;
  readonly filePath?: string | null;
}

/** A recorded effect; its states are JSON texts. */
export interface ImportEffect {
  readonly id: number;
  readonly effectType: ImportEffectType;
  readonly targetId: string;
  readonly previousState: string | null;
  readonly newState: string | null;
  readonly filePath: string | null;
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
}

export interface EffectFilter {
  readonly effectType?: ImportEffectType;
  readonly targetId?: string;
  /** By the order of recording; "ASC" when absent. */
  readonly order?: "ASC" | "DESC";
  /** 0 means all. */
  readonly limit?: number;
}

export interface EffectStats {
  readonly total: number;
  readonly byType: Readonly<Partial<Record<ImportEffectType, number>>>;
}
