import type { ShellWindow, ShellWindows, WindowOptions } from "../api/window.ts";

/** Stands for the windows while the browser still starts: there are none yet, and whoever creates one waits. */
export class EarlyWindows implements ShellWindows {
  readonly #opening: Promise<ShellWindows>;
  #windows: ShellWindows | undefined;

  constructor(opening: Promise<ShellWindows>) {
    this.#opening = opening;
    void opening.then((windows) => {
      this.#windows = windows;
    });
  }

  async create(options: WindowOptions): Promise<ShellWindow> {
    return (await this.#opening).create(options);
  }

  all(): readonly ShellWindow[] {
    return this.#windows?.all() ?? [];
  }

  focused(): ShellWindow | undefined {
    return this.#windows?.focused();
  }

  byId(id: number): ShellWindow | undefined {
    return this.#windows?.byId(id);
  }

  async takeLastWords(): Promise<void> {
    await this.#windows?.takeLastWords();
  }

  readonly on: ShellWindows["on"] = (name, listener) => {
    let isWanted = true;
    let stopListening = () => {
      isWanted = false;
    };
    void this.#opening.then((windows) => {
      if (isWanted) stopListening = windows.on(name, listener);
    });
    return () => stopListening();
  };
}
