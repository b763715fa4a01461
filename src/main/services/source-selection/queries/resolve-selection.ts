/*
 * Answers a whole request for sources. Each selector is resolved by itself against the same view
 * of the vault, and the answers are merged into one inventory with its accounting. Texts are read
 * after that, for included blocks and only if limits were given. What found no place, the warnings
 * and the incomplete collections are gathered from the answers and the reading.
 */
import type { ExportSelector } from "../../../../../shared/exports/export-selector.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { UnmarkedItems } from "../../collections/resolution/mark-vanished-items.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import type { ResolvedSourceSet } from "../resolved-source-set.ts";
import { buildSourceInventory } from "./build-source-inventory.ts";
import { listLeftOutSources } from "./list-left-out-sources.ts";
import { readSelectedTexts, type TextLimits } from "./read-selected-texts.ts";
import { resolveCollectionSelector } from "./resolve-collection-selector.ts";
import { resolveDatastoreSelector } from "./resolve-datastore-selector.ts";
import { partPickedBlocks, resolvePickedBlocks } from "./resolve-picked-blocks.ts";
import { resolveWholeSources } from "./resolve-whole-sources.ts";
import type { SelectionView, SelectorAnswer } from "./source-entry.ts";

export interface SelectedSourcesRequest {
  readonly vaultId: string;
  readonly selectors: readonly ExportSelector[];
  readonly reader: ReadingScope;
  readonly texts?: TextLimits | undefined;
}

export interface SelectedSources extends ResolvedSourceSet {
  readonly incompleteCollections: readonly UnmarkedItems[];
}

/** Finds all that was picked, as of one moment. To be done in a thread. */
export function resolveSelection(
  vault: QueryConnection,
  { vaultId, selectors, reader, texts }: SelectedSourcesRequest,
): SelectedSources {
  // The hidden datastores are looked up once and shared, so that all selectors judge by the same
  // set.
  const view = { vault, vaultId, reader, hiddenDatastores: findHiddenDatastores(vault.raw, reader) };
  const answers = selectors.map((selector) => resolveSelector(view, selector));
  // The entries stay grouped by selector, as an item of the inventory tells by index which
  // selectors picked it.
  const { sourceInventory, sourceAccounting } = buildSourceInventory(answers.map(({ entries }) => entries));
  const included = sourceInventory.filter(({ status }) => status === "included");
  // A whole datastore is included without a block id, and so has no text to read.
  const blockIds = included.flatMap(({ blockId }) => blockId ?? []);
  const read = texts ? readSelectedTexts(vault, blockIds, texts, reader) : { texts: [], warnings: [] };
  const { texts: projectionSources } = read;
  // Where no texts were asked for, the number of included sources is passed on instead, so that
  // none is listed for want of room. With 12 included blocks and 9 texts, the last three are
  // listed.
  return {
    inventoryJson: JSON.stringify(sourceInventory),
    sourceAccounting,
    projectionSources,
    leftOut: listLeftOutSources(sourceInventory, texts ? projectionSources.length : included.length),
    warnings: [...answers.flatMap(({ warning }) => warning ?? []), ...read.warnings],
    incompleteCollections: answers.flatMap(({ incompleteCollection }) => incompleteCollection ?? []),
  };
}

/**
 * There is no default case, so under strict checks a new type of selector fails to compile until
 * it is handled here.
 */
function resolveSelector(view: SelectionView, selector: ExportSelector): SelectorAnswer {
  switch (selector.type) {
    case "block-roots":
    case "source-uid-roots":
      // Each of the two types brings its own list, of ids or of uids, and the other one falls back
      // to empty.
      return { entries: resolvePickedBlocks(view, { ...selector, kind: "block" }) };
    case "resolved-results": {
      const picked = partPickedBlocks(selector.results);
      const kind = "search-result";
      return {
        entries: resolvePickedBlocks(view, { ...picked, kind, missingPrefix: "missing:result:block" }),
      };
    }
    case "datastore":
      return resolveDatastoreSelector(view, selector);
    case "collection":
      return resolveCollectionSelector(view, selector);
    case "whole-sources":
      return resolveWholeSources(view, selector);
    case "adapter":
      return refuseAdapter(selector.adapterId);
  }
}

/**
 * Answers with a disabled entry and a warning instead of throwing, so that the other selectors are
 * still resolved.
 */
function refuseAdapter(adapterId: string): SelectorAnswer {
  const sourceId = `adapter:${adapterId}`;
  const message = `Context package adapter selector is not registered: ${adapterId}.`;
  return {
    entries: [{ sourceId, kind: "block", status: "disabled", reason: "adapter selector not registered" }],
    warning: { code: "adapter-selector-deferred", message, sourceId },
  };
}
