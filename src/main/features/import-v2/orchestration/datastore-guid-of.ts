import type { ActiveImport } from "./active-import.ts";

/** A new datastore bears the id of its first import. */
export function datastoreGuidOf({ importId, input }: Pick<ActiveImport, "importId" | "input">): string {
  return input.datastoreId ?? importId;
}
