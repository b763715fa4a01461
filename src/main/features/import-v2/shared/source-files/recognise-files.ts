import { CONTENT, FileMatches, PLACE, PLAIN_NAME, type SourceFile } from "./file-matches.ts";
import type { NotedFile } from "./noted-files.ts";
import { isGone } from "./place-of.ts";
import { tellApart } from "./tell-apart.ts";

export type ChosenFile = SourceFile & Required<Pick<SourceFile, "path">>;

/**
 * Gives each chosen file its name in the archive: that of the earlier file that lay at its place, had its content, or was
 * called so and is gone. Another gets the next free one.
 */
export function recogniseFiles(
  chosen: readonly ChosenFile[],
  noted: readonly NotedFile[],
): ReadonlyMap<string, string> {
  const matches = new FileMatches(chosen, noted);
  matches.take(matches.pairsBy(PLACE));
  matches.take(matches.pairsBy(CONTENT));
  matches.take(matches.pairsBy(PLAIN_NAME).filter(({ earlier }) => isGone(earlier.path)));
  const others = chosen.filter((file) => !matches.get(file));
  const free = tellApart(
    others.map(({ name, path: sourcePath }) => ({ name, sourcePath })),
    noted.map(({ name }) => name),
  );
  return new Map([
    ...chosen.map((file) => [file.name, matches.get(file)?.name ?? file.name] as const),
    ...others.map((file, index) => [file.name, free[index]!.name] as const),
  ]);
}
