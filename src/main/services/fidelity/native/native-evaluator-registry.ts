/*
 * Gathers the evaluators in one list and finds the one for a datasource by its name. An evaluator
 * takes part only when it is both imported and listed here; one that is missing from the list is
 * not found, even if its contract exists. The modules for contacts, iMessage and Otter give two
 * entries each, and both have to be listed.
 */
import { APPLE_NOTES_EVALUATOR } from "./contracts/apple-notes.ts";
import { CHATGPT_EVALUATOR } from "./contracts/chatgpt.ts";
import { CHROMIUM_BOOKMARKS_EVALUATOR } from "./contracts/chromium-bookmarks.ts";
import { CLAUDE_EVALUATOR } from "./contracts/claude.ts";
import { APPLE_CONTACTS_EVALUATOR, VCF_CONTACTS_EVALUATOR } from "./contracts/contacts.ts";
import { CSV_EVALUATOR } from "./contracts/csv.ts";
import { EVERNOTE_EVALUATOR } from "./contracts/evernote.ts";
import { FILESYSTEM_EVALUATOR } from "./contracts/filesystem.ts";
import { ICS_CALENDAR_EVALUATOR } from "./contracts/ics-calendar.ts";
import { IMESSAGE_EVALUATOR, IMESSAGE_WINDOWS_EVALUATOR } from "./contracts/imessage.ts";
import { MARKDOWN_EVALUATOR } from "./contracts/markdown.ts";
import { MBOX_EVALUATOR } from "./contracts/mbox.ts";
import { OBSIDIAN_EVALUATOR } from "./contracts/obsidian.ts";
import { OTTER_DOCX_EVALUATOR, OTTER_EVALUATOR } from "./contracts/otter.ts";
import { OUTLOOK_PST_EVALUATOR } from "./contracts/outlook-pst.ts";
import { PDF_EVALUATOR } from "./contracts/pdf.ts";
import { READWISE_EVALUATOR } from "./contracts/readwise.ts";
import { ROAM_RESEARCH_EVALUATOR } from "./contracts/roam-research.ts";
import { TELEGRAM_EVALUATOR } from "./contracts/telegram.ts";
import { WORD_EVALUATOR } from "./contracts/word.ts";
import { X_TWITTER_EVALUATOR } from "./contracts/x-twitter.ts";
import type { NativeEvaluatorRegistryEntry } from "./native-evaluator-definition.ts";

/** The datasources whose imports are graded by what their importers counted. */
export const NATIVE_EVALUATOR_REGISTRY: readonly NativeEvaluatorRegistryEntry[] = [
  APPLE_CONTACTS_EVALUATOR,
  APPLE_NOTES_EVALUATOR,
  CHATGPT_EVALUATOR,
  CLAUDE_EVALUATOR,
  CHROMIUM_BOOKMARKS_EVALUATOR,
  IMESSAGE_EVALUATOR,
  IMESSAGE_WINDOWS_EVALUATOR,
  ICS_CALENDAR_EVALUATOR,
  TELEGRAM_EVALUATOR,
  MBOX_EVALUATOR,
  X_TWITTER_EVALUATOR,
  OUTLOOK_PST_EVALUATOR,
  EVERNOTE_EVALUATOR,
  CSV_EVALUATOR,
  ROAM_RESEARCH_EVALUATOR,
  MARKDOWN_EVALUATOR,
  OBSIDIAN_EVALUATOR,
  OTTER_EVALUATOR,
  OTTER_DOCX_EVALUATOR,
  FILESYSTEM_EVALUATOR,
  PDF_EVALUATOR,
  READWISE_EVALUATOR,
  WORD_EVALUATOR,
  VCF_CONTACTS_EVALUATOR,
];

/**
 * Compares the names exactly, so "Mbox" would not find an entry named "mbox". The first match
 * wins, which means that a second entry with the same `datasourceName` would never be reached.
 * Without a match the result is `undefined`, and the caller must deal with it.
 */
export const findNativeEvaluator = (datasourceName: string): NativeEvaluatorRegistryEntry | undefined =>
  NATIVE_EVALUATOR_REGISTRY.find((entry) => entry.datasourceName === datasourceName);
