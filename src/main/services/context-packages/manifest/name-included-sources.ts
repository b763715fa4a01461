import type { ContextPackageManifest } from "../../../../../shared/context-packages/package-manifest.ts";
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";

/**
 * For readers who may not see all of the vault. The source id of a file is its path, so that the manifest only counts the
 * sources that were left out, and tells why.
 */
export function nameIncludedSources(manifest: ContextPackageManifest): ContextPackageManifest {
  const included = manifest.sourceInventory.filter(isIncluded);
  const knownUids = new Set(included.flatMap(({ sourceUid }) => sourceUid ?? []));
  return {
    ...manifest,
    selectors: manifest.selectors.map((selector) => nameKnownSources(selector, knownUids)),
    sourceInventory: manifest.sourceInventory.map((source, index) =>
      isIncluded(source) ? source : withoutName(source, index),
    ),
  };
}

const isIncluded = ({ status }: SourceInventoryItem) => status === "included";

function withoutName(
  { selectorIndexes, kind, status, reason }: SourceInventoryItem,
  index: number,
): SourceInventoryItem {
  return { sourceId: `left-out:${index}`, selectorIndexes, kind, status, reason };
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
