import type { DatasourceDescriptor, ImportableDatasource } from "./datasource-descriptor.ts";
import { APPLE_CONTACTS_ARCHIVE } from "./sources/apple-contacts-archive.ts";
import { APPLE_NOTES } from "./sources/apple-notes.ts";
import { CHATGPT } from "./sources/chatgpt.ts";
import { CHROMIUM_BOOKMARKS } from "./sources/chromium-bookmarks.ts";
import { CLAUDE } from "./sources/claude.ts";
import { CLAUDE_CODE_LOCAL } from "./sources/claude-code-local.ts";
import { CODEX_LOCAL } from "./sources/codex-local.ts";
import { CSV } from "./sources/csv.ts";
import { EVERNOTE } from "./sources/evernote.ts";
import { FILESYSTEM } from "./sources/filesystem.ts";
import { ICS_CALENDAR } from "./sources/ics-calendar.ts";
import { IMESSAGE } from "./sources/imessage.ts";
import { MARKDOWN } from "./sources/markdown.ts";
import { MBOX } from "./sources/mbox.ts";
import { NOTION } from "./sources/notion.ts";
import { OBSIDIAN } from "./sources/obsidian.ts";
import { OTTER } from "./sources/otter.ts";
import { OTTER_DOCX } from "./sources/otter-docx.ts";
import { OUTLOOK_PST } from "./sources/outlook-pst.ts";
import { PDF } from "./sources/pdf.ts";
import { RAINDROP } from "./sources/raindrop.ts";
import { READWISE } from "./sources/readwise.ts";
import { ROAM_RESEARCH } from "./sources/roam-research.ts";
import { TELEGRAM } from "./sources/telegram.ts";
import { VCF_CONTACTS } from "./sources/vcf-contacts.ts";
import { WORD } from "./sources/word.ts";
import { X_TWITTER } from "./sources/x-twitter.ts";

/** The sources that can be imported now or one day, in the order in which they are offered. */
export const DATASOURCES: readonly DatasourceDescriptor[] = [
  CHATGPT,
  CHROMIUM_BOOKMARKS,
  CLAUDE,
  CODEX_LOCAL,
  CLAUDE_CODE_LOCAL,
  ROAM_RESEARCH,
  READWISE,
  RAINDROP,
  WORD,
  PDF,
  VCF_CONTACTS,
  APPLE_CONTACTS_ARCHIVE,
  ICS_CALENDAR,
  MARKDOWN,
  EVERNOTE,
  FILESYSTEM,
  OTTER,
  OTTER_DOCX,
  X_TWITTER,
  TELEGRAM,
  IMESSAGE,
  MBOX,
  OUTLOOK_PST,
  APPLE_NOTES,
];

/** Nothing imports these. Older vaults may hold some. */
export const FORMER_DATASOURCES: readonly DatasourceDescriptor[] = [OBSIDIAN, NOTION, CSV];

export const IMPORTABLE_DATASOURCES: readonly ImportableDatasource[] = DATASOURCES.filter(
  (datasource) => datasource.importer !== undefined,
);
