import type { TableDefinition } from "../../tables/table-definition.ts";
import { augmentationJobs } from "./augmentation-tables.ts";
import { vaultCollection, vaultCollectionItem, vaultCollectionProject } from "./collection-tables.ts";
import {
  annotationBlockIndex,
  annotationBlockTypes,
  annotationMarkIndex,
  annotationMarkTypes,
  block,
  blockDates,
  blockDateTypes,
  datasource,
  datastore,
  datastoreMetadata,
  datastoreMetadataKeys,
} from "./content-tables.ts";
import {
  vaultContextPackage,
  vaultContextPackageArtifact,
  vaultContextPackageChunk,
  vaultContextPackageJob,
} from "./context-package-tables.ts";
import { discoveryFinding, discoveryProvenance, discoveryScan } from "./discovery-tables.ts";
import {
  event,
  eventDelete,
  eventExport,
  eventImport,
  eventRehydration,
  eventReparse,
  eventRewind,
  eventType,
  eventUpdate,
} from "./event-tables.ts";
import { importQuality } from "./import-quality-tables.ts";
import { inboxCandidate } from "./inbox-tables.ts";
import { linkPreview, linkPreviewResource } from "./link-preview-tables.ts";
import { project, projectMember, projectScopeRule, projectScopeSearchBlocks } from "./project-tables.ts";
import { schedule, scheduleStatus, scheduleType } from "./schedule-tables.ts";
import { blockTagTombstone, tag, tagItemBlock, tagItemDatastore } from "./tag-tables.ts";

export interface AddedTables {
  /** The first version of vaults that has them. */
  readonly version: number;
  readonly description: string;
  /**
   * Whether people write what they hold. Then a rebuild of the vault's database copies it from the old one, and
   * `WRITTEN_RECORDS` names it, so that people hear of what could not be read. All else comes back by itself.
   */
  readonly areWritten: boolean;
  /** Each after those that it refers to. */
  readonly tables: readonly TableDefinition[];
}

/**
 * New tables belong here: new vaults have them, and a migration gives them to those that exist. The next version is the
 * one after `CURRENT_VAULT_SCHEMA_VERSION`, not after the last one here: steps of other kinds have numbers in between.
 */
export const ADDED_TABLES: readonly AddedTables[] = [
  {
    version: 24,
    description: "Collections of blocks that outlive a new import",
    areWritten: true,
    tables: [vaultCollection, vaultCollectionItem, vaultCollectionProject],
  },
  {
    version: 36,
    description: "Context packages",
    areWritten: true,
    tables: [
      vaultContextPackage,
      vaultContextPackageJob,
      vaultContextPackageArtifact,
      vaultContextPackageChunk,
    ],
  },
];

/** The tables of a vault, each after those that it refers to. The graph's tables come after all of these. */
export const VAULT_TABLES: readonly TableDefinition[] = [
  eventType,
  blockDateTypes,
  annotationBlockTypes,
  annotationMarkTypes,
  scheduleType,
  scheduleStatus,
  datasource,
  datastore,
  datastoreMetadataKeys,
  datastoreMetadata,
  block,
  blockDates,
  annotationBlockIndex,
  annotationMarkIndex,
  event,
  eventImport,
  eventUpdate,
  eventRewind,
  eventDelete,
  eventReparse,
  eventExport,
  eventRehydration,
  schedule,
  tag,
  tagItemBlock,
  tagItemDatastore,
  blockTagTombstone,
  project,
  projectMember,
  projectScopeRule,
  projectScopeSearchBlocks,
  discoveryScan,
  discoveryProvenance,
  discoveryFinding,
  augmentationJobs,
  importQuality,
  linkPreviewResource,
  linkPreview,
  inboxCandidate,
  ...ADDED_TABLES.flatMap(({ tables }) => tables),
];
