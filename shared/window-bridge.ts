/** What `window.kestrune` offers the application's own pages. */
export interface WindowBridge {
  /** Rejects with the error's message when the main part refuses or fails. */
  request<Answer = unknown>(channel: string, payload?: unknown): Promise<Answer>;
  /** Sends without an answer. */
  send(channel: string, payload?: unknown): void;
  /** Returns what ends the subscription. */
  on<Payload = unknown>(channel: string, listener: (payload: Payload) => void): () => void;
  /** The signed-in user's feature flags, known before the page's first script runs. */
  initialFlags(): { flags: Record<string, unknown>; userId: string | null; isCached: boolean };
}
