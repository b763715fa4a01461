/*
 * Reduces the selectors of an export to one kind and one name to show. Each selector is mapped to
 * a kind, and the set of these decides: a single kind is kept, a mixture becomes "selection".
 */
import type { ExportSelector } from "../../../../../shared/exports/export-selector.ts";

/** What a snapshot was made of, and what it is called. */
export interface SelectionIdentity {
  readonly kind: keyof typeof LABELS;
  readonly name: string;
}

const LABELS = {
  collection: "Collection",
  datagrid: "Selection",
  search: "Search results",
  "block-subtree": "Blocks",
  datastore: "Datastore",
  selection: "Selection",
} as const;

/** Selectors of several kinds are a selection like any other. */
export function identifySelection(selectors: readonly ExportSelector[], label?: string): SelectionIdentity {
  const kinds = new Set(selectors.map(selectionSourceKind));
  // Without selectors the set is empty, so the default keeps `first` defined, and the size test
  // then gives "selection" as well.
  const [first = "selection"] = kinds;
  const kind = kinds.size === 1 ? first : "selection";
  // A label of blanks trims to an empty string, which `||` replaces by the label of the kind; `??`
  // would keep it.
  return { kind, name: label?.trim() || LABELS[kind] };
}

function selectionSourceKind(selector: ExportSelector): SelectionIdentity["kind"] {
  switch (selector.type) {
    case "collection":
    case "datastore":
      return selector.type;
    case "whole-sources":
      return "datastore";
    case "resolved-results":
      return selector.source === "datagrid" ? "datagrid" : "search";
    case "block-roots":
    case "source-uid-roots":
      return "block-subtree";
    case "adapter":
      return "selection";
  }
}
