import { basename } from "node:path";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { storableNameOf } from "../../packages/resource-file-name.ts";
import { resolveResourceIdentity } from "../resource-identity.ts";

export interface ResourceFacts {
  readonly originalName?: string | undefined;
  readonly mimeType?: string | undefined;
  readonly sizeBytes?: number | undefined;
  readonly sha256?: string | undefined;
}

/** A file for the import to store, with the block that it belongs to. `resourceUriOf` tells where it will lie. */
export function createResourceReference(
  sourcePath: string,
  referencedBy: string,
  { originalName = basename(sourcePath), mimeType, sizeBytes, sha256 }: ResourceFacts = {},
): ResourceReference {
  const { resourceType } = resolveResourceIdentity({ originalName, declaredMimeType: mimeType });
  return {
    sourcePath,
    originalName: storableNameOf(originalName),
    referencedBy,
    resourceType,
    ...(mimeType !== undefined && { mimeType }),
    ...(sizeBytes !== undefined && { sizeBytes }),
    ...(sha256 !== undefined && { sha256 }),
  };
}
