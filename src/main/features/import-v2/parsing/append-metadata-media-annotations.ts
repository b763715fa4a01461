/*
 * Appends one marker per media entity to a finished text and adds a parse token and a media record
 * for each, leaving the given ranges valid.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { ANNOTATION_TYPES, BLOCK_MARKER, vendorAnnotationType } from "./annotation-types.ts";
import type { AnnotatedText } from "./ast-walker.ts";
import { componentEntitiesOf, isMediaEntity } from "./component-entity.ts";
import { parseToken } from "./parse-token.ts";
import { withoutAbsent } from "./without-absent.ts";

/** Puts the media that only the metadata knows behind a text that was annotated without a tree. */
export function appendMetadataMediaAnnotations(
  content: string,
  annotations: AnnotationRecord[],
  metadata: PlainRecord | undefined,
): AnnotatedText {
  // Entities without a source are left out here, too.
  const entities = componentEntitiesOf(metadata).filter(
    (entity) => entity.source === "metadata" && isMediaEntity(entity),
  );
  // The caller's array comes back uncopied in this case.
  if (entities.length === 0) return { content, annotations };
  const added = entities.flatMap(({ entity_type, entity_properties }, index) => {
    // Markers follow one another: behind a content of length 5, two entities take 5..6 and 6..7.
    const start = content.length + index;
    const { resource_uri, asset_uri, file_name, filename, sha256 } = entity_properties ?? {};
    const attributes = withoutAbsent({
      src: resource_uri || asset_uri || "",
      alt: file_name || filename || entity_type,
      resource_uri,
      sha256,
    });
    // The token tells this marker from a marker character of the text.
    return [
      parseToken(start, "metadata_media"),
      { type: vendorAnnotationType(ANNOTATION_TYPES.MEDIA), start, end: start + 1, attributes },
    ];
  });
  return { content: content + BLOCK_MARKER.repeat(entities.length), annotations: [...annotations, ...added] };
}
