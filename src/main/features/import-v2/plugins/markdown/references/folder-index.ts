import { posix } from "node:path";
import type { MarkdownFileEntry } from "../source/markdown-file-entry.ts";

/** What a reference leads to: a note that was imported, or a file beside the notes. */
export type ReferenceTarget = { readonly noteUid: string } | { readonly path: string };

/** Finds what notes refer to, as the programs do that they are written with: whatever the case, and by name alone. */
export class FolderIndex {
  readonly #targets = new Map<string, ReferenceTarget>();
  /** By the last part. */
  readonly #paths = new Map<string, string[]>();

  constructor(notes: readonly MarkdownFileEntry[], otherFiles: ReadonlyMap<string, string>) {
    for (const { relativePath } of notes) this.#add(relativePath, { noteUid: relativePath });
    for (const [relativePath, path] of otherFiles) this.#add(relativePath, { path });
  }

  find(link: string, notePath: string): ReferenceTarget | undefined {
    const folder = posix.dirname(toKey(notePath));
    for (const written of readingsOf(link)) {
      if (written === "") return { noteUid: notePath };
      const wanted = toKey(written);
      const fromTop = posix.join("/", wanted).slice(1);
      const target = this.#at(posix.join(folder, wanted)) ?? this.#at(fromTop) ?? this.#findByEnd(fromTop);
      if (target) return target;
    }
    return undefined;
  }

  #add(relativePath: string, target: ReferenceTarget): void {
    const key = toKey(relativePath);
    if (this.#targets.has(key)) return;
    this.#targets.set(key, target);
    const name = posix.basename(key);
    const paths = this.#paths.get(name);
    if (paths) paths.push(key);
    else this.#paths.set(name, [key]);
  }

  /** Links to notes mostly leave out how their files end. */
  #at(key: string): ReferenceTarget | undefined {
    return this.#targets.get(key) ?? this.#targets.get(`${key}.md`) ?? this.#targets.get(`${key}.markdown`);
  }

  /** The nearest to the top whose path ends so. */
  #findByEnd(wanted: string): ReferenceTarget | undefined {
    const name = posix.basename(wanted);
    const [nearest] = [name, `${name}.md`, `${name}.markdown`]
      .flatMap((each) => this.#paths.get(each) ?? [])
      .filter((path) => `/${withoutEnding(path)}`.endsWith(`/${withoutEnding(wanted)}`))
      .sort((one, other) => one.length - other.length);
    return nearest === undefined ? undefined : this.#targets.get(nearest);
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
