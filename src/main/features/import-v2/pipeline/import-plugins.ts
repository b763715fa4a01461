/*
 * Maps the id of each importer to a function that loads its module and makes an instance. The
 * modules are named in dynamic imports, so reading this table, for instance for its keys, loads
 * none of them. A new importer needs an entry here and a descriptor among the importable data
 * sources, with the same id and at the same position, since the test beside this table compares
 * both. The key must also equal the `id` of the instance.
 */
import type { ImportPlugin } from "./import-plugin.ts";

/**
 * A factory may answer at once or with a promise, so callers have to await the result in either
 * case.
 */
export type ImportPluginFactory = () => ImportPlugin | Promise<ImportPlugin>;

/** The importers by their ids, in the order in which they are offered. Each is loaded when an import needs it. */
export const IMPORT_PLUGINS: Readonly<Record<string, ImportPluginFactory>> = {
  // The module is evaluated at the first call and then comes from the module cache, but each call
  // makes a new instance. State that one import leaves in its plugin's fields therefore does not
  // reach the next import.
  chatgpt: async () => new (await import("../plugins/chatgpt/chatgpt-plugin-v2.ts")).ChatGPTPluginV2(),
  "chromium-bookmarks": async () =>
    new (await import("../plugins/bookmarks/chromium-bookmarks-plugin-v2.ts")).ChromiumBookmarksPluginV2(),
  claude: async () => new (await import("../plugins/claude/claude-plugin-v2.ts")).ClaudePluginV2(),
  "codex-local": async () =>
    new (await import("../plugins/codex-local/codex-local-plugin-v2.ts")).CodexLocalPluginV2(),
  "claude-code-local": async () =>
    new (
      await import("../plugins/claude-code-local/claude-code-local-plugin-v2.ts")
    ).ClaudeCodeLocalPluginV2(),
  "roam-research": async () =>
    new (await import("../plugins/roam-research/roam-research-plugin-v2.ts")).RoamResearchPluginV2(),
  readwise: async () => new (await import("../plugins/readwise/readwise-plugin-v2.ts")).ReadwisePluginV2(),
  raindrop: async () => new (await import("../plugins/raindrop/raindrop-plugin-v2.ts")).RaindropPluginV2(),
  word: async () => new (await import("../plugins/word/word-plugin-v2.ts")).WordPluginV2(),
  pdf: async () => new (await import("../plugins/pdf/pdf-plugin-v2.ts")).PdfPluginV2(),
  "vcf-contacts": async () =>
    new (await import("../plugins/vcf-contacts/vcf-contacts-plugin-v2.ts")).VcfContactsPluginV2(),
  "apple-contacts-archive": async () =>
    new (
      await import("../plugins/apple-contacts-archive/apple-contacts-archive-plugin-v2.ts")
    ).AppleContactsArchivePluginV2(),
  "ics-calendar": async () =>
    new (await import("../plugins/ics-calendar/ics-calendar-plugin-v2.ts")).IcsCalendarPluginV2(),
  markdown: async () => new (await import("../plugins/markdown/markdown-plugin-v2.ts")).MarkdownPluginV2(),
  evernote: async () => new (await import("../plugins/evernote/evernote-plugin-v2.ts")).EvernotePluginV2(),
  filesystem: async () =>
    new (await import("../plugins/filesystem/filesystem-plugin-v2.ts")).FilesystemPluginV2(),
  otter: async () => new (await import("../plugins/otter/otter-plugin-v2.ts")).OtterPluginV2(),
  "otter-docx": async () =>
    new (await import("../plugins/otter-docx/otter-docx-plugin-v2.ts")).OtterDocxPluginV2(),
  "x-twitter": async () =>
    new (await import("../plugins/x-twitter/x-twitter-plugin-v2.ts")).XTwitterPluginV2(),
  telegram: async () => new (await import("../plugins/telegram/telegram-plugin-v2.ts")).TelegramPluginV2(),
  imessage: async () => new (await import("../plugins/imessage/imessage-plugin-v2.ts")).IMessagePluginV2(),
  // The readers of mail files lie one folder deeper than the others, below `mail`, which their ids
  // don't show.
  mbox: async () => new (await import("../plugins/mail/mbox/mbox-plugin-v2.ts")).MboxPluginV2(),
  "outlook-pst": async () =>
    new (await import("../plugins/mail/pst/outlook-pst-plugin-v2.ts")).OutlookPstPluginV2(),
  "apple-notes": async () =>
    new (await import("../plugins/apple-notes/apple-notes-plugin-v2.ts")).AppleNotesPluginV2(),
};
