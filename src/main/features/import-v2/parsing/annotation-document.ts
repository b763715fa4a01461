import type { OffsetContent } from "../framework/offset-content.ts";
import type { Annotation } from "./annotation.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { LooseText, ParseToken, Slice, UnknownAnnotation } from "./general-annotations.ts";
import { serializeAnnotations } from "./serialize-annotations.ts";

/** An annotation class as the schema of a document lists it. */
export interface AnnotationClass {
  readonly vendorPrefix: string;
  readonly type: string;
  new (record: AnnotationRecord, index: number): Annotation;
}

const classesBySchema = new WeakMap<readonly AnnotationClass[], ReadonlyMap<string, AnnotationClass>>();

/** The annotated text of one block. Each data source has a document class of its own. */
export abstract class AnnotationDocument {
  static readonly contentType: string;
  /** The annotation classes that the documents know. The first one with the type of a record takes it. */
  static readonly schema: readonly AnnotationClass[];

  readonly content: string;
  readonly annotations: readonly Annotation[];

  constructor(text: { readonly content: string; readonly annotations: readonly AnnotationRecord[] }) {
    const classes = classesOf((this.constructor as typeof AnnotationDocument).schema);
    this.content = text.content;
    this.annotations = text.annotations.map((record, index) => {
      const Class = classes.get(record.type) ?? UnknownAnnotation;
      return new Class(withPlainNames(record, `-${Class.vendorPrefix}-`), index);
    });
  }

  serialize(): OffsetContent {
    return serializeAnnotations(this.content, this.annotations);
  }
}

function classesOf(schema: readonly AnnotationClass[]): ReadonlyMap<string, AnnotationClass> {
  let classes = classesBySchema.get(schema);
  if (!classes) {
    // Of two entries with one key a map keeps the last.
    const lastFirst = [...schema, ParseToken, Slice, LooseText].reverse();
    classes = new Map(lastFirst.map((known) => [`-${known.vendorPrefix}-${known.type}`, known]));
    classesBySchema.set(schema, classes);
  }
  return classes;
}

/** Attribute names may carry the vendor's prefix, too. */
function withPlainNames(record: AnnotationRecord, prefix: string): AnnotationRecord {
  const names = Object.keys(record.attributes);
  if (!names.some((name) => name.startsWith(prefix))) return record;
  const attributes = Object.fromEntries(
    names.map((name) => [
      name.startsWith(prefix) ? name.slice(prefix.length) : name,
      record.attributes[name],
    ]),
  );
  return { ...record, attributes };
}
