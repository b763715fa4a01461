/*
 * Finds finished packages that contain given content, by reading the inventory in each package's
 * manifest file. Three sets of ids are built from the contents, and a package counts as soon as
 * one included item matches any of them. It reads files synchronously, one manifest per finished
 * package, so it belongs in a thread.
 */
import { z } from "zod";
import {
  type SourceInventoryItem,
  SourceInventoryItemSchema,
} from "../../../../../shared/context-packages/source-inventory.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { ArtifactStore } from "../files/artifact-store.ts";
import type { PackagedContent } from "../records/deleted-content.ts";

export interface PackageSearch {
  /** Where the packages of the vault are. */
  readonly rootDir: string;
  readonly contents: readonly PackagedContent[];
}

interface FinishedPackage {
  readonly jobId: string;
  readonly packageId: string;
  readonly manifest: string;
}

const FINISHED = `
  SELECT job_id AS jobId, package_id AS packageId, manifest_artifact_ref AS manifest FROM vault_context_package
  WHERE status = 'succeeded' AND manifest_artifact_ref IS NOT NULL`;

/**
 * Checks only the inventory, so flaws elsewhere in a manifest don't hide what the package holds.
 */
const InventorySchema = z.object({ sourceInventory: z.array(SourceInventoryItemSchema) });

/** The jobs whose packages hold any of it. */
export function findPackagesWith(vault: QueryConnection, { rootDir, contents }: PackageSearch): string[] {
  const datastoreIds = new Set<unknown>(contents.flatMap((content) => content.datastoreIds));
  const blockIds = new Set<unknown>(contents.flatMap((content) => content.blockIds));
  const projectIds = new Set<unknown>(contents.map((content) => content.projectDatastoreId));
  // Asked last in isHeld, so the database is queried only for items of a project that matched
  // neither set. An item without a block id is looked up as 0.
  const isGone = (blockId = 0) => !vault.get("SELECT 1 FROM block WHERE _id = ?", blockId);
  const isHeld = ({ status, datastoreId, blockId }: SourceInventoryItem) =>
    status === "included" &&
    (datastoreIds.has(datastoreId) ||
      blockIds.has(blockId) ||
      (datastoreId !== undefined && projectIds.has(datastoreId) && isGone(blockId)));
  const store = new ArtifactStore({ rootDir });
  return vault
    .all<FinishedPackage>(FINISHED)
    .filter((found) => readInventory(store, found).some(isHeld))
    .map(({ jobId }) => jobId);
}

/** Without its manifest, nobody can tell what a package holds. It stays, and the window lists it. */
function readInventory(
  store: ArtifactStore,
  { packageId, manifest }: FinishedPackage,
): readonly SourceInventoryItem[] {
  try {
    const text = store.readFinalArtifact(packageId, manifest);
    // An inventory that doesn't fit the schema counts as empty, so such a package is never
    // matched.
    return InventorySchema.safeParse(parseRecord(text)).data?.sourceInventory ?? [];
  } catch (error) {
    // Only a missing file is taken as an empty inventory. Other read errors end the whole search,
    // so that a package isn't silently passed over.
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  }
}
