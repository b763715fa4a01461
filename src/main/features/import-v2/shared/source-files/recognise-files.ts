import {
  ANYTHING,
  CONTENT,
  FileMatches,
  type FilePair,
  PLAIN_NAME,
  type SourceFile,
} from "./file-matches.ts";
import type { NotedFile } from "./noted-files.ts";
import { tellApart } from "./tell-apart.ts";

/** A file with many entries, such as a notebook, that was chosen for an update. */
export type ChosenFile = SourceFile & Required<Pick<SourceFile, "path">>;

/** What the vault has from an earlier one. */
export interface EarlierEntries {
  /** By which they tell it. */
  readonly name: string;
  readonly count: number;
  /** How many of them are in each of the chosen files now, by the names of these. */
  readonly found: ReadonlyMap<string, number>;
}

type Pair = FilePair<ChosenFile, SourceFile & EarlierEntries>;

/**
 * Gives each chosen file its name in the vault: an earlier file keeps its own, and another gets the next free one. So of
 * the earlier files, those that are named here were chosen again.
 */
export function recogniseFiles(
  chosen: readonly ChosenFile[],
  entries: readonly EarlierEntries[],
  noted: readonly NotedFile[],
): ReadonlyMap<string, string> {
  const counts = new Map(entries.map((file) => [file.name, file]));
  const earlier = [
    ...noted.map((file) => ({
      count: 0,
      found: new Map<string, number>(),
      ...counts.get(file.name),
      ...file,
    })),
    ...entries.filter(({ name }) => !noted.some((file) => file.name === name)),
  ];
  const matches = new FileMatches(chosen, earlier);
  matches.take(matches.pairsBy(CONTENT));
  const namesakes = matches
    .pairsBy(PLAIN_NAME)
    .filter((pair) => countShared(pair) > 0 || pair.earlier.count === 0);
  matches.take(namesakes.sort(byLikeness));
  // It may have been renamed, unless the source has had one of its new name as well.
  const plainNames = new Set(earlier.flatMap(PLAIN_NAME));
  const renamed = matches.pairsBy(ANYTHING).filter((pair) => {
    const hasNewName = PLAIN_NAME(pair.chosen).every((name) => !plainNames.has(name!));
    return hasNewName && pair.earlier.count > 0 && countShared(pair) >= pair.earlier.count / 2;
  });
  matches.take(renamed.sort(byLikeness));

  const others = chosen.filter((file) => !matches.get(file));
  const free = tellApart(
    others.map(({ name, path: sourcePath }) => ({ name, sourcePath })),
    earlier.map(({ name }) => name),
  );
  return new Map([
    ...chosen.map((file) => [file.name, matches.get(file)?.name ?? file.name] as const),
    ...others.map((file, index) => [file.name, free[index]!.name] as const),
  ]);
}

const countShared = ({ chosen, earlier }: Pair): number => earlier.found.get(chosen.name) ?? 0;

/** Two calendars of one name may share an invitation. */
function byLikeness(one: Pair, other: Pair): number {
  const isAtPlace = ({ chosen, earlier }: Pair) => Number(chosen.path === earlier.path);
  const isCalledSo = ({ chosen, earlier }: Pair) => Number(chosen.name === earlier.name);
  return (
    countShared(other) - countShared(one) ||
    isAtPlace(other) - isAtPlace(one) ||
    isCalledSo(other) - isCalledSo(one)
  );
}
