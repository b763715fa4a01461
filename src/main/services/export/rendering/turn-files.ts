import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";

/** As Markdown has it, as a marked tag, or as notes have it. */
const STORED_FILE =
  /<en-media type="[^"]*" hash="(\w+)"\/>|!?\[[^\]\n]*\]\((resources\/[^\s)]+)\)|\uFDD0[\w-]+<\w+ (?:src|href)="(resources\/[^"]+)"[^\uFDD0]*\uFDD0/g;

/** What comes with a turn is shown by the turn itself, and not always by the texts in it. */
export class TurnFiles {
  readonly #links: Map<string, string>;

  constructor(turn: DocumentRow) {
    const found = textOf(turn).matchAll(STORED_FILE);
    this.#links = new Map(Array.from(found, ([link, ...targets]) => [targets.find(Boolean) ?? "", link]));
  }

  /** As the turn has them. */
  get links(): readonly string[] {
    return [...this.#links.values()];
  }

  leaveOutThoseIn(row: DocumentRow): void {
    for (const target of this.#links.keys()) if (textOf(row).includes(target)) this.#links.delete(target);
  }
}
