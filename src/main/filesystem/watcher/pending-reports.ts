/** Puts off what is to be said of an item until nothing more happens to it. */
export class PendingReports {
  readonly #delayMs: number;
  /** By the item's path. */
  readonly #debounceTimers = new Map<string, { readonly uriRoot: string; readonly timer: NodeJS.Timeout }>();

  constructor(delayMs: number) {
    this.#delayMs = delayMs;
  }

  /** Replaces an earlier report of the same item. */
  schedule({ path, uriRoot }: { readonly path: string; readonly uriRoot: string }, report: () => void): void {
    this.cancel(path);
    const timer = setTimeout(() => {
      this.#debounceTimers.delete(path);
      report();
    }, this.#delayMs);
    this.#debounceTimers.set(path, { uriRoot, timer });
  }

  cancel(path: string): void {
    clearTimeout(this.#debounceTimers.get(path)?.timer);
    this.#debounceTimers.delete(path);
  }

  cancelBelow(folder: string): void {
    this.#cancelWhere((path) => path.startsWith(`${folder}/`));
  }

  /** Keeps only the reports of items that belong to one of these roots. Returns how many were dropped. */
  keepOnly(uriRoots: readonly string[]): number {
    return this.#cancelWhere((_, uriRoot) => !uriRoots.includes(uriRoot));
  }

  #cancelWhere(matches: (path: string, uriRoot: string) => boolean): number {
    const cancelled = [...this.#debounceTimers].filter(([path, { uriRoot }]) => matches(path, uriRoot));
    for (const [path] of cancelled) this.cancel(path);
    return cancelled.length;
  }
}
