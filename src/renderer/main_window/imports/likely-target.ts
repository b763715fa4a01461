import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { isSamePlace } from "../../../../shared/datasources/is-same-place.ts";
import type { Importer } from "./importers.ts";
import { type FoundExport, isOwnFolder, nameWithoutEnding } from "./recognise-export.ts";

/** The source that was read from the same place. Several files have none together. */
export const findOfSamePlace = (
  found: FoundExport | undefined,
  importer: Importer,
  updatable: readonly UiDatastore[],
): UiDatastore | undefined =>
  found && !found.files
    ? updatable.find(({ sourceUri }) => isSamePlace(sourceUri, found.path, importer))
    : undefined;

/**
 * The GUID of the source that an export is known to belong to, or null for a new one. Undefined when only a person can
 * tell: an export could be one of any source.
 */
export function findLikelyTarget(
  found: FoundExport,
  importer: Importer,
  updatable: readonly UiDatastore[],
): string | null | undefined {
  const ofAccount = updatable.find(({ guid }) => guid === found.owner?.source?.guid);
  if (ofAccount) return ofAccount.guid;
  const ofSamePlace = findOfSamePlace(found, importer, updatable);
  if (found.isProven && ofSamePlace) return ofSamePlace.guid;
  // A person may keep several notebooks, but "Notes 2026" can hold those of "Notes 2025" as they are now.
  const isKnownByName = !found.folderContents && updatable.some((source) => isOfSeries(found.name, source));
  return isOwnFolder(found, importer) && !isKnownByName ? null : undefined;
}

/** Whether a source is called like a folder, or was read from one that was, but for a date, a number or the like. */
function isOfSeries(folderName: string, { name, sourceUri }: UiDatastore): boolean {
  const series = nameSeries(folderName);
  return series !== "" && [name, nameInPath(sourceUri)].some((each) => nameSeries(each) === series);
}

/** "notes" for "Notes 2026-05" and "Notes (3f2a).zip". */
const nameSeries = (name: string): string =>
  nameWithoutEnding(name)
    .toLowerCase()
    .replace(/[\p{L}\p{N}]*\p{N}[\p{L}\p{N}]*/gu, "")
    .replace(/[^\p{L}]/gu, "");

const nameInPath = (path: string | null): string => path?.split(/[\\/]/).findLast(Boolean) ?? "";

/**
 * The source that is called most like an export, or was read from one that is: "Notes May" for "Notes June.zip". Of several, the
 * one that has changed last.
 */
export function findNamedAlike<Source extends Pick<UiDatastore, "name" | "sourceUri" | "editedTime">>(
  exportName: string,
  sources: readonly Source[],
): Source | undefined {
  const likenessOf = ({ name, sourceUri }: Source) =>
    Math.max(...[name, nameInPath(sourceUri)].map((each) => countShared(each, exportName)));
  return sources.toSorted(
    (one, other) => likenessOf(other) - likenessOf(one) || Number(other.editedTime) - Number(one.editedTime),
  )[0];
}

/** How many letters two names have in common at their beginning and their end. */
function countShared(one: string, other: string): number {
  const [letters = [], others = []] = [one, other].map((name) => [...nameWithoutEnding(name).toLowerCase()]);
  const most = Math.min(letters.length, others.length);
  let start = 0;
  while (start < most && letters[start] === others[start]) start++;
  let end = 0;
  while (end < most - start && letters.at(-1 - end) === others.at(-1 - end)) end++;
  return start + end;
}
