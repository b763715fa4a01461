import { toEventTime } from "../../../../../shared/calendar/event-time.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";
import { formatMonth } from "../../formats/times.ts";

/** By which a list can be ordered. Lists of appointments go by when they begin. */
export type TimeField = "editedTime" | "createdTime" | "startDate";

const TIME_FIELDS: readonly string[] = ["editedTime", "createdTime", "startDate"] satisfies TimeField[];

/** By which a list is ordered, if by any. */
export const timeFieldOf = ([sort]: readonly UiSort[]): TimeField | undefined =>
  sort && TIME_FIELDS.includes(sort.field) ? (sort.field as TimeField) : undefined;

/** The time here, 0 where there is none. */
export function timeIn(row: UiBlock, field: TimeField): number {
  if (field !== "startDate") return toLocalDay(row[field].getTime());
  return row.startDate === undefined ? 0 : toEventTime(row.startDate, row.dateFields, row.metadata);
}

/** The month of what has no date. */
const NONE = Number.NEGATIVE_INFINITY;

/** Where a new month begins in a list that is ordered by time, as far as its rows have been seen. */
export class MonthMarks {
  readonly #months = new Map<number, number>();
  /** The places of the first rows of a month, in order. */
  #headings: readonly number[] = [];
  #hasDates = false;

  /** Where nothing has a date, it isn't said of anything. */
  get headings(): readonly number[] {
    return this.#hasDates ? this.#headings : [];
  }

  see(rows: Iterable<readonly [offset: number, time: number]>): void {
    const seen: number[] = [];
    for (const [offset, time] of rows) {
      if (this.#months.has(offset)) continue;
      this.#months.set(offset, monthOf(time));
      this.#hasDates ||= isDate(time);
      seen.push(offset, offset + 1);
    }
    const found = seen.filter((offset) => this.#beginsMonth(offset));
    if (found.length === 0) return;
    this.#headings = [...new Set([...this.#headings, ...found])].sort((one, other) => one - other);
  }

  #beginsMonth(offset: number): boolean {
    const before = this.#months.get(offset - 1);
    const month = this.#months.get(offset);
    return month !== undefined && (offset === 0 || (before !== undefined && before !== month));
  }
}

/** Sources without times give the beginning of all time. */
const isDate = (time: number): boolean => time !== 0;

function monthOf(time: number): number {
  if (!isDate(time)) return NONE;
  const date = new Date(time);
  return date.getFullYear() * 12 + date.getMonth();
}

/** "March 2024". */
export const nameMonth = (time: number): string => (isDate(time) ? formatMonth(time) : "Without a date");
