import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { BROUGHT_BY_OTHERS } from "../../../../../shared/imports/brought-by-others.ts";
import { keptOptionsOf } from "../import-options.tsx";
import type { SeveralRow } from "./several-draft.ts";

/** What other rows bring of a row's folder, and what they did before. A source counts such places from its own folder. */
export function listBroughtByOthers(
  { broughtByOthers = [], paths }: Pick<SeveralRow, "broughtByOthers" | "paths">,
  target: UiDatastore | undefined,
): readonly string[] | undefined {
  if (broughtByOthers.length === 0 || (target && target.sourceUri !== paths[0])) return undefined;
  const known = keptOptionsOf(target)[BROUGHT_BY_OTHERS];
  return [...new Set([...(Array.isArray(known) ? known : []), ...broughtByOthers])];
}
