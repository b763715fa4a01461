/** A record of an event's CSV file, its texts by the names of their columns. */
export type DiffRecord = Readonly<Record<string, string>>;

export type DiffPage =
  | {
      readonly found: true;
      /** The datastore's first event has no predecessor: all of its blocks are shown. */
      readonly isInitialFallback: boolean;
      readonly rows: readonly DiffRecord[];
      readonly hasMore: boolean;
      readonly nextPageOffset: number;
    }
  | { readonly found: false; readonly reason: "event-not-found" | "csv-missing" | "file-too-large" };

export interface DiffPageRequest {
  readonly datastoreDir: string;
  readonly eventSequence: number;
  /** How many records lie before the page. */
  readonly pageOffset?: number;
  readonly pageSize?: number;
}

export type DiffPageReader = (request: DiffPageRequest) => Promise<DiffPage>;
