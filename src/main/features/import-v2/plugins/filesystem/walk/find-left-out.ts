import { existsSync } from "node:fs";
import { join, posix } from "node:path";
import { pathWithin } from "../../../shared/source-files/place-of.ts";
import type { PlaceInSource } from "../place-in-source.ts";

export interface LeftOut {
  /** As `matchesPattern` reads them, for the chosen folder. */
  readonly rules: readonly string[];
  /** What the places were called that may lie elsewhere by now, as the folders around them are gone. */
  readonly lostNames: ReadonlySet<string>;
}

/** What an update leaves out by the rules of its source. Places count from the source's own folder, whichever it reads. */
export function findLeftOut(
  rules: readonly string[],
  chosenFolder: string,
  sourceFolder: string,
  chosen: PlaceInSource,
): LeftOut {
  const places = rules.flatMap((rule) => toPlace(rule) ?? []);
  const lost = places.filter((place) => !isThere(sourceFolder, posix.dirname(place)));
  return {
    rules: rules.flatMap((rule) => {
      const place = toPlace(rule);
      if (place === undefined) return rule;
      const path = findFromChosen(place, chosenFolder, chosen);
      return path === undefined ? [] : `/${path}`;
    }),
    lostNames: new Set(lost.map((place) => posix.basename(place))),
  };
}

/** Where the vault has something of this name that has left its place, by the paths of its files. */
export function findMissingNamesakes(
  name: string,
  files: readonly string[],
  sourceFolder: string,
): readonly string[] {
  const paths = files.flatMap((file) => {
    const start = `/${file}/`.indexOf(`/${name}/`);
    return start < 0 ? [] : file.slice(0, start + name.length);
  });
  return [...new Set(paths)].filter((path) => !existsSync(join(sourceFolder, path)));
}

/** The path that a rule names, from the source's folder down. Nothing for names and endings. */
function toPlace(rule: string): string | undefined {
  if (rule.startsWith("/")) return rule.slice(1).normalize();
  const path = rule.replace(/\/\*\*$/, "");
  return path.includes("/") && !path.includes("*") ? path.normalize() : undefined;
}

function findFromChosen(
  place: string,
  chosenFolder: string,
  { path, isForeign, ownFolder }: PlaceInSource,
): string | undefined {
  if (ownFolder !== undefined) return `${pathWithin(chosenFolder, ownFolder)}/${place}`;
  if (path === "" || isForeign) return place;
  const start = `${path.normalize()}/`;
  return place.startsWith(start) ? place.slice(start.length) : undefined;
}

/** Some systems write "ü" as two signs, and not all find it by the one. */
const isThere = (folder: string, path: string): boolean =>
  ["NFC", "NFD"].some((form) => existsSync(join(folder, path.normalize(form))));
