import { readCalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { isRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { DocumentRow } from "../working-database/rows.ts";
import { describeEvent } from "./describe-event.ts";

const DETAILED = /"entity":\{"type":"(?:Bookmark|Event)"/;
const WEB_ADDRESS = /^https?:\/\/[^\s<>]+$/i;

export const isWebAddress = (line: string): boolean => WEB_ADDRESS.test(line);

/** The text of a bookmark or an event is only its title. Below it follows where it leads to, or when and where it is. */
export function* writeDetails(
  rows: Iterable<DocumentRow>,
  toText = (lines: readonly string[]) => lines.join("\n"),
): Generator<DocumentRow> {
  for (const row of rows) {
    yield row;
    const lines = row.metadata && DETAILED.test(row.metadata) ? describe(row.metadata, row.content) : [];
    if (lines.length === 0) continue;
    const place = { depth: row.depth + 1, source_uid: `${row.source_uid}-details`, metadata: null };
    yield { ...row, ...place, content: toText(lines), transformed_content: null };
  }
}

function describe(metadata: string, text: string): string[] {
  const { entity, original } = parseRecord(metadata) ?? {};
  if (!isRecord(entity) || !isRecord(entity.properties)) return [];
  const { properties } = entity;
  if (entity.type === "Event") {
    const event = readCalendarEvent(properties, isRecord(original) ? original : {});
    return event ? describeEvent(event) : [];
  }
  const { url } = properties;
  return typeof url === "string" && url !== "" && !text.includes(url) ? [url] : [];
}
