import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";

/**
 * The paths of files that could come in together. If several sources know one of them each, these are to go on with their
 * own.
 */
export function separateKnown(
  paths: readonly string[],
  datastores: readonly UiDatastore[],
): readonly (readonly string[])[] {
  const places = new Set(datastores.map(({ sourceUri }) => sourceUri));
  const known = paths.filter((path) => places.has(path));
  if (known.length < 2) return [paths];
  const others = paths.filter((path) => !places.has(path));
  return [...known.map((path) => [path]), ...(others.length > 0 ? [others] : [])];
}
