import { posix } from "node:path";

/**
 * Finds what notes refer to among the files of their folder, as the programs do that they are written with: whatever the
 * case, and by name alone. All paths begin in the folder, and nothing outside of it can be found.
 */
export class FolderIndex {
  readonly #all: ReadonlySet<string>;
  /** As their files are called. */
  readonly #paths = new Map<string, string>();
  /** By the last part. */
  readonly #keys = new Map<string, string[]>();
  /** Many notes refer to the same few by name, of which a folder may hold thousands: "README". */
  readonly #nearest = new Map<string, string | undefined>();

  /** Where two paths differ only by the case, the first one is found, unless a link has the other to the letter. */
  constructor(paths: Iterable<string>) {
    this.#all = new Set(paths);
    for (const path of this.#all) this.#add(path);
  }

  find(link: string, notePath: string): string | undefined {
    const folder = posix.dirname(toKey(notePath));
    for (const written of readingsOf(link)) {
      if (written === "") return notePath;
      const exact = posix.join(posix.dirname(notePath), written);
      if (this.#all.has(exact)) return exact;
      const wanted = toKey(written);
      const fromTop = posix.join("/", wanted).slice(1);
      const path = this.#at(posix.join(folder, wanted)) ?? this.#at(fromTop) ?? this.#findNearest(fromTop);
      if (path !== undefined) return path;
    }
    return undefined;
  }

  #add(path: string): void {
    const key = toKey(path);
    if (this.#paths.has(key)) return;
    this.#paths.set(key, path);
    const name = posix.basename(key);
    const keys = this.#keys.get(name);
    if (keys) keys.push(key);
    else this.#keys.set(name, [key]);
  }

  /** Links to notes mostly leave out how their files end. */
  #at(key: string): string | undefined {
    return this.#paths.get(key) ?? this.#paths.get(`${key}.md`) ?? this.#paths.get(`${key}.markdown`);
  }

  #findNearest(wanted: string): string | undefined {
    if (!this.#nearest.has(wanted)) this.#nearest.set(wanted, this.#findByEnd(wanted));
    return this.#nearest.get(wanted);
  }

  /** The nearest to the top whose path ends so. */
  #findByEnd(wanted: string): string | undefined {
    const name = posix.basename(wanted);
    const [nearest] = [name, `${name}.md`, `${name}.markdown`]
      .flatMap((each) => this.#keys.get(each) ?? [])
      .filter((key) => `/${withoutEnding(key)}`.endsWith(`/${withoutEnding(wanted)}`))
      .sort((one, other) => one.length - other.length);
    return nearest === undefined ? undefined : this.#paths.get(nearest);
  }
}

const toKey = (path: string): string => path.normalize("NFC").toLowerCase().replaceAll("\\", "/");

const withoutEnding = (path: string): string => path.replace(/\.(?:md|markdown)$/, "");

/** It may lead to a heading, and most programs write a blank as "%20". */
function readingsOf(link: string): ReadonlySet<string> {
  const path = link.replace(/#.*$/s, "").trim();
  try {
    return new Set([path, decodeURIComponent(path)]);
  } catch {
    return new Set([path]);
  }
}
