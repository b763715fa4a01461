import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { ImpossibleCallError } from "../../../../services/action-registry/impossible-call-error.ts";
import { coversDatastore, readingScopeOf } from "../../../../services/reading-scope/reading-scope.ts";
import { tellPart } from "../../../../services/vault-query/reading/tell-part.ts";
import { BlockLocationError } from "./block-location-error.ts";
import type { LinkedFiles } from "./find-linked-files.ts";
import { followLinks } from "./follow-links.ts";
import type { LocatedTarget } from "./located-target.ts";
import { type BlockLocation, readBlockLocation } from "./read-block-location.ts";
import {
  buildBlockReaderForVault,
  buildDatastoreReaderForVault,
  buildDatastoreRootReaderForVault,
  buildPackageFolderReaderForVault,
  findMoved,
  type Invoker,
} from "./vault-readers.ts";

const MOST_NAMED = 20;

/** Finds the file or folder behind a block of the caller's active vault. */
export class BlockLocator {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");

  /** Null for what does not exist, as far as the caller may know. */
  async locate(blockId: string, invoker: Invoker): Promise<LocatedTarget | null> {
    const { ctx } = invoker;
    const vaultId = ctx.environment.activeVaultId;
    if (!vaultId) return null;
    const reader = buildBlockReaderForVault(vaultId);
    const [block, ...others] = await reader.readBlocks(blockId);
    if (!block) return null;
    if (others.length > 0) {
      const found = others.length + 1;
      throw new BlockLocationError(blockId, `expected at most 1 block row; found ${found}`);
    }

    const { datastore: datastoreKey, metadata, sourceUid } = block;
    const datastore = await buildDatastoreReaderForVault(vaultId, invoker).readDatastore(datastoreKey);
    if (!datastore) {
      this.#logger.debug("datastore row missing for block", { blockId, datastore: datastoreKey });
      return null;
    }
    const { guid, deletionInProgress } = datastore;
    const owner = { vaultId, datastoreId: guid, datastoreKey: String(datastoreKey), deletionInProgress };

    const sourceRoot = await buildDatastoreRootReaderForVault(vaultId, ctx).readDatastoreRoot(guid);
    let location: BlockLocation;
    try {
      location = readBlockLocation(blockId, metadata, sourceUid, { datastoreRoot: sourceRoot ?? undefined });
    } catch (error) {
      const linked = await reader.readLinkedFiles(block.id);
      const [file, ...others] = linked.files;
      if (!file) throw error;
      const isOneOfSeveral = others.length > 0 || linked.goesOn;
      // Whoever may not read there is refused the first of them, and learns of no other.
      if (isOneOfSeveral && coversDatastore(readingScopeOf(invoker, vaultId), datastoreKey)) {
        throw new ImpossibleCallError(nameFiles(linked, datastoreKey));
      }
      location = { scheme: "res", uri: `res://${file.filename}`, ...file };
    }
    if (location.scheme === "system") {
      if (!sourceRoot) return this.#missRoot(blockId, guid);
      const { targetPath, ...rest } = location;
      const { isDirectory } = location;
      // Folders bear their first paths, and so do files once somebody has gone back to a state from before the move.
      const isCurrent = !isDirectory && `${targetPath}/`.startsWith(`${sourceRoot}/`);
      const path = isCurrent
        ? targetPath
        : findMoved(vaultId, datastoreKey, { firstPath: targetPath, sourceRoot });
      const absolutePath = await followLinks(path);
      return { ...owner, ...rest, absolutePath, datastoreRoot: sourceRoot };
    }
    const datastoreDir = await buildPackageFolderReaderForVault(vaultId, ctx).readDatastoreRoot(guid);
    if (!datastoreDir) return this.#missRoot(blockId, guid);
    return { ...owner, ...location, datastoreDir, isDirectory: false };
  }

  #missRoot(blockId: string, datastoreGuid: string): null {
    this.#logger.debug("datastore root path unknown for block", { blockId, datastoreId: datastoreGuid });
    return null;
  }
}

/** Of several, only whoever asks can tell which one is meant. */
function nameFiles({ files, goesOn }: LinkedFiles, datastoreId: number): string {
  const calls = files.map(
    ({ name, filename }) =>
      `${name}: resource.resolveBytes, resourceUri res://${filename}, datastoreId ${datastoreId}`,
  );
  const readsOn = { tool: "block.resolveFile", input: "with the blockId of a single part" };
  return ["There are several files:", ...tellPart(calls, { most: MOST_NAMED, goesOn, readsOn })].join("\n");
}
