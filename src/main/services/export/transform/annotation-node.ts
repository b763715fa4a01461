import type { AnnotationAttributes } from "./transform-rule.ts";

/** An annotation with what it covers. */
export interface AnnotationNode {
  /** Structure, an embedded object, or formatting of running text. */
  readonly kind: "block" | "object" | "mark";
  /** By which its rule is found, such as "-kestrune-link". */
  readonly type: string;
  readonly storedType: string;
  readonly attributes: AnnotationAttributes;
  /** Its place in the annotated text; only marks have one. */
  readonly range?: { readonly start: number; readonly end: number };
  readonly children: AnnotationChild[];
}

export type AnnotationChild = string | AnnotationNode;
