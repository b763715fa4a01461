import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import type { TableDefinition } from "../../tables/table-definition.ts";
import { augmentationJobs } from "./augmentation-tables.ts";
import { blockEntry } from "./block-entry.ts";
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
   * What people write in them. If there is any, a rebuild of the vault's database copies all these tables from the old
   * one, and people hear how much came back and what was lost. All else comes back by itself.
   */
  readonly written: readonly WrittenRows[];
  /** Each after those that it refers to. */
  readonly tables: readonly TableDefinition[];
}

interface WrittenRows extends Pick<RecordCount, "names"> {
  readonly table: TableDefinition;
  /** Whether they come together with those of another table, so that people only hear of them where they are lost. */
  readonly isPart?: boolean;
}

/**
 * New tables belong here: new vaults have them, and a migration gives them to those that exist. Steps of other kinds have
 * versions in between: if the next one is not the one you took, `../migrations/migration-definition.test.ts` says which it is.
 */
export const ADDED_TABLES: readonly AddedTables[] = [
  {
    version: 24,
    description: "Collections of blocks that outlive a new import",
    written: [
      { table: vaultCollection, names: ["collection", "collections"] },
      {
        table: vaultCollectionItem,
        names: ["entry of a collection", "entries of collections"],
        isPart: true,
      },
    ],
    tables: [vaultCollection, vaultCollectionItem, vaultCollectionProject],
  },
  {
    version: 36,
    description: "Context packages",
    written: [{ table: vaultContextPackage, names: ["package", "packages"] }],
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
  blockEntry,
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
