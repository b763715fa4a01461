import { basename, posix } from "node:path";
import { toPlainName } from "../to-plain-name.ts";

export interface SourceFile {
  /** Under which the archive keeps it, and by which its entries tell it. */
  readonly name: string;
  readonly path?: string | undefined;
  /** The SHA-256 of its content, in hexadecimal. */
  readonly checksum?: string | undefined;
}

export interface FilePair<Chosen, Earlier> {
  readonly chosen: Chosen;
  readonly earlier: Earlier;
}

type Keys = (file: SourceFile) => readonly (string | undefined)[];

/** What the archive adds to the name of a file to tell it from others. */
const MARK = /-[0-9a-f]{8}(?=(?:\.[^.]*)?$)/;

/** The same for files that may be one, although they are called a little differently. */
export const toLikelyName = (name: string): string => toPlainName(name.replace(MARK, ""));

/** What a file may be called where it lies. */
export function ownNamesOf({ name, path }: SourceFile): readonly string[] {
  const known = posix.basename(name);
  return [known, path === undefined ? known.replace(MARK, "") : basename(path)];
}

/** Whether a file that the vault knows by a name is called quite differently by now. */
export const isRenamed = (name: string, ownName: string): boolean =>
  !ownNamesOf({ name }).map(toPlainName).includes(toPlainName(ownName));

/** What people know a file by: "invoice.pdf", also if the archive had to tell it from another one. */
export const readableNameOf = (name: string): string => name.replace(MARK, "");

export const CONTENT: Keys = ({ checksum }) => [checksum];
export const PLACE: Keys = ({ path }) => [path];
export const PLAIN_NAME: Keys = (file) => ownNamesOf(file).map(toPlainName);

/** Which earlier file each chosen one is, found by one evidence after the other. None is taken twice. */
export class FileMatches<Chosen extends SourceFile, Earlier extends SourceFile> {
  readonly #found = new Map<Chosen, Earlier>();
  readonly #openChosen: Set<Chosen>;
  readonly #openEarlier: Set<Earlier>;

  constructor(chosen: readonly Chosen[], earlier: readonly Earlier[]) {
    this.#openChosen = new Set(chosen);
    this.#openEarlier = new Set(earlier);
  }

  get(chosen: Chosen): Earlier | undefined {
    return this.#found.get(chosen);
  }

  /** Of the files that are left, those that have something in common. */
  pairsBy(keysOf: Keys): FilePair<Chosen, Earlier>[] {
    const earlierByKey = new Map<string, Set<Earlier>>();
    for (const earlier of this.#openEarlier) {
      for (const key of keysOf(earlier)) {
        if (key !== undefined) earlierByKey.set(key, (earlierByKey.get(key) ?? new Set()).add(earlier));
      }
    }
    return [...this.#openChosen].flatMap((chosen) => {
      const found = keysOf(chosen).flatMap((key) => [
        ...((key !== undefined && earlierByKey.get(key)) || []),
      ]);
      return [...new Set(found)].map((earlier) => ({ chosen, earlier }));
    });
  }

  /** The first pairs count. */
  take(pairs: readonly FilePair<Chosen, Earlier>[]): void {
    for (const { chosen, earlier } of pairs) {
      if (!this.#openChosen.has(chosen) || !this.#openEarlier.has(earlier)) continue;
      this.#found.set(chosen, earlier);
      this.#openChosen.delete(chosen);
      this.#openEarlier.delete(earlier);
    }
  }
}
