import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import type { EntryChanges } from "../../../../shared/imports/entry-changes.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { kindOf } from "./datasource-kinds.ts";
import { describeEntries } from "./describe-entries.ts";

/** "Added 132 messages and 3 files, changed 2, removed 12". Nothing when none came, changed or went. */
export function describeEntryChanges(
  { added, others = 0, changed, removed }: EntryChanges,
  datasourceName: string,
  files = 0,
): string {
  const arrived = describeEntries({ datasourceName }, { all: added, others });
  // Files of a folder are its entries. Only what was found in them is told of here.
  const isOfFiles = datasourceName === FILESYSTEM.id && added > 0;
  // One "and" is enough: "14 messages and 2 other entries with 3 files".
  const joint = arrived.includes(" and ") ? " with " : " and ";
  const arrivals = [
    ...(added > 0 ? [arrived] : []),
    ...(files > 0 ? [`${countOf(files, "file")}${isOfFiles ? " in them" : ""}`] : []),
  ];
  // What is counted need be named only once.
  const count = (number: number, isFirst: boolean) =>
    isFirst ? countOf(number, ...kindOf(datasourceName).entry) : formatCount(number);
  const deeds = [
    ...(arrivals.length > 0 ? [`added ${arrivals.join(joint)}`] : []),
    ...(changed > 0 ? [`changed ${count(changed, added === 0)}`] : []),
    ...(removed > 0 ? [`removed ${count(removed, added + changed === 0)}`] : []),
  ].join(", ");
  return deeds.charAt(0).toUpperCase() + deeds.slice(1);
}

/** The same of an event in a history. Of some older ones, it isn't known what they did to entries. */
export function describeUpdate(entries: EntryChanges | null | undefined, datasourceName: string): string {
  if (!entries) return "Updated";
  // Whoever has just updated the source wants to know whether anything is new in it.
  if (entries.isRepair) return "Repaired";
  return describeEntryChanges(entries, datasourceName) || describeNoEntries(entries);
}

/** What an update did that left all entries as they were. */
export function describeNoEntries({ isAround }: EntryChanges): string {
  return isAround ? "Brought up to date" : "Nothing had changed";
}

export function describeImport(entries: EntryChanges | null | undefined, datasourceName: string): string {
  if (!entries) return "Imported";
  const { added: all, others = 0 } = entries;
  return all > 0
    ? `Imported ${describeEntries({ datasourceName }, { all, others })}`
    : "It held nothing to import";
}

export function describeDeletion(entries: EntryChanges | null | undefined, datasourceName: string): string {
  return entries?.removed
    ? `Deleted ${countOf(entries.removed, ...kindOf(datasourceName).entry)}`
    : "Deleted";
}
