import { ADDED_TABLES } from "../schema/vault-tables.ts";
import { addTables } from "./add-tables.ts";
import { createAugmentationJobs, createEntityGraph, indexEntityAliases } from "./steps/augmentation-steps.ts";
import {
  indexBlockSourceUids,
  indexMailConversations,
  indexNavigationFolders,
  indexNavigationTree,
  indexPostReplies,
  markEntryBlocks,
} from "./steps/block-steps.ts";
import { completeSchema, indexDeletions } from "./steps/completion-steps.ts";
import {
  addDatastoreSources,
  indexDatastoreSources,
  keepFirstDatastoreMetadata,
  keepLastDatastoreMetadata,
} from "./steps/datastore-steps.ts";
import {
  addDiscoveryIgnoring,
  addInboxDismissal,
  createDiscoveryTables,
  createInboxLedger,
  reassertDiscovery,
} from "./steps/discovery-steps.ts";
import { findEntriesByTheirWords } from "./steps/entry-steps.ts";
import {
  addDatastoreGuidsToEvents,
  addPackageVerification,
  createExportEvents,
  createRehydrationEvents,
  createReparseEvents,
  createRewindEvents,
  numberEventPackages,
} from "./steps/event-steps.ts";
import {
  createImportQuality,
  createLinkPreviews,
  dropReportsOfDeletedDatastores,
} from "./steps/import-record-steps.ts";
import {
  createProjectScopes,
  createProjects,
  nameSourcesOfFinds,
  replaceCollectionsByTags,
} from "./steps/organisation-steps.ts";
import { rebuildBlockTable } from "./steps/rebuild-block-table.ts";
import {
  findWhatIsShown,
  indexBlockProperties,
  indexBlockText,
  indexReadableText,
  indexWhatPeopleSearch,
  readIndexedTextFromBlocks,
  readMessagesOfX,
} from "./steps/text-index-steps.ts";
import type { VaultMigration } from "./vault-migration.ts";

/**
 * Every step from the first vaults to the newest version, in order. A step that was ever released keeps its meaning:
 * what comes later is a further step. Those that only bring new tables are made of `ADDED_TABLES`.
 */
export const VAULT_MIGRATIONS: readonly VaultMigration[] = [
  indexBlockText,
  createReparseEvents,
  createExportEvents,
  createProjects,
  replaceCollectionsByTags,
  readIndexedTextFromBlocks,
  addDatastoreGuidsToEvents,
  rebuildBlockTable,
  createProjectScopes,
  indexBlockProperties,
  createRehydrationEvents,
  createAugmentationJobs,
  createImportQuality,
  markEntryBlocks,
  indexNavigationTree,
  keepFirstDatastoreMetadata,
  addDatastoreSources,
  createEntityGraph,
  indexNavigationFolders,
  indexDeletions,
  indexEntityAliases,
  createLinkPreviews,
  keepLastDatastoreMetadata,
  indexBlockSourceUids,
  createInboxLedger,
  addInboxDismissal,
  indexDatastoreSources,
  createDiscoveryTables,
  addDiscoveryIgnoring,
  reassertDiscovery,
  numberEventPackages,
  addPackageVerification,
  createRewindEvents,
  completeSchema,
  indexMailConversations,
  indexPostReplies,
  indexReadableText,
  indexWhatPeopleSearch,
  nameSourcesOfFinds,
  dropReportsOfDeletedDatastores,
  readMessagesOfX,
  findEntriesByTheirWords,
  findWhatIsShown,
  ...ADDED_TABLES.map(addTables),
].toSorted((a, b) => a.version - b.version);

/** The steps that lead from one version to the other, or to the newest, in order. */
export function selectPendingVaultMigrations(
  startingVersion: number,
  targetVersion = Number.POSITIVE_INFINITY,
): VaultMigration[] {
  return VAULT_MIGRATIONS.filter(
    ({ version }) => startingVersion < version && version <= targetVersion,
  ).toSorted((a, b) => a.version - b.version);
}
