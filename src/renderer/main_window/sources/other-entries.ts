import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { CLAUDE_CODE_LOCAL } from "../../../../shared/datasources/sources/claude-code-local.ts";
import { CODEX_LOCAL } from "../../../../shared/datasources/sources/codex-local.ts";
import { ICS_CALENDAR } from "../../../../shared/datasources/sources/ics-calendar.ts";
import { OUTLOOK_PST } from "../../../../shared/datasources/sources/outlook-pst.ts";

/** Entries that aren't what their kind of source is said to hold. */
export interface OtherEntries {
  readonly kinds: readonly string[];
  /** Finds them in a vault. */
  readonly filter: UiFilter;
  readonly has: (entry: Pick<UiBlock, "sourceUid" | "container" | "metadata">) => boolean;
}

const ARTIFACT = '"blockType":"artifact_file"';

/** They are entries themselves, beside the events that people count. */
export const CALENDARS: OtherEntries = {
  kinds: [ICS_CALENDAR.id],
  filter: { field: "container", operator: "isNull" },
  has: ({ container }) => container === null,
};

export const OTHERS: readonly OtherEntries[] = [
  // Instructions, settings and the like.
  {
    kinds: [CLAUDE_CODE_LOCAL.id, CODEX_LOCAL.id],
    filter: { field: "metadata", operator: "contains", value: ARTIFACT },
    has: ({ metadata }) => JSON.stringify(metadata).includes(ARTIFACT),
  },
  // Appointments and contacts. An index finds them by their names, without a look at each mail.
  {
    kinds: [OUTLOOK_PST.id],
    filter: { field: "sourceUid", operator: "between", value: ["pst:calendar:", "pst:contact;"] },
    has: ({ sourceUid }) => /^pst:(?:calendar|contact):/.test(sourceUid),
  },
];
