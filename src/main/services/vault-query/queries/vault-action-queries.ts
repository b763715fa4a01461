import { BLOCK_NAVIGATION_QUERIES } from "../../block-navigation/queries/block-navigation-queries.ts";
import { GRAPH_QUERIES } from "../../graph/query/queries/graph-queries.ts";
import { findMissingThings } from "../../reading-scope/find-missing-things.ts";
import { searchVaultTexts } from "../../search/full-text/search-vault-texts.ts";
import { AGGREGATE_QUERIES } from "../aggregates/aggregate-queries.ts";
import { readDocumentPage } from "../documents/queries/read-document-page.ts";
import { FILTER_QUERIES } from "../filtering/filter-queries.ts";
import { HYDRATION_QUERIES } from "../hydration/queries/hydration-queries.ts";
import { findLexicalClusters } from "../lexical/find-lexical-clusters.ts";
import { findToldBlocks } from "../lookup/find-told-blocks.ts";
import { refineVisibleBlocks } from "../refinement/refine-visible-blocks.ts";
import { groupBlocksByDatastore } from "../reparse/group-blocks-by-datastore.ts";

/** What actions ask of a vault. Each runs in a thread. */
export const VAULT_ACTION_QUERIES = {
  vaultTexts: searchVaultTexts,
  lexicalClusters: findLexicalClusters,
  toldBlocks: findToldBlocks,
  documentPage: readDocumentPage,
  refinedBlocks: refineVisibleBlocks,
  missingThings: findMissingThings,
  reparseGroups: groupBlocksByDatastore,
  ...FILTER_QUERIES,
  ...AGGREGATE_QUERIES,
  ...BLOCK_NAVIGATION_QUERIES,
  ...HYDRATION_QUERIES,
  ...GRAPH_QUERIES,
};
