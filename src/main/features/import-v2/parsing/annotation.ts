import type { AnnotationRecord } from "./annotation-record.ts";

/** A typed range of a document. Of annotations over the same range, the one with the lowest rank is outermost. */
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

  get id(): string {
    return `a${this.index}`;
  }

  get type(): string {
    return (this.constructor as typeof Annotation).type;
  }

  abstract get rank(): number;
}

/** A structural unit, such as a paragraph. */
export class BlockAnnotation extends Annotation {
  get rank(): number {
    return 10;
  }
}

/** An embedded object, which holds its data in its attributes. */
export class ObjectAnnotation extends Annotation {
  get rank(): number {
    return 20;
  }
}

/** Formatting or a reference inside running text. */
export class InlineAnnotation extends Annotation {
  get rank(): number {
    return 30;
  }
}
