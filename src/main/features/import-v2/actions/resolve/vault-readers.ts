/*
 * Builds small readers that tell what a vault's database and the file system hold about blocks and
 * datastores. Rows are read through the system database API, which gets no execution context here,
 * so limits are applied separately: agents are checked against what is open to the AI, and folders
 * against the permissions of the context. The import root reader uses the folder reader as its
 * permission check.
 */
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import { createSystemDatabaseAPI } from "../../../../database/create-system-database-api.ts";
import { FileSystemAPI } from "../../../../filesystem/api/file-system-api.ts";
import { buildDatastoreUri } from "../../../../filesystem/paths/event-package-paths.ts";
import { PermissionError } from "../../../../filesystem/paths/file-system-errors.ts";
import type { ActionInvocationContext } from "../../../../services/action-registry/action-definition.ts";
import { actsForAnAgent } from "../../../../services/action-registry/gates/acts-for-an-agent.ts";
import { FIND_ROOT_UID } from "../../plugins/filesystem/earlier-import.ts";
import { findLinkedFiles, type LinkedFiles } from "./find-linked-files.ts";
import { followLinks } from "./follow-links.ts";

export interface BlockRecord {
  readonly id: number;
  readonly datastore: number;
  readonly metadata: string | null;
  readonly sourceUid: string | null;
}

export interface BlockReader {
  /**
   * Can give several rows: 42 may be the number of one block and the importer's name for another.
   */
  readBlocks(blockId: string): Promise<readonly BlockRecord[]>;
  readLinkedFiles(id: number): Promise<LinkedFiles>;
}

export interface DatastoreReader {
  readDatastore(id: number): Promise<{ readonly guid: string; readonly deletionInProgress: boolean } | null>;
}

/**
 * Two readers share this shape: one gives the datastore's own folder, the other the place it was
 * imported from. Null covers both what is missing and what is closed.
 */
export interface DatastoreRootReader {
  readDatastoreRoot(datastoreGuid: string): Promise<string | null>;
}

export type Invoker = Pick<ActionInvocationContext, "ctx" | "surface">;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");

/** Takes the number of a block, or the name that its importer gave it. */
export function buildBlockReaderForVault(vaultId: string): BlockReader {
  return {
    // A blockId that is no row number binds null to the first placeholder. In SQL a comparison
    // with null never matches, so only the name counts then.
    readBlocks: async (blockId) =>
      createSystemDatabaseAPI()
        .vault(vaultId)
        .all<BlockRecord>(
          `SELECT _id AS id, datastore, metadata, source_uid AS sourceUid
           FROM block WHERE _id = ? OR source_uid = ?`,
          toRowId(blockId),
          blockId,
        ),
    readLinkedFiles: async (id) => findLinkedFiles(createSystemDatabaseAPI().vault(vaultId), id),
  };
}

/** Where a file or folder lies now that lay elsewhere at the first import. */
export function findMoved(
  vaultId: string,
  datastore: number,
  { firstPath, sourceRoot }: { readonly firstPath: string; readonly sourceRoot: string },
): string {
  const root = createSystemDatabaseAPI().vault(vaultId).get<{ uid: string }>(FIND_ROOT_UID, datastore);
  // With /old as the first root and /new as the source root, /old/a.txt becomes /new/a.txt.
  // Without a recorded root the path stays as it was.
  const firstRoot = root?.uid.replace(/^filesystem:/, "") ?? "";
  // The added slashes let the root itself match, but keep /older/a from counting as inside /old.
  const isInside = firstRoot !== "" && `${firstPath}/`.startsWith(`${firstRoot}/`);
  return isInside ? sourceRoot + firstPath.slice(firstRoot.length) : firstPath;
}

/** For agents, a datastore that the user keeps away from the AI does not exist. */
export function buildDatastoreReaderForVault(vaultId: string, { ctx, surface }: Invoker): DatastoreReader {
  return {
    async readDatastore(id) {
      const datastore = createSystemDatabaseAPI()
        .vault(vaultId)
        .get<{ guid: string; status: string }>(
          "SELECT guid, status FROM datastore WHERE _id = ? LIMIT 1",
          id,
        );
      if (!datastore) return null;
      // The answer is the same as for a missing row, so an agent can't tell the two apart.
      if (actsForAnAgent(ctx.type, surface) && !(await isOpenToAi(vaultId, id))) return null;
      const { guid, status } = datastore;
      // A row with the status deleted counts too, so resolves stay refused after the deletion has
      // ended.
      return { guid, deletionInProgress: status === "deleting" || status === "deleted" };
    },
  };
}

/** Finds the folder in which a datastore keeps its own files, for those who may read there. */
export function buildPackageFolderReaderForVault(
  vaultId: string,
  ctx: ExecutionContext,
): DatastoreRootReader {
  return {
    async readDatastoreRoot(datastoreGuid) {
      const files = findService(ServiceTokens.FileSystemInfra);
      if (!files) return null;
      try {
        const folder = buildDatastoreUri(vaultId, datastoreGuid);
        return await new FileSystemAPI(ctx, files).resolveToPhysicalPath(folder);
      } catch (error) {
        // A closed folder is an ordinary answer and becomes null; other failures must not look
        // like one.
        if (!(error instanceof PermissionError)) throw error;
        logger.debug("The files of a datastore are closed to an actor", {
          datastoreGuid,
          actor: ctx.actorId,
        });
        return null;
      }
    },
  };
}

/** Finds the file or folder from which a datastore was imported, for those who may read the datastore's own files. */
export function buildDatastoreRootReaderForVault(
  vaultId: string,
  ctx: ExecutionContext,
): DatastoreRootReader {
  const packageFolder = buildPackageFolderReaderForVault(vaultId, ctx);
  return {
    async readDatastoreRoot(datastoreGuid) {
      // The folder itself isn't used. Null means that it can't be had for this actor, and then the
      // place of the import isn't told either.
      if (!(await packageFolder.readDatastoreRoot(datastoreGuid))) return null;
      const datastore = createSystemDatabaseAPI()
        .vault(vaultId)
        .get<{ sourceUri: string | null }>(
          "SELECT source_uri AS sourceUri FROM datastore WHERE guid = ? LIMIT 1",
          datastoreGuid,
        );
      return datastore?.sourceUri ? followLinks(datastore.sourceUri) : null;
    },
  };
}

/**
 * Takes digits only, so 12a and -1 give null. Numbers above 2^53 - 1 do too, because rounding
 * could turn them into the key of another row.
 */
function toRowId(blockId: string): number | null {
  const id = /^\d+$/.test(blockId) ? Number(blockId) : Number.NaN;
  return Number.isSafeInteger(id) ? id : null;
}

async function isOpenToAi(vaultId: string, id: number): Promise<boolean> {
  const datastores = findService(ServiceTokens.DatastoreSubsystem);
  const key = { column: "_id", value: id } as const;
  // Without the datastore subsystem the answer is no, so a datastore stays hidden from agents
  // until it can be checked.
  return Boolean(datastores && (await datastores.service.findDatastoreOpenToAi(vaultId, key)) !== null);
}
