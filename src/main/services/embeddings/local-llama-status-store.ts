/** How the local embedding model fared when it was last tried. */
export interface LocalLlamaStatusSnapshot {
  readonly loaded: boolean;
  readonly modelName: string | null;
  readonly lastError: string | null;
  /** Memory that the main process took up then. */
  readonly rssBytes: number | null;
  /** Milliseconds since the Unix epoch. */
  readonly loadedAt: number | null;
}

const EMPTY: LocalLlamaStatusSnapshot = {
  loaded: false,
  modelName: null,
  lastError: null,
  rssBytes: null,
  loadedAt: null,
};

/** What the window shows about the local embedding model. */
export class LocalLlamaStatusStore {
  #snapshot = EMPTY;

  recordLoaded({ modelName, rssBytes }: { modelName: string; rssBytes?: number | null }): void {
    const loadedAt = Date.now();
    this.#snapshot = { loaded: true, modelName, lastError: null, rssBytes: rssBytes ?? null, loadedAt };
  }

  recordError({ modelName, error }: { modelName?: string; error: string }): void {
    const known = this.#snapshot;
    this.#snapshot = {
      loaded: false,
      modelName: modelName ?? known.modelName,
      lastError: error,
      rssBytes: null,
      loadedAt: known.loadedAt,
    };
  }

  clear(): void {
    this.#snapshot = EMPTY;
  }

  getSnapshot(): LocalLlamaStatusSnapshot {
    return { ...this.#snapshot };
  }
}

let store: LocalLlamaStatusStore | undefined;

/** The one store of the process. */
export function getLocalLlamaStatusStore(): LocalLlamaStatusStore {
  store ??= new LocalLlamaStatusStore();
  return store;
}
