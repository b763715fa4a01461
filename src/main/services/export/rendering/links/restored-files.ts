import { posix } from "node:path";
import { PACKAGE_SIDECAR_FILENAME } from "../../packaging/package-sidecar.ts";
import { safeFileName } from "../../packaging/safe-file-name.ts";
import { placeOfLink } from "../../transform/place-of-link.ts";

/** `![[sea.png]]` */
export interface NamedFile {
  readonly storedName: string;
  readonly link: string;
  readonly notePath: string;
}

/** The files that notes show, where the links of these lead. */
export class RestoredFiles {
  /** The names of stored files by their places in the exported folder. */
  readonly places = new Map<string, string>();
  readonly #taken = new Map<string, string>();
  readonly #found = new Set<string>();
  /** The names of stored files by what they are called. */
  readonly #byName = new Map<string, Set<string>>();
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
    this.#filesCalled(place).add(storedName);
  }

  /** To be called last. A name finds its file wherever that lies, and of several the one beside the note. */
  restoreNamed(files: readonly NamedFile[]): void {
    const wanted = files.map((file) => ({
      ...file,
      place: placeOfLink({ link: file.link, isByName: true }, ""),
    }));
    const left = new Set(wanted.filter(({ storedName, place }) => !this.#filesCalled(place).has(storedName)));
    for (const { storedName, place } of wanted) this.#filesCalled(place).add(storedName);
    for (const file of wanted) {
      const { storedName, place, notePath } = file;
      const hasRivals = this.#filesCalled(place).size > 1;
      if (hasRivals) this.restore(storedName, posix.join(posix.dirname(notePath), posix.basename(place)));
      else if (left.has(file)) this.restore(storedName, place);
    }
  }

  #filesCalled(place: string): Set<string> {
    const name = toKey(posix.basename(place));
    const files = this.#byName.get(name) ?? new Set();
    this.#byName.set(name, files);
    return files;
  }

  isFoundByAll(storedName: string): boolean {
    return this.#found.has(storedName) && !this.#lost.has(storedName);
  }
}

/** Many systems take "Map.png" and "map.png" for the same file. */
const toKey = (place: string): string => place.normalize("NFC").toUpperCase();

/** Neither outside of the folder, nor under a name that a system refuses, nor in the place of another file. */
function isFree(place: string): boolean {
  if (place === PACKAGE_SIDECAR_FILENAME || /\.md$/i.test(place)) return false;
  return place.split("/").every((name) => name !== "" && safeFileName(name) === name.normalize("NFC"));
}
