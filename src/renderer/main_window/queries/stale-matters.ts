import type { QueryKey } from "@tanstack/react-query";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";

/** Almost everything that is shown of a vault is made of these. */
const FOUNDATIONS: readonly string[] = ["blocks", "datastores", "datasources", "activities", "resources"];

/** What shows rows that it isn't named after. */
const SHOWN_AS: Readonly<Record<string, readonly string[]>> = {
  "augmentation-jobs": ["augmentation-jobs", "embedding-coverage"],
  // Lists tell of each bookmark whether its page is still there.
  "link-previews": ["link-previews", "changed"],
  // The history says of each import how good it was.
  fidelity: ["fidelity", "history"],
  "eventstore-operations": ["tasks", "imports", "import", "other-imports"],
};

/** What of a vault's content must be read again; `undefined` is all of it. */
export function listStaleMatters({ entities }: Partial<CacheInvalidation>): readonly (string | undefined)[] {
  if (!entities || entities.some((entity) => FOUNDATIONS.includes(entity))) return [undefined];
  return entities.flatMap((entity) => SHOWN_AS[entity] ?? entity);
}

/** Keys begin with the family, the vault's id and the matter. */
export function belongsTo([ownFamily, , ownMatter]: QueryKey, family: string, matter?: string): boolean {
  return ownFamily === family && (matter === undefined || ownMatter === matter);
}
