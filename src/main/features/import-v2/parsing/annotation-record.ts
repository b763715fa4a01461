/** A range of a block's content as its parser found it; offsets count UTF-16 code units. */
export interface AnnotationRecord {
  /** "-kestrune-" and the annotation type, or the type of a parse token. */
  readonly type: string;
  readonly start: number;
  /** Just after the last covered character. */
  readonly end: number;
  readonly attributes: Readonly<Record<string, unknown>>;
}
