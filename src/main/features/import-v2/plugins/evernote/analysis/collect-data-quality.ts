/*
 * Looks for signs of poor data: empty or repeated titles, implausible times and the messages of
 * the validation. Titles and times are gathered note by note and judged in `finish`.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import type { ParseError } from "../enex/parse-error.ts";
import { readEnexTime } from "../notes/read-enex-time.ts";
import { sumOf, Tally } from "./counts.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

export interface ValidationMessages {
  readonly errors: readonly Pick<ParseError, "severity">[];
  readonly warnings: readonly unknown[];
}

export function collectDataQuality() {
  const titles = new Tally();
  let notesWithEmptyTitle = 0;
  // The date of the export may be known only after its notes.
  const times: number[] = [];
  return {
    add({ data: { title, created, updated } }: EnexNote): void {
      titles.add(title);
      // An empty title also enters the tally, so two untitled notes count as duplicates too.
      if (title === "") notesWithEmptyTitle += 1;
      for (const text of [created, updated]) {
        const time = readEnexTime(text);
        if (time) times.push(time.getTime());
      }
    },
    finish(
      { errors, warnings }: ValidationMessages,
      exportDate: string | undefined,
    ): EnexSourceAnalysis["dataQuality"] {
      // Without a readable export date the limit is infinity, and no time counts as later.
      const exported = readEnexTime(exportDate)?.getTime() ?? Number.POSITIVE_INFINITY;
      const fatal = errors.filter(({ severity }) => severity === "fatal").length;
      // Counts the notes in each group of equal titles, not the groups: titles A, A, A, B give 3.
      // `fatal` and `error` exclude each other and add up to `total`.
      return {
        validationErrors: { fatal, error: errors.length - fatal, total: errors.length },
        validationWarnings: warnings.length,
        timestampsBeforeEpoch: times.filter((time) => time < 0).length,
        timestampsAfterExport: times.filter((time) => time > exported).length,
        duplicateTitleNoteCount: sumOf(titles.values().filter((count) => count > 1)),
        notesWithEmptyTitle,
      };
    },
  };
}
