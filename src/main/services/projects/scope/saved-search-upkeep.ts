/** Has the saved searches of a vault run again. However often that is asked for during a run, one more follows. */
export class SavedSearchUpkeep {
  readonly #search: (vaultId: string) => Promise<void>;
  readonly #awaited = new Set<string>();
  #lastRun = Promise.resolve();

  /** The search must not fail. */
  constructor(search: (vaultId: string) => Promise<void>) {
    this.#search = search;
  }

  request(vaultId: string): void {
    if (this.#awaited.has(vaultId)) return;
    this.#awaited.add(vaultId);
    this.#lastRun = this.#lastRun.then(() => {
      this.#awaited.delete(vaultId);
      return this.#search(vaultId);
    });
  }
}
