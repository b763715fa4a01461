/*
 * Works out the stored name, size and hash of an attachment from what its importer noted, and
 * reads the file only for what is missing. A failure to read doesn't throw: the hash stays
 * undefined, a placeholder takes its place in the name, and `isIdentified` tells callers so. The
 * size falls back to 0 in the same way.
 */
import { hash } from "node:crypto";
import { statSync } from "node:fs";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { streamingFileHash } from "../shared/streaming-file-hash.ts";
import type { ClassifierResource } from "./classify-resources.ts";
import { readSmallFile } from "./read-small-file.ts";
import { hashFilenameOf } from "./resource-file-name.ts";

const PLACEHOLDER_HASH = "0".repeat(64);

type Import = Pick<PipelineContext, "fsApi" | "logger">;

export interface IdentifiedResource extends ClassifierResource {
  /** False for a file that can't be read: then its name is one that all such files share. */
  readonly isIdentified: boolean;
}

/** Finds out under which name a file is stored. Importers mostly know its hash and size already. */
export async function identifyResource(
  reference: ResourceReference,
  context: Import,
): Promise<IdentifiedResource> {
  const { originalName, resourceType, sourcePath } = reference;
  const sha256 = reference.sha256 ?? (await hashOf(sourcePath, context));
  const isIdentified = sha256 !== undefined;
  // A noted size of 0 counts as unknown, hence `||`: the file is measured, and an empty one gives
  // 0 again. Without a hash it isn't measured, but a size that the importer noted is kept.
  // `opaqueRef` takes on the computed hash, never the placeholder.
  return {
    hashFilename: hashFilenameOf(sha256 ?? PLACEHOLDER_HASH, originalName),
    sizeBytes: reference.sizeBytes || (isIdentified ? sizeOf(sourcePath, context) : 0),
    originalName,
    resourceType,
    opaqueRef: isIdentified ? { ...reference, sha256 } : reference,
    isIdentified,
  };
}

async function hashOf(sourcePath: string, { fsApi, logger }: Import): Promise<string | undefined> {
  try {
    fsApi.validateReadable(sourcePath);
    const small = readSmallFile(fsApi.toPhysicalPath(sourcePath));
    // What `readSmallFile` gives no content for is hashed as a stream. Both ways must give the
    // same SHA-256, since the name depends on it.
    return small ? hash("sha256", small.content) : (await streamingFileHash(sourcePath, fsApi)).sha256;
  } catch (error) {
    const attributes = { sourcePath, error: messageOf(error) };
    logger.warn("[CommitCoordinator] lazy sha256 hash failed; using placeholder", attributes);
    return undefined;
  }
}

/** 0 for a file that can't be examined. */
export function sizeOf(sourcePath: string, { fsApi }: Pick<PipelineContext, "fsApi">): number {
  try {
    fsApi.validateReadable(sourcePath);
    return statSync(fsApi.toPhysicalPath(sourcePath)).size;
  } catch {
    return 0;
  }
}
