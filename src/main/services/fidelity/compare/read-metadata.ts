import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";

const NOTHING: PlainRecord = Object.freeze({});

export const recordIn = (record: PlainRecord, name: string): PlainRecord => {
  const value = record[name];
  return isRecord(value) ? value : NOTHING;
};

export const listIn = (record: PlainRecord, name: string): readonly unknown[] => {
  const value = record[name];
  return Array.isArray(value) ? value : [];
};

/** The first of these that is a text, unless it is blank. */
export function firstText(...values: readonly unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value.trim() !== "");
}

export const entityOf = ({ metadata }: BlockTreeNode): PlainRecord => recordIn(metadata, "entity");
export const propertiesOf = (node: BlockTreeNode): PlainRecord => recordIn(entityOf(node), "properties");
export const originalOf = ({ metadata }: BlockTreeNode): PlainRecord => recordIn(metadata, "original");

/** What kind of text or thing it is, such as "heading" or "attachment". */
export function blockTypeOf({ metadata }: BlockTreeNode): unknown {
  return metadata.blockType ?? recordIn(metadata, "processed_data").blockType;
}
