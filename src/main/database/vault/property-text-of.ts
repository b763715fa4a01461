import { itemNumberOf } from "../../../../shared/documents/item-number.ts";
import { type PlainRecord, parseRecord } from "../../../../shared/values.ts";
import { flattenEntityProperties } from "./flatten-entity-properties.ts";
import { parseEntityProperties } from "./parse-entity-properties.ts";

/** What searches find beside a block's own text, an entry in each line. */
export function propertyTextOf(metadata: string | null | undefined): string {
  const record = parseRecord(metadata);
  if (!record) return "";
  const properties = flattenEntityProperties(parseEntityProperties(record));
  return [properties, calloutTitleOf(record), itemNumberOf(record)].filter(Boolean).join("\n");
}

/** The text of a callout is only what stands below its title. */
export function calloutTitleOf({ blockType, title }: PlainRecord): string {
  return blockType === "callout" && typeof title === "string" ? title.trim() : "";
}
