import { isoTextOf } from "../../../shared/iso-text-of.ts";

/** The table that the import makes of a backup in EDN: the pages, then their blocks. */
export const ROAM_CSV_HEADER = [
  "uid",
  "title",
  "parent",
  "string",
  "order",
  "create-time",
  "create-user-uid",
  "create-user-name",
  "edit-time",
  "edit-user-uid",
  "edit-user-name",
  /** "1" or "0": whether the blocks below it are shown. */
  "open",
  /** The title of the page that the block stands on. */
  "page",
  /** The uids of what it refers to, with spaces between them. */
  "refs",
  /** Called as in the database, where whoever shows a block looks for them. */
  ":block/heading",
  ":children/view-type",
] as const;

export type RoamCsvColumn = (typeof ROAM_CSV_HEADER)[number];

export type RoamCsvRow = Readonly<Partial<Record<RoamCsvColumn, string>>>;

/** What a date can be at most, counted from the epoch. */
const MAX_TIME_MS = 8.64e15;

/** An ISO text in UTC. An absent or impossible time leaves its cell empty. */
export function writeRoamTime(milliseconds: number | undefined): string {
  return milliseconds !== undefined && Math.abs(milliseconds) <= MAX_TIME_MS ? isoTextOf(milliseconds) : "";
}

export const isPageRow = ({ parent }: RoamCsvRow): boolean => !parent;
