import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { keptOptionsOf } from "../import-options.tsx";

/**
 * What a folder's import is to leave out, as other rows bring it. A source that is there already keeps to its own
 * settings, or it would lose files. Where these leave out such places, they do so with new ones.
 */
export function leaveOutOthers(
  places: readonly string[] = [],
  target?: UiDatastore,
): readonly string[] | undefined {
  const { userExcludes } = keptOptionsOf(target);
  const known = Array.isArray(userExcludes) ? userExcludes : [];
  const added = places.filter((place) => !known.includes(place));
  const isSharedOut = !target || added.length < places.length;
  return isSharedOut && added.length > 0 ? [...known, ...added] : undefined;
}
