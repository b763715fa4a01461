import { basename, join } from "node:path";
import { parseRecord } from "../../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { RegionScope } from "../../framework/region-scope.ts";
import { joinStoredFiles, STORED_FILE_NAME } from "../../packages/join-stored-files.ts";
import { StoredAttachments } from "../../packages/stored-attachments.ts";
import { type ComponentEntity, componentEntitiesOf } from "../../parsing/component-entity.ts";
import { UNREADABLE_FONT } from "../../shared/pdf/warn-of-unreadable-font.ts";
import { WORKSPACE_SOURCE_UID_PREFIX } from "../../shared/workspace-region.ts";
import { uidBelow } from "./nodes/filesystem-addresses.ts";
import type { KnownContent } from "./walk/walk.ts";
import type { WalkedEntry, WalkedStat } from "./walk/walked-entry.ts";

interface EarlierNode {
  /** Milliseconds since the epoch. */
  readonly ctime: number;
  readonly mtime: number;
  /** ISO 8601, where the file has another `mtime`. */
  readonly fileTime: string | null;
  readonly size: number | null;
  readonly hash: string | null;
  readonly target: string | null;
  /** Of a document. */
  readonly documentVersion: number | null;
  readonly documentFailure: string | null;
}

/** What the vault has of a document below the node of its file. */
export interface EarlierDocument {
  /** By which it was cut into texts. */
  readonly version?: number | undefined;
  readonly hasText: boolean;
  /** Why it could not be read. */
  readonly failure?: string;
  /** What was said of it in the metadata of its node. */
  readonly processedData: NonNullable<BlockMetadata["processed_data"]>;
}

interface EarlierBlocks {
  readonly findNode: (uid: string) => EarlierNode | undefined;
  readonly findProcessedData: (uid: string) => EarlierDocument["processedData"];
  readonly findLinks: (uid: string) => readonly ComponentEntity[];
  readonly listFiles?: () => readonly string[];
  /** Nothing when all documents are to be read again. */
  readonly recallDocument?: (uid: string) => Promise<EarlierDocument | undefined>;
}

/**
 * The name of an imported folder itself, with which those of all that is in it begin. It may have no block any more: then the
 * first is a folder from elsewhere, which tells its own place in it.
 */
export const FIND_ROOT_UID = `
  SELECT coalesce(
    iif(container IS NULL AND json_valid(metadata), substr(source_uid, 1, length(source_uid) - length(metadata ->> '$.sourceFile') - 1), NULL),
    source_uid
  ) AS uid
  FROM block
  WHERE datastore = ? AND source_uid >= 'filesystem:' AND source_uid < 'filesystem;'
  ORDER BY source_uid LIMIT 1`;

const FIND_WORKSPACE_ENTRY = `
  SELECT source_uid FROM block WHERE container = ? AND instr(source_uid, ?) > 0 LIMIT 1`;

const FIND_NODE = `
  SELECT ctime, mtime, metadata ->> '$.fileTime' AS fileTime, metadata ->> '$.entity.properties.size_bytes' AS size,
    metadata ->> '$.entity.properties.hash' AS hash, metadata ->> '$.entity.properties.target_path' AS target,
    metadata ->> '$.documentVersion' AS documentVersion, metadata ->> '$.documentFailure' AS documentFailure
  FROM block WHERE datastore = ? AND source_uid = ?`;

const LIST_FILES =
  "SELECT source_uid FROM block WHERE datastore = ? AND is_entry = 1 AND substr(source_uid, 1, ?) = ?";

const FIND_PROCESSED_DATA = `
  SELECT metadata -> '$.processed_data' FROM block WHERE datastore = ? AND source_uid = ?`;

const FIND_PARTS = `
  WITH RECURSIVE part (id) AS (
    SELECT _id FROM block WHERE container = (SELECT _id FROM block WHERE datastore = ? AND source_uid = ?)
    UNION ALL
    SELECT block._id FROM part CROSS JOIN block ON block.container = part.id
  )`;
const HAS_PARTS = `${FIND_PARTS} SELECT 1 FROM part LIMIT 1`;
const FIND_LINKS = `${FIND_PARTS}
  SELECT metadata FROM part CROSS JOIN block ON block._id = part.id WHERE instr(metadata, '"asset_uri"')`;
const FIND_FILES = `${FIND_PARTS}
  SELECT DISTINCT ${STORED_FILE_NAME} FROM part CROSS JOIN block ON block._id = part.id
  ${joinStoredFiles("block.metadata")}`;

/**
 * What a datastore has of its folder since the last import. By it a folder is known that was moved, and a file that was
 * copied or synchronised: only its times are new.
 */
export class EarlierImport {
  /** All names of blocks begin with this one, wherever the folder lies by now. */
  readonly rootUid: string;
  readonly #blocks: EarlierBlocks;

  constructor(rootUid: string, blocks: EarlierBlocks) {
    this.rootUid = rootUid;
    this.#blocks = blocks;
  }

  /** The paths of all files, from the source's folder down. */
  listFiles(): readonly string[] {
    return this.#blocks.listFiles?.() ?? [];
  }

  /** What is known of a file that has kept its size and age. */
  recallContent(uid: string, { size, mtime }: WalkedStat): KnownContent | undefined {
    const node = this.#blocks.findNode(uid);
    if (!node || node.size !== size || mtime === null) return undefined;
    const isSame = mtime === node.fileTime || Date.parse(mtime) === node.mtime;
    return isSame ? { hash: node.hash } : undefined;
  }

  /** What was said of a file in the metadata of its node. */
  recallProcessedData(uid: string): EarlierDocument["processedData"] {
    return this.#blocks.findProcessedData(uid);
  }

  /** What the texts of a document refer to, as far as the vault knows. */
  recallLinks(uid: string): readonly ComponentEntity[] {
    return this.#blocks.findLinks(uid);
  }

  /** The entry with the times that it had before, unless its content is another. */
  withKnownTimes(entry: WalkedEntry, uid: string): WalkedEntry {
    const node = this.#blocks.findNode(uid);
    if (!node || !hasSameContent(entry, node)) return entry;
    const { stat } = entry;
    const mtime = stat.mtime && new Date(node.mtime).toISOString();
    const ctime = stat.ctime && new Date(node.ctime).toISOString();
    // Otherwise the file would be downloaded at each further update.
    const isTimeNeeded = entry.onDemand && stat.mtime && mtime !== stat.mtime;
    return { ...entry, stat: { ...stat, mtime, ctime, ...(isTimeNeeded && { fileTime: stat.mtime }) } };
  }

  /** Nothing for a document that has to be read: the vault lacks it, or has it as it was before. */
  async recallDocument(entry: WalkedEntry, uid: string): Promise<EarlierDocument | undefined> {
    const node = this.#blocks.findNode(uid);
    if (!node || !hasSameContent(entry, node)) return undefined;
    const version = node.documentVersion ?? undefined;
    if (node.documentFailure === null) {
      const document = await this.#blocks.recallDocument?.(uid);
      return document && { ...document, version };
    }
    // Another attempt may go well, but isn't worth a download. With the same font it ends alike.
    const isFinal = node.documentFailure === UNREADABLE_FONT || entry.onDemand === "spared";
    if (!isFinal || !this.#blocks.recallDocument) return undefined;
    return { version, hasText: false, failure: node.documentFailure, processedData: {} };
  }
}

function hasSameContent({ kind, stat, targetPath }: WalkedEntry, node: EarlierNode): boolean {
  switch (kind) {
    case "folder":
      return true;
    case "symlink":
      return (targetPath ?? null) === node.target;
    case "file":
      if (stat.hash) return stat.hash === node.hash;
      return stat.size === node.size && stat.mtime !== null && node.mtime === Date.parse(stat.mtime);
    default:
      return false;
  }
}

/** Nothing for a first import. */
export function findEarlierImport(
  pluginId: string,
  context: PipelineContext,
  { raw }: Pick<WorkerDbClient, "raw">,
): EarlierImport | undefined {
  const { datastoreId, regionScope } = context.refs;
  if (pluginId !== "filesystem" || datastoreId === undefined) return undefined;
  if (regionScope) return findEarlierWorkspace(regionScope, context, raw);
  const root = raw.prepare<[number], { uid: string }>(FIND_ROOT_UID).get(datastoreId);
  if (!root) return undefined;
  const findNode = raw.prepare<[number, string], EarlierNode>(FIND_NODE);
  const processedData = raw.prepare<[number, string], string | null>(FIND_PROCESSED_DATA).pluck();
  const findProcessedData = (uid: string) => parseRecord(processedData.get(datastoreId, uid)) ?? {};
  const findLinks = raw.prepare<[number, string], string>(FIND_LINKS).pluck();
  const start = uidBelow(root.uid, " ").slice(0, -1);
  const listFiles = raw.prepare<[number, number, string], string>(LIST_FILES).pluck();
  return new EarlierImport(root.uid, {
    listFiles: () => listFiles.all(datastoreId, start.length, start).map((uid) => uid.slice(start.length)),
    findNode: (uid) => findNode.get(datastoreId, uid),
    findProcessedData,
    findLinks: (uid) =>
      findLinks.all(datastoreId, uid).flatMap((metadata) => componentEntitiesOf(parseRecord(metadata))),
    ...(isEarlierTextSound(context) && {
      recallDocument: documentsOf(datastoreId, context, raw, findProcessedData),
    }),
  });
}

/**
 * The workspace of a project's agent moves with the application's folder. Its own name is an id that no other has. All of its
 * files are read anew.
 */
function findEarlierWorkspace(
  { rootId }: RegionScope,
  { input: { source } }: PipelineContext,
  raw: WorkerDbClient["raw"],
): EarlierImport | undefined {
  if (source.type !== "directory") return undefined;
  const name = `/${basename(source.path)}/`;
  const uid = raw.prepare<[number, string], string>(FIND_WORKSPACE_ENTRY).pluck().get(rootId, name);
  if (uid === undefined) return undefined;
  const rootUid = uid.slice(WORKSPACE_SOURCE_UID_PREFIX.length, uid.indexOf(name) + name.length - 1);
  return new EarlierImport(rootUid, {
    findNode: () => undefined,
    findProcessedData: () => ({}),
    findLinks: () => [],
  });
}

/** A first import that was interrupted has left parts of documents. Whoever reads a source anew mistrusts its texts. */
function isEarlierTextSound({ refs, input }: PipelineContext): boolean {
  return refs.eventType === "update" && !input.metadata?.trigger?.startsWith("reprocess");
}

function documentsOf(
  datastoreId: number,
  { executionContext, refs }: PipelineContext,
  raw: WorkerDbClient["raw"],
  findProcessedData: EarlierBlocks["findProcessedData"],
): EarlierBlocks["recallDocument"] {
  const stored = new StoredAttachments(join(executionContext.vaultPath, "datastores", refs.datastoreGuid!));
  const hasParts = raw.prepare<[number, string], 1>(HAS_PARTS).pluck();
  const findFiles = raw.prepare<[number, string], string>(FIND_FILES).pluck();
  return async (uid) => {
    const processedData = findProcessedData(uid);
    const { previewRenderers } = processedData;
    const hasText = Array.isArray(previewRenderers) && previewRenderers.includes("blockified");
    if (hasText !== (hasParts.get(datastoreId, uid) === 1)) return undefined;
    // What the vault has lost can only come from the document.
    for (const name of findFiles.all(datastoreId, uid)) {
      if (!(await stored.includeFile(name))) return undefined;
    }
    return { hasText, processedData };
  };
}
