import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";
import { type BlockLocation, readBlockLocation } from "../resolve/read-block-location.ts";

/** Which importer reads the file, as the import has found out that came across it. */
export interface PromoteTarget {
  readonly datasource?: string;
  /** "file" when absent. */
  readonly sourceType?: string;
}

/** A file that a folder import has only listed, and that can become a datastore of its own. */
export interface FileReference {
  readonly path: string;
  readonly filename: string;
  /** Null when the file could not be read. */
  readonly sizeBytes: number | null;
  readonly extension?: string;
  readonly mimeType: string | null;
  readonly promoteTarget?: PromoteTarget;
}

const OptionalText = z.string().optional().catch(undefined);
const ReferenceSchema = z.object({
  entity: z.object({
    properties: z.object({
      filename: z.string().catch(""),
      size_bytes: z.number().nullable().catch(null),
      extension: OptionalText,
      mime_type: z.string().nullable().catch(null),
    }),
  }),
  processed_data: z
    .object({
      promoteTarget: z
        .object({ datasource: OptionalText, sourceType: OptionalText })
        .optional()
        .catch(undefined),
    })
    .optional()
    .catch(undefined),
});

export function readPromotableReference(blockId: string, metadata: string | null): FileReference | undefined {
  const { data } = ReferenceSchema.safeParse(parseRecord(metadata));
  const location = data && locate(blockId, metadata);
  if (location?.scheme !== "system" || location.isDirectory) return undefined;
  const { filename, size_bytes: sizeBytes, extension, mime_type: mimeType } = data!.entity.properties;
  const promoteTarget = data!.processed_data?.promoteTarget;
  return { path: location.targetPath, filename, sizeBytes, extension, mimeType, promoteTarget };
}

function locate(blockId: string, metadata: string | null): BlockLocation | undefined {
  try {
    return readBlockLocation(blockId, metadata, null);
  } catch {
    // Most blocks stand for no file.
    return undefined;
  }
}
