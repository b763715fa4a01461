import { posix } from "node:path";
import { PACKAGE_SIDECAR_FILENAME } from "../../packaging/package-sidecar.ts";
import { safeFileName } from "../../packaging/safe-file-name.ts";

/** The files that notes show, where the links of these lead. */
export class RestoredFiles {
  /** The names of stored files by their places in the exported folder. */
  readonly places = new Map<string, string>();
  readonly #taken = new Map<string, string>();
  readonly #found = new Set<string>();
  readonly #foundByName = new Set<string>();
  /** Some link to them leads where they can't lie. */
  readonly #lost = new Set<string>();

  restore(storedName: string, place: string): void {
    const key = toKey(place);
    if (!isFree(place) || (this.#taken.get(key) ?? storedName) !== storedName) {
      this.#lost.add(storedName);
      return;
    }
    this.#taken.set(key, storedName);
    this.places.set(place, storedName);
    this.#found.add(storedName);
    this.#foundByName.add(toNameKey(storedName, place));
  }

  /** Whether it lies anywhere under the name that it would have at this place. */
  hasNamed(storedName: string, place: string): boolean {
    return this.#foundByName.has(toNameKey(storedName, place));
  }

  isFoundByAll(storedName: string): boolean {
    return this.#found.has(storedName) && !this.#lost.has(storedName);
  }
}

/** Many systems take "Map.png" and "map.png" for the same file. */
const toKey = (place: string): string => place.normalize("NFC").toUpperCase();

const toNameKey = (storedName: string, place: string): string =>
  posix.join(storedName, posix.basename(place));

/** Neither outside of the folder, nor under a name that a system refuses, nor in the place of another file. */
function isFree(place: string): boolean {
  if (place === PACKAGE_SIDECAR_FILENAME || /\.md$/i.test(place)) return false;
  return place.split("/").every((name) => name !== "" && safeFileName(name) === name.normalize("NFC"));
}
