import type { OffsetContent } from "../framework/offset-content.ts";
import type { Annotation } from "./annotation.ts";
import type { AnnotationRecord } from "./annotation-record.ts";

/** An annotation class as the schema of a document lists it. */
export interface AnnotationClass {
  readonly type: string;
  readonly vendorPrefix: string;
  new (record: AnnotationRecord, index: number): Annotation;
}

/** The annotated text of one block. Each data source has a document class of its own. */
export abstract class AnnotationDocument {
  static readonly contentType: string;
  /** The annotation classes that the documents know; the first one of a type gives it its kind. */
  static readonly schema: readonly AnnotationClass[];

  readonly content: string;
  readonly annotations: readonly Annotation[];

  constructor(text: { readonly content: string; readonly annotations: readonly AnnotationRecord[] }) {
    this.content = text.content;
    this.annotations = [];
  }

  abstract serialize(): OffsetContent;
}
