import { itemNumberOf } from "../../../../../shared/documents/item-number.ts";
import { isRecord, type PlainRecord } from "../../../libs/parse-record.ts";

/** The layout of a PDF tells beside a text that it is an item, and its number. */
export function markItem(blocks: PlainRecord[], metadata: PlainRecord): PlainRecord[] {
  const { listMarker: label } = isRecord(metadata.original) ? metadata.original : {};
  const [first, ...others] = blocks;
  if (typeof label !== "string" || first?.type !== "paragraph") return blocks;
  const markerType = itemNumberOf(metadata) ? "number" : "bullet";
  return [{ ...first, type: "list_item", attributes: { depth: 0, markerType, label } }, ...others];
}
