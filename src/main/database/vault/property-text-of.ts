import { readCalendarEvent } from "../../../../shared/calendar/calendar-event.ts";
import { describeRecurrence } from "../../../../shared/calendar/describe-recurrence.ts";
import { findDifferences } from "../../../../shared/calendar/find-differences.ts";
import { itemNumberOf } from "../../../../shared/documents/item-number.ts";
import { listFileNames } from "../../../../shared/reading/text/name-sent-files.ts";
import { type PlainRecord, recordOf } from "../../../../shared/values.ts";
import { parseEntityProperties } from "./parse-entity-properties.ts";
import { visitEntityTexts } from "./visit-entity-texts.ts";

const CALLOUT_LINE = /^(?:[ \t]*>)+[ \t]*\[![^\]\s]+\][+-]?(.*)$/gm;

/** What the window shows beside a block's own text, by its metadata: an entry in each line. */
export function propertyTextOf(metadata: PlainRecord): string {
  const lines = new Set<string>();
  visitPropertyTexts(metadata, (text) => lines.add(text));
  lines.add(itemNumberOf(metadata));
  return [...lines].filter(Boolean).join("\n");
}

/** Names each of these texts with the keys that tell people and models in what something was found. */
export function visitPropertyTexts(
  metadata: PlainRecord,
  found: (text: string, path: readonly string[]) => void,
): void {
  visitEntityTexts(parseEntityProperties(metadata), found);
  for (const title of calloutTitlesOf(metadata)) found(title, ["title"]);
  for (const name of listFileNames(metadata)) found(name, ["file_name"]);
  for (const [key, texts] of Object.entries(seriesOf(metadata))) for (const text of texts) found(text, [key]);
}

/** The text of a callout is only what stands below its title, and below those of the callouts in it. */
function calloutTitlesOf({ blockType, title, rawContent }: PlainRecord): string[] {
  if (blockType !== "callout") return [];
  // The first is that of the callout itself.
  const [, ...inner] = typeof rawContent === "string" ? rawContent.matchAll(CALLOUT_LINE) : [];
  const titles = [title, ...inner.map(([, innerTitle]) => innerTitle)];
  return titles.flatMap((text) => (typeof text === "string" ? text.trim() : [])).filter(Boolean);
}

/** Of an appointment that comes again: how often, such as "Every week on Tuesday", and what differs on single dates. */
function seriesOf(metadata: PlainRecord): Readonly<Record<string, readonly string[]>> {
  const series = readCalendarEvent(metadata);
  if (!series) return {};
  const { UNTIL: _, COUNT: __, ...rule } = recordOf(recordOf(metadata.original).rrule);
  const changes = series.changes.filter(({ isCancelled }) => !isCancelled);
  const differences = changes.flatMap((changed) => {
    const { facts, pages, description } = findDifferences(changed, series);
    return [...facts, ...pages.flatMap(({ name, address }) => [name, address]), description];
  });
  return { recurrence: [describeRecurrence(rule)], changed_date: [...new Set(differences)] };
}
