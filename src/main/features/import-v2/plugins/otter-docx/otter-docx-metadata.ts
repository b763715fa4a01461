import { createHash } from "node:crypto";
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import { canonicalJSON } from "../../shared/canonical-json.ts";
import { type ExportFile, toPortablePath } from "../otter/list-export-files.ts";

type Described = Required<Pick<BlockMetadata, "entity" | "shape" | "propertyFlags" | "original">> &
  Pick<BlockMetadata, "component_entities"> & { readonly blockType: string };

/** What a recording, or a file beside its transcript, tells besides its text. */
export function createOtterDocxMetadata(
  content: string,
  { component_entities = [], blockType, ...described }: Described,
): BlockMetadata {
  const { properties } = described.entity!;
  const hash = createHash("sha256").update(canonicalJSON({ content, properties }));
  return {
    ...described,
    ...(component_entities.length > 0 && { component_entities }),
    processed_data: { content_hash: hash.digest("hex"), datasource: "otter-docx", blockType },
  };
}

/**
 * A file as blocks remember it. No absolute path, since the copy of the source lies elsewhere, and no size: each paragraph
 * would change with the transcript.
 */
export const boundedFileOriginal = ({ name, relativePath, extension }: ExportFile) => ({
  name,
  relativePath: toPortablePath(relativePath),
  extension,
});
