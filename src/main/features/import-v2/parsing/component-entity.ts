import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";

export interface ComponentEntityProperties {
  /** Of the stored resource: "res://" with its SHA-256 and extension. */
  readonly resource_uri?: string;
  /** The address by which the text of the block knows it. */
  readonly asset_uri?: string;
  /** The name of the block that a link leads to, or that stands for a file which the import has left in its place. */
  readonly target_uid?: string;
  readonly sha256?: string;
  readonly filename?: string | null;
  readonly file_name?: string;
  readonly size_bytes?: number | null;
  readonly mime_type?: string | null;
  readonly extension?: string;
  readonly dimensions?: { readonly width?: number; readonly height?: number } | null;
  readonly width?: number;
  readonly height?: number;
  readonly attachment_identifier?: string;
}

/** An attachment, image, artifact or reference that belongs to a block, as its importer describes it. */
export interface ComponentEntity {
  readonly component_id: string;
  readonly entity_type: string;
  readonly entity_subtype?: string;
  readonly entity_properties?: ComponentEntityProperties | null;
  /** Whether the text of the block holds it, or only the metadata knows it. */
  readonly source?: string | null;
  readonly placement?: string | null;
  readonly relationship?: string | null;
  readonly role?: string | null;
  /** Its place among the top-level nodes of the block's tree. */
  readonly position_in_content?: number | null;
}

const MEDIA_ENTITY_TYPES: ReadonlySet<string> = new Set(["Image", "Video", "Audio", "File", "Pdf"]);

export function componentEntitiesOf(metadata: PlainRecord | undefined): readonly ComponentEntity[] {
  const entities = metadata?.component_entities;
  return Array.isArray(entities)
    ? entities.filter(isRecord).map((entity) => entity as unknown as ComponentEntity)
    : [];
}

export function isMediaEntity(entity: ComponentEntity): boolean {
  return MEDIA_ENTITY_TYPES.has(entity.entity_type);
}

/** Newer importers tell an entity's size in pixels as one record, older ones in two fields. */
export function dimensionsOf(properties: ComponentEntityProperties): { width?: number; height?: number } {
  const width = properties.dimensions?.width ?? properties.width;
  const height = properties.dimensions?.height ?? properties.height;
  return { ...(width != null && { width }), ...(height != null && { height }) };
}
