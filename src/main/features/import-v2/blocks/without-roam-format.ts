import type { BlockMetadata } from "../framework/block-metadata.ts";
import { DatasourceSubtypes } from "../shared/vocabulary/datasource-subtypes.ts";

const { page, block } = DatasourceSubtypes.Roam;

/**
 * Backups of a Roam graph in EDN and in MessagePack tell different things beside the same text. Left here is what both of
 * them tell and the text doesn't: how it and those below it are shown.
 */
export function withoutRoamFormat(metadata: BlockMetadata | undefined): BlockMetadata | undefined {
  const { type = "", subtype } = metadata?.entity ?? {};
  if (subtype !== page && subtype !== block) return metadata;
  const { ":block/heading": heading, ":children/view-type": viewType } = metadata?.original ?? {};
  return {
    entity: { type, subtype },
    original: { heading: String(heading ?? ""), viewType: String(viewType ?? "") },
  };
}
