/*
 * Combines the scope of a question with what its reader may see into one list of datastores.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import type { GraphQuestion } from "../graph-questions.ts";

/** The datastores whose blocks count as evidence for who asks. Undefined for all of them. */
export function findEvidenceDatastores(
  vault: QueryConnection,
  { scope, reader }: Pick<GraphQuestion, "scope" | "reader">,
): number[] | undefined {
  // Undefined lifts the filter altogether, whereas an empty list lets no block count, so the two
  // must not be mixed up.
  if (scope === "unrestricted" && !reader.isForAi) return undefined;
  const hidden = findHiddenDatastores(vault.raw, reader);
  const isVisible = (id: number) => !hidden.has(id);
  if (scope !== "unrestricted") return scope.datastoreIds.filter(isVisible);
  return vault
    .all<{ id: number }>("SELECT _id AS id FROM datastore")
    .map(({ id }) => id)
    .filter(isVisible);
}
