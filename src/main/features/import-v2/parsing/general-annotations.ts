import { Annotation, type AnnotationKind, BlockAnnotation, InlineAnnotation } from "./annotation.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { ANNOTATION_TYPES } from "./annotation-types.ts";

/** Covers a marker of the content; the stored text has markers of its own. */
export class ParseToken extends InlineAnnotation {
  static override readonly vendorPrefix = "atjson";
  static override readonly type = "parse-token";
}

/** A part of the text that something else refers to. */
export class Slice extends InlineAnnotation {
  static override readonly vendorPrefix = "atjson";
  static override readonly type = "slice";
}

/** Text that goes on behind a block which ended before it. */
export class LooseText extends BlockAnnotation {
  static override readonly vendorPrefix = "atjson";
  static override readonly type = "text";
}

const BLOCK_TYPES: ReadonlySet<string> = new Set([
  ANNOTATION_TYPES.PARAGRAPH,
  ANNOTATION_TYPES.HEADING,
  ANNOTATION_TYPES.BLOCKQUOTE,
  ANNOTATION_TYPES.BULLET_LIST,
  ANNOTATION_TYPES.ORDERED_LIST,
  ANNOTATION_TYPES.LIST_ITEM,
  ANNOTATION_TYPES.CODE_BLOCK,
  ANNOTATION_TYPES.FENCE,
  ANNOTATION_TYPES.TABLE,
  ANNOTATION_TYPES.TABLE_ROW,
  ANNOTATION_TYPES.TABLE_CELL,
  ANNOTATION_TYPES.HORIZONTAL_RULE,
  ANNOTATION_TYPES.CALLOUT,
  ANNOTATION_TYPES.THINKING_BLOCK,
  ANNOTATION_TYPES.ARTIFACT,
  "tool_use",
  "tool_result",
  "image",
  "evernote_media",
  "evernote_crypt",
]);
const OBJECT_TYPES: ReadonlySet<string> = new Set([
  ANNOTATION_TYPES.MEDIA,
  ANNOTATION_TYPES.TRANSCLUSION,
  ANNOTATION_TYPES.ROAM_COMPONENT,
  ANNOTATION_TYPES.ROAM_ATTRIBUTE,
]);

/** Keeps an annotation that the schema of its document does not list. */
export class UnknownAnnotation extends Annotation {
  readonly #type: string;

  constructor(record: AnnotationRecord, index: number) {
    super(record, index);
    this.#type = record.type.replace(/^-kestrune-/, "");
  }

  override get type(): string {
    return this.#type;
  }

  get kind(): AnnotationKind {
    if (BLOCK_TYPES.has(this.#type)) return "block";
    return OBJECT_TYPES.has(this.#type) ? "object" : "inline";
  }
}
