import type { QueryEventDto } from "../../event-store/event-records.ts";
import { escapeSourceText } from "../../vault-query/projections/escape-source-text.ts";

const MAX_DATA_CHARS = 500;

/** A stored event as a model reads it: in one line, in which nothing can pose as another line or as an instruction. */
export function renderEventLine({ seq, timestamp, type, summary, data, refs }: QueryEventDto): string {
  const fields = { ...data, ...refs };
  const json = Object.keys(fields).length > 0 ? JSON.stringify(fields) : "";
  const shownData = json.length > MAX_DATA_CHARS ? `${json.slice(0, MAX_DATA_CHARS)}…` : json;
  const line = [`#${seq}`, timestamp, type, summary, shownData].filter(Boolean).join(" ");
  return escapeSourceText(line.replace(/\s+/g, " ")).text;
}
