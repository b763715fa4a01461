/** A range of annotated text; offsets count UTF-16 code units. */
export interface StoredAnnotation {
  readonly id?: string;
  readonly type: string;
  readonly start?: number;
  readonly end?: number;
  readonly attributes?: Readonly<Record<string, unknown>>;
  readonly [key: string]: unknown;
}

/** The annotated text of a block as it is stored. */
export interface OffsetContent {
  readonly text: string;
  readonly blocks: readonly StoredAnnotation[];
  readonly marks: readonly StoredAnnotation[];
}
