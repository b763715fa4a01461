/*
 * Turns the inline elements of Evernote notes into marks, each class accepting its own element
 * names, so a node fits at most one of them. Only links and spans carry attributes. All exports
 * are registered through Object.values in source-documents.ts, so each must be a transformer, and
 * the order follows the names of the classes rather than their place here.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import { attributeOf, classOf, isEnmlElement } from "./enml-element.ts";

export class EnmlStrong_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.STRONG,
  accepts: isEnmlElement("strong", "b"),
}) {}

export class EnmlEmphasis_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.EMPHASIS,
  accepts: isEnmlElement("em", "i"),
}) {}

export class EnmlLink_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.LINK,
  accepts: isEnmlElement("a"),
  // An anchor without an href still becomes a link, with an empty url.
  attributes: (node) => ({ url: attributeOf(node, "href") ?? "", title: attributeOf(node, "title") }),
}) {}

export class EnmlCodeInline_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.CODE_INLINE,
  accepts: isEnmlElement("code"),
}) {}

export class EnmlHighlight_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.HIGHLIGHT,
  accepts: isEnmlElement("mark"),
}) {}

export class EnmlUnderline_Mark extends inlineAnnotation({
  type: "underline",
  accepts: isEnmlElement("u"),
}) {}

export class EnmlDelete_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.DELETE,
  accepts: isEnmlElement("s", "strike", "del"),
}) {}

export class EnmlSuperscript_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.SUPERSCRIPT,
  accepts: isEnmlElement("sup"),
}) {}

export class EnmlSubscript_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.SUBSCRIPT,
  accepts: isEnmlElement("sub"),
}) {}

export class EnmlStyledSpan_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.STYLED_SPAN,
  accepts: isEnmlElement("span"),
  // Empty texts become undefined, so a span with an empty class and the style "color:red" keeps
  // its style and has no classId.
  attributes: (node) => ({ classId: classOf(node), style: attributeOf(node, "style") || undefined }),
}) {}

export class EnmlHardBreak_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.HARDBREAK,
  accepts: isEnmlElement("br"),
}) {}
