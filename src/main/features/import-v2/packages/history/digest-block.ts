import { hash } from "node:crypto";
import { configure } from "safe-stable-stringify";
import { withoutReservedMetadataKey } from "../../blocks/block-metadata.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";

export type CanonicalColumns = Pick<
  TempDbBlock,
  "source_uid" | "content" | "ctime" | "mtime" | "structure_type" | "container" | "sequence" | "metadata"
>;

const stringify = configure({ deterministic: true });

/**
 * The same for two blocks exactly when an import would find no difference between them: what is derived from a block
 * doesn't count, nor does the order in which its metadata stands. `VERIFIER_VERSION` changes with it.
 */
export function digestBlock(block: CanonicalColumns): string {
  const { source_uid, content, ctime, mtime, structure_type, container, sequence, metadata } = block;
  const columns = [source_uid, content, ctime, mtime, structure_type, container, sequence];
  // Nothing can follow a list but the metadata, which needs no escaping here.
  return hash("sha256", JSON.stringify(columns) + toCanonicalMetadata(metadata), "base64url");
}

function toCanonicalMetadata(metadata: string): string {
  const record = withoutReservedMetadataKey(metadata);
  return record ? stringify(record)! : metadata;
}
