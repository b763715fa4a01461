import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { Importer } from "./importers.ts";
import { type FoundExport, isOwnFolder } from "./recognise-export.ts";

interface Candidates {
  /** The sources that the export could bring up to date. */
  readonly updatable: readonly UiDatastore[];
  /** The one of them that was read from the same place. */
  readonly ofSamePath: UiDatastore | undefined;
}

/**
 * The GUID of the source that an export is known to belong to, or null for a new one. Undefined when only a person can
 * tell: an export could be a newer one of any source.
 */
export function findLikelyTarget(
  found: FoundExport,
  importer: Pick<Importer, "guide">,
  { updatable, ofSamePath }: Candidates,
): string | null | undefined {
  const ofAccount = updatable.find(({ guid }) => guid === found.owner?.source?.guid);
  if (ofAccount) return ofAccount.guid;
  if (found.isProven && ofSamePath) return ofSamePath.guid;
  // A person may keep several notebooks.
  return isOwnFolder(found, importer) ? null : undefined;
}
