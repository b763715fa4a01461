/** One event as it is stored, but for the number that it gets then. `data` and `refs` are JSON text. */
export interface EventStoreRow {
  readonly id: string;
  /** Milliseconds since the Unix epoch, as all times here. */
  readonly timestamp: number;
  readonly type: string;
  readonly version?: number;
  /** The operation that the event belongs to. */
  readonly correlation: string;
  readonly causation: string | null;
  readonly source: string;
  readonly actor: string | null;
  readonly interface: string | null;
  readonly vault_id: string | null;
  readonly severity?: string;
  readonly summary: string;
  readonly data: string | null;
  readonly refs: string | null;
  readonly duration_ms: number | null;
  readonly tags: string | readonly string[] | null;
}

export interface StoredEvent extends EventStoreRow {
  readonly seq: number;
  readonly tags: string | null;
}

/** All events of one correlation, summed up. */
export interface Operation {
  readonly correlation: string;
  readonly type: string;
  /** "running" until an event ends it. */
  readonly status: string;
  readonly actor: string | null;
  readonly interface: string | null;
  readonly vault_id: string | null;
  readonly started_at: number | null;
  readonly completed_at: number | null;
  readonly duration_ms: number | null;
  readonly summary: string | null;
  readonly event_count: number;
  /** JSON text. */
  readonly data: string | null;
}
