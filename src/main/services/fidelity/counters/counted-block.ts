/*
 * Brings the loosely typed metadata of a block into one fixed shape, so that the counters can read
 * names and records without checking them first. describeBlock picks the entity, the processed
 * data and the original out of the metadata; names go through normalizeName and nested records
 * through recordAt. The listed components are described in the same way, one by one.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";

/** What the metadata of one block tell, ready for counting. Absent names are empty, absent records too. */
export interface CountedBlock {
  readonly type: string;
  readonly subtype: string;
  readonly variant: string;
  readonly blockType: string;
  readonly metadata: PlainRecord;
  /** Of its entity. */
  readonly properties: PlainRecord;
  readonly processed: PlainRecord;
  readonly original: PlainRecord;
  readonly components: readonly CountedComponent[];
  /** That something of its own begins with it, such as a note. */
  readonly isEntry: boolean;
}

export interface CountedComponent {
  readonly type: string;
  readonly subtype: string;
  readonly role: string;
  readonly metadata: PlainRecord;
}

/**
 * Stands in for the missing records of many blocks at once, hence frozen: a write through one
 * block would show in the others.
 */
const EMPTY: PlainRecord = Object.freeze({});
const NO_COMPONENTS: readonly never[] = [];

export function describeBlock(metadata: PlainRecord, isEntry: boolean): CountedBlock {
  const entity = recordAt(metadata.entity);
  const processed = recordAt(metadata.processed_data);
  // Anything but a list reads as no components, and elements that are no records are dropped
  // rather than described as empty ones.
  const { component_entities: components } = metadata;
  return {
    type: normalizeName(entity.type),
    subtype: normalizeName(entity.subtype),
    variant: normalizeName(entity.variant),
    blockType: normalizeName(metadata.blockType ?? processed.blockType),
    metadata,
    properties: recordAt(entity.properties),
    processed,
    original: recordAt(metadata.original),
    components: Array.isArray(components)
      ? components.filter(isRecord).map(describeComponent)
      : NO_COMPONENTS,
    isEntry,
  };
}

/**
 * " Email" and "email" both give "email"; a number or a missing value gives the empty name, which
 * TypeCounts passes over.
 */
export function normalizeName(value: unknown): string {
  return typeof value === "string" ? value.trim().toLowerCase() : "";
}

const recordAt = (value: unknown): PlainRecord => (isRecord(value) ? value : EMPTY);

const describeComponent = (component: PlainRecord): CountedComponent => ({
  type: normalizeName(component.entity_type),
  subtype: normalizeName(component.entity_subtype),
  role: normalizeName(component.role),
  metadata: recordAt(component.metadata),
});
