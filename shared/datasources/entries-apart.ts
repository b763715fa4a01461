import type { UiBlock } from "../data-grid/ui-block.ts";
import type { DatasourceDescriptor } from "./datasource-descriptor.ts";
import { CLAUDE } from "./sources/claude.ts";
import { CLAUDE_CODE_LOCAL } from "./sources/claude-code-local.ts";
import { CODEX_LOCAL } from "./sources/codex-local.ts";
import { ICS_CALENDAR } from "./sources/ics-calendar.ts";
import { OUTLOOK_PST } from "./sources/outlook-pst.ts";
import { TELEGRAM } from "./sources/telegram.ts";

/** How many entries a source holds, or came to it. */
export interface EntryCount {
  readonly all: number;
  /** Those that aren't what their kind of source is said to hold, such as the contacts among mails. */
  readonly others: number;
}

/** Entries that aren't what their kind of source is said to hold. */
export interface EntriesApart {
  readonly kinds: readonly string[];
  /** Finds them in SQL among the entries of such a source, in a table with the columns of blocks. */
  readonly condition: string;
  readonly has: (entry: Pick<UiBlock, "sourceUid" | "container" | "metadata">) => boolean;
}

const namesOf = (...sources: readonly DatasourceDescriptor[]): readonly string[] =>
  sources.flatMap(({ id, aliases }) => [id, ...aliases]);

const ARTIFACT = '"blockType":"artifact_file"';

/** They are entries themselves, beside the events that people count. */
export const CALENDARS: EntriesApart = {
  kinds: namesOf(ICS_CALENDAR),
  condition: "container IS NULL",
  has: ({ container }) => container === null,
};

/** People count these, too, but by no name of their own. */
export const OTHERS: readonly EntriesApart[] = [
  // Instructions, settings and the like.
  {
    kinds: namesOf(CLAUDE_CODE_LOCAL, CODEX_LOCAL),
    condition: `instr(metadata, '${ARTIFACT}')`,
    has: ({ metadata }) => JSON.stringify(metadata).includes(ARTIFACT),
  },
  // Appointments and contacts. An index finds them by their names, without a look at each mail.
  {
    kinds: namesOf(OUTLOOK_PST),
    condition: "source_uid BETWEEN 'pst:calendar:' AND 'pst:contact;'",
    has: ({ sourceUid }) => /^pst:(?:calendar|contact):/.test(sourceUid),
  },
  // Contacts, and who the account belongs to.
  {
    kinds: namesOf(TELEGRAM),
    condition:
      "source_uid BETWEEN 'telegram_account_' AND 'telegram_accounu' OR source_uid BETWEEN 'telegram_contact_' AND 'telegram_contacu'",
    has: ({ sourceUid }) => /^telegram_(?:contact|account)_/.test(sourceUid),
  },
  // The documents of projects.
  { kinds: namesOf(CLAUDE), condition: "container IS NOT NULL", has: ({ container }) => container !== null },
];
