/*
 * Turns Roam's inline nodes into marks, partly under annotation types that aren't Roam's own, such
 * as LINK and HIGHLIGHT. Besides stored attributes, the classes give a view for the UI, which
 * shows the node's own words rather than the address built from them. Links to pages and blocks
 * become internal addresses that depend on the datastore in data.datastoreId.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { buildInternalUri } from "../../build-internal-uri.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { RoamSyntaxNode } from "./roam-syntax-node.ts";

export class RoamTag_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.ROAM_TAG,
  accepts: "roamTag",
  isCustom: true,
  // isMultiWord is stored as false when missing, while the view for the UI leaves it undefined.
  attributes: ({ tag = "", isMultiWord = false, data }: RoamSyntaxNode) => ({
    tag,
    isMultiWord,
    isSearchable: data?.platform?.searchable,
    isHierarchical: data?.platform?.hierarchical,
  }),
  forUI: ({ tag = "", isMultiWord, data }) => ({
    value: tag,
    metadata: {
      isMultiWord,
      isSearchable: data?.platform?.searchable,
      isHierarchical: data?.platform?.hierarchical,
    },
  }),
}) {}

export class RoamWikilink_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.LINK,
  accepts: "roamWikilink",
  isCustom: true,
  attributes: ({ pageName = "", data }: RoamSyntaxNode) => {
    // Without a normalized name the page is lowercased and each run of whitespace becomes one
    // hyphen: "Two  Words" gives "two-words". The title keeps the original spelling.
    const page = data?.platform?.normalizedPageName || pageName.toLowerCase().replace(/\s+/g, "-");
    const url = buildInternalUri(data?.datastoreId, "root", page);
    return { url, displayText: pageName, title: pageName };
  },
  forUI: ({ pageName = "", data }) => ({
    value: pageName,
    metadata: {
      normalizedPageName: data?.platform?.normalizedPageName,
      isBidirectional: data?.platform?.bidirectional,
    },
  }),
}) {}

export class RoamHighlight_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.HIGHLIGHT,
  accepts: "roamHighlight",
  isCustom: true,
  attributes: (node: RoamSyntaxNode) => ({ color: colorOf(node) }),
  forUI: (node) => ({ value: node.value ?? "", metadata: { color: colorOf(node) } }),
}) {}

export class RoamItalic_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.EMPHASIS,
  accepts: "roamItalic",
  isCustom: true,
  forUI: ({ value = "" }: RoamSyntaxNode) => ({ value, metadata: {} }),
}) {}

export class RoamAlias_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.LINK,
  accepts: "roamAlias",
  isCustom: true,
  attributes: (node: RoamSyntaxNode) => {
    const { displayText = "" } = node;
    return { url: aliasAddress(node), displayText, title: displayText };
  },
  // Defaults are evaluated from left to right, so displayText must stand before alias and data
  // before isInternal; swapped, the read would throw. They apply to undefined only, so an empty
  // alias is kept.
  forUI: ({ displayText, alias = displayText, target, data, isInternal = data?.platform?.isInternal }) => ({
    value: `${alias ?? ""} → ${target ?? ""}`,
    metadata: { alias, target, isInternal },
  }),
}) {}

function aliasAddress({ target = "", targetType, data }: RoamSyntaxNode): string {
  // Only an explicit false makes the target an outside address, returned untouched. An unknown
  // isInternal counts as internal.
  if (data?.platform?.isInternal === false) return target;
  const type = targetType || data?.platform?.targetType || "page";
  // Anything but "block" is addressed as a page under "root". The target isn't normalized as in a
  // wikilink: "Two Words" ends up as "Two%20Words".
  return buildInternalUri(data?.datastoreId, type === "block" ? "block" : "root", target);
}

/**
 * A const isn't hoisted with its value, so the classes above may call it only once the module has
 * loaded; their callbacks do so when a node is read.
 */
const colorOf = ({ color, data }: RoamSyntaxNode): string | undefined =>
  color || data?.platform?.color || data?.platform?.highlightColor || undefined;
