import { basename } from "node:path";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resolveResourceIdentity } from "../resource-identity.ts";

export interface ResourceFacts {
  readonly originalName?: string | undefined;
  readonly mimeType?: string | undefined;
  readonly sizeBytes?: number | undefined;
  readonly sha256?: string | undefined;
}

/** A file for the import to store, with the block that it belongs to. */
export function createResourceReference(
  sourcePath: string,
  referencedBy: string,
  { originalName = basename(sourcePath), mimeType, sizeBytes, sha256 }: ResourceFacts = {},
): ResourceReference {
  const { resourceType } = resolveResourceIdentity({ originalName, declaredMimeType: mimeType });
  return {
    sourcePath,
    originalName,
    referencedBy,
    resourceType,
    ...(mimeType !== undefined && { mimeType }),
    ...(sizeBytes !== undefined && { sizeBytes }),
    ...(sha256 !== undefined && { sha256 }),
  };
}
