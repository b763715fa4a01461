import { rm, rmdir } from "node:fs/promises";
import { Destination } from "./destination.ts";

/** The folder that somebody chose, with whatever else is in it. */
export class ChosenFolder extends Destination {
  readonly #added: string[] = [];

  constructor(path: string) {
    super(path, path);
  }

  override noteNew(path: string): void {
    this.#added.push(path);
  }

  override async finish(): Promise<string> {
    return this.path;
  }

  override async discard(): Promise<void> {
    // Folders came before what is in them. Others may have put something there meanwhile.
    for (const path of this.#added.reverse()) await rm(path).catch(() => rmdir(path).catch(() => {}));
  }
}
