import type { RootRow } from "../working-database/rows.ts";
import { titlePage } from "./title-page.ts";

/** Gives each page a title of its own. Roam knows pages by nothing else. */
export class PageTitles {
  readonly #taken = new Set<string>();
  /** There can be ten thousands of the same title. */
  readonly #nextNumbers = new Map<string, number>();

  /** The title itself or, when it is taken, with a number: "Trip/Plan (2)". */
  take(root: RootRow): string {
    const wanted = titlePage(root);
    let title = wanted;
    for (let number = this.#nextNumbers.get(wanted) ?? 2; this.#taken.has(title); number++) {
      title = `${wanted} (${number})`;
      this.#nextNumbers.set(wanted, number + 1);
    }
    this.#taken.add(title);
    return title;
  }
}
