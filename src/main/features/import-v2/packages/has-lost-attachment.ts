import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { identifyResource } from "./identify-resource.ts";
import { RESOURCE_FILENAME_PATTERN } from "./resource-file-name.ts";
import { StoredAttachments } from "./stored-attachments.ts";

type Import = Pick<PipelineContext, "fsApi" | "logger" | "cancellationToken">;

/** File systems take no longer name. */
const MAX_NAME_BYTES = 255;

/** Whether no event holds an attachment that the import could bring. */
export async function hasLostAttachment(
  references: AsyncIterable<ResourceReference>,
  datastoreDir: string,
  context: Import,
): Promise<boolean> {
  const stored = new StoredAttachments(datastoreDir);
  for await (const reference of references) {
    context.cancellationToken.throwIfCancelled();
    if (await stored.include(reference, context)) continue;
    // Reads the whole file: one that can't be read must not have every import write a package.
    const { sha256: _, ...unidentified } = reference;
    const { isIdentified, hashFilename } = await identifyResource(unidentified, context);
    if (isIdentified && isStorable(hashFilename) && !(await stored.includeFile(hashFilename))) return true;
  }
  return false;
}

function isStorable(hashFilename: string): boolean {
  return RESOURCE_FILENAME_PATTERN.test(hashFilename) && Buffer.byteLength(hashFilename) <= MAX_NAME_BYTES;
}
