/*
 * Turns Roam's block references, components, images, embeds and attributes into object
 * annotations. References and embeds both become transclusions, whose target is an internal
 * address or, for embeds of other kinds, the reference as it stands. The small helpers at the end
 * are shared by the stored attributes and the view for the UI, so that both pick the same source
 * field.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { buildInternalUri } from "../../build-internal-uri.ts";
import { objectAnnotation } from "../../define-annotation.ts";
import type { RoamSyntaxNode } from "./roam-syntax-node.ts";

export class RoamBlockReference_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.TRANSCLUSION,
  accepts: "roamBlockReference",
  isCustom: true,
  // Only an explicit transclusion of true renders as a block; a missing flag gives "inline".
  attributes: ({ blockUid = "", data }: RoamSyntaxNode) => ({
    target: buildInternalUri(data?.datastoreId, "block", blockUid),
    renderHint: data?.platform?.transclusion === true ? "block" : "inline",
  }),
  forUI: ({ blockUid = "", data }) => ({
    value: blockUid,
    metadata: {
      isBidirectional: data?.platform?.bidirectional,
      isTransclusion: data?.platform?.transclusion,
    },
  }),
}) {}

export class RoamComponent_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.ROAM_COMPONENT,
  accepts: "roamComponent",
  isCustom: true,
  // Given parameters win, even if empty. Otherwise type and value form a single pair, so "a" with
  // "b" gives { a: "b" }; if one is empty or null, the result is {}.
  attributes: ({ componentName = "", parameters, componentType, componentValue }: RoamSyntaxNode) => ({
    componentName,
    parameters: parameters ?? (componentType && componentValue ? { [componentType]: componentValue } : {}),
  }),
  forUI: ({ componentName = "", parameters }) => ({ value: componentName, metadata: { parameters } }),
}) {}

export class RoamImage_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "roamImage",
  isCustom: true,
  attributes: (node: RoamSyntaxNode) => ({
    src: imageAddress(node),
    mediaType: "image",
    alt: node.alt,
    title: node.title,
  }),
  forUI: (node) => ({ value: imageAddress(node), metadata: { alt: node.alt, title: node.title } }),
}) {}

export class RoamEmbed_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.TRANSCLUSION,
  accepts: "roamEmbed",
  isCustom: true,
  attributes: (node: RoamSyntaxNode) => ({ target: embedAddress(node), renderHint: "block" }),
  // Shows the reference as written, so "((u1))" keeps its parentheses here, though the stored
  // target loses them.
  forUI: (node) => ({ value: referenceOf(node), metadata: { embedType: node.embedType } }),
}) {}

export class RoamAttribute_Object extends objectAnnotation({
  type: ANNOTATION_TYPES.ROAM_ATTRIBUTE,
  accepts: "roamAttribute",
  isCustom: true,
  attributes: ({ key = "", data }: RoamSyntaxNode) => {
    const { rawValue = "", valueContains } = data?.platform ?? {};
    // These defaults only matter if valueContains exists; they turn its missing flags into false.
    const { tags = false, wikilinks = false, text = false } = valueContains ?? {};
    // The && keeps an absent valueContains undefined, so "not told" differs from "contains none".
    // With { tags: true } the result is hasTags true and the other two false.
    return {
      key,
      rawValue,
      valueContains: valueContains && { hasTags: tags, hasWikilinks: wikilinks, hasText: text },
    };
  },
  forUI: ({ key = "", data }) => {
    const { rawValue = "", valueContains } = data?.platform ?? {};
    return { value: `${key}:: ${rawValue}`, metadata: { key, rawValue, valueContains } };
  },
}) {}

const imageAddress = ({ uri, url }: RoamSyntaxNode): string => uri || url || "";

const referenceOf = ({ embedTarget, reference }: RoamSyntaxNode): string => embedTarget || reference || "";

/**
 * Pages go under "root" and blocks, the default kind, under "block". Other kinds, such as
 * "youtube", aren't internal, so their reference is returned as the target.
 */
function embedAddress(node: RoamSyntaxNode): string {
  const reference = referenceOf(node);
  const kind = node.embedType || "block";
  if (kind === "page") return buildInternalUri(node.data?.datastoreId, "root", reference);
  // Must come before the block address is built, or an outside link would be wrapped in an
  // internal one.
  if (kind !== "block") return reference;
  // Some embeds name the block as a reference to it.
  return buildInternalUri(node.data?.datastoreId, "block", reference.replace(/^\(\((.*)\)\)$/s, "$1"));
}
