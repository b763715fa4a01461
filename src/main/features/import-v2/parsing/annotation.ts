import type { AnnotationRecord } from "./annotation-record.ts";

export type AnnotationKind = "block" | "object" | "inline";

const RANKS: Readonly<Record<AnnotationKind, number>> = { block: 10, object: 20, inline: 30 };

/** A typed range of a document. */
export abstract class Annotation {
  static readonly vendorPrefix: string = "kestrune";
  static readonly type: string;

  /** Its place among the records of its document. */
  readonly index: number;
  readonly start: number;
  readonly end: number;
  readonly attributes: AnnotationRecord["attributes"];

  constructor(record: AnnotationRecord, index: number) {
    this.index = index;
    this.start = record.start;
    this.end = record.end;
    this.attributes = record.attributes;
  }

  abstract get kind(): AnnotationKind;

  get type(): string {
    return (this.constructor as typeof Annotation).type;
  }

  get id(): string {
    return `a${this.index}`;
  }

  /** Of annotations over the same range, the one with the lowest rank is outermost. */
  get rank(): number {
    return RANKS[this.kind];
  }
}

/** A structural unit, such as a paragraph. */
export class BlockAnnotation extends Annotation {
  get kind(): AnnotationKind {
    return "block";
  }
}

/** An embedded object, which holds its data in its attributes. */
export class ObjectAnnotation extends Annotation {
  get kind(): AnnotationKind {
    return "object";
  }
}

/** Formatting or a reference inside running text. */
export class InlineAnnotation extends Annotation {
  get kind(): AnnotationKind {
    return "inline";
  }
}
