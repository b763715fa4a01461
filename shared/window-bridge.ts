/** What `window.kestrune` offers the application's own pages. */
export interface WindowBridge {
  /** Rejects with the error's message when the main part refuses or fails. */
  request<Answer = unknown>(channel: string, payload?: unknown): Promise<Answer>;
  /** Sends without an answer. */
  send(channel: string, payload?: unknown): void;
  /** Returns what ends the subscription. */
  on<Payload = unknown>(channel: string, listener: (payload: Payload) => void): () => void;
  /**
   * Where dropped or chosen files and folders lie, as absolute paths in their order. Those that lie nowhere, as
   * what a script or another page has made, are left out.
   */
  pathsOf(files: Iterable<File>): Promise<string[]>;
  /** The signed-in user's feature flags, known before the page's first script runs. */
  initialFlags(): { flags: Record<string, unknown>; userId: string | null; isCached: boolean };
}
