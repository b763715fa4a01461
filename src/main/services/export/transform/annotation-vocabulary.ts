import {
  ANNOTATION_TYPES,
  normalizeAnnotationType,
  vendorAnnotationType,
} from "../../../features/import-v2/parsing/annotation-types.ts";

const PREFIX = /^-(?:kestrune|atjson)-/;

/** The type by which rules are found, whatever the stored one is called. */
export function canonicalAnnotationType(storedType: string): string {
  return vendorAnnotationType(
    normalizeAnnotationType(normalizeAnnotationType(storedType).replace(PREFIX, "")),
  );
}

const vendorTypes = (types: readonly string[]): ReadonlySet<string> =>
  new Set(types.map(vendorAnnotationType));

/** Their text means itself, whatever signs are in it. */
export const CODE_TYPES = vendorTypes([
  ANNOTATION_TYPES.FENCE,
  ANNOTATION_TYPES.CODE_BLOCK,
  ANNOTATION_TYPES.CODE_INLINE,
  ANNOTATION_TYPES.FORMULA,
  ANNOTATION_TYPES.HTML_BLOCK,
  ANNOTATION_TYPES.HTML_INLINE,
  ANNOTATION_TYPES.FRONTMATTER,
]);

/** They hold text and say nothing about it. */
export const CHILDREN_ONLY_TYPES = vendorTypes(["text", ANNOTATION_TYPES.ROOT]);
