import type { ContextPackageManifest } from "../../../../../shared/context-packages/package-manifest.ts";
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";

/**
 * The source id of a file is its path, and packages are given to others: of the sources that were left out, the manifest
 * tells why, but not their names. The window names the datastores that they belong to.
 */
export function nameIncludedSources(
  manifest: ContextPackageManifest,
  { keepsDatastores = false } = {},
): ContextPackageManifest {
  const included = manifest.sourceInventory.filter(isIncluded);
  const knownUids = new Set(included.flatMap(({ sourceUid }) => sourceUid ?? []));
  return {
    ...manifest,
    selectors: manifest.selectors.map((selector) => nameKnownSources(selector, knownUids)),
    sourceInventory: manifest.sourceInventory.map((source, index) =>
      isIncluded(source) ? source : withoutName(source, index, keepsDatastores),
    ),
  };
}

const isIncluded = ({ status }: SourceInventoryItem) => status === "included";

function withoutName(
  { selectorIndexes, kind, status, datastoreId, reason }: SourceInventoryItem,
  index: number,
  keepsDatastore: boolean,
): SourceInventoryItem {
  return {
    sourceId: `left-out:${index}`,
    selectorIndexes,
    kind,
    status,
    ...(keepsDatastore && datastoreId !== undefined && { datastoreId }),
    reason,
  };
}

function nameKnownSources(selector: SourceSelector, knownUids: ReadonlySet<string>): SourceSelector {
  const isKnown = ({ sourceUid }: { readonly sourceUid?: string | undefined }) =>
    sourceUid === undefined || knownUids.has(sourceUid);
  switch (selector.type) {
    case "source-uid-roots":
      return { ...selector, sourceUids: selector.sourceUids.filter((uid) => knownUids.has(uid)) };
    case "resolved-results":
      return { ...selector, results: selector.results.filter(isKnown) };
    case "datastore":
      return { ...selector, roots: selector.roots?.filter(isKnown) };
    default:
      return selector;
  }
}
