import { type ImporterWarning, isAboutMemory } from "../../../../shared/imports/evaluation-report.ts";
import { countOf } from "../formats/numbers.ts";
import { type DocumentTrouble, recogniseDocumentTrouble } from "../problems/explain-document-trouble.ts";
import type { Finding } from "./finding.ts";

const UNREADABLE: DocumentTrouble = { one: "could not be read", many: "could not be read", remedy: "" };
const TOO_LARGE: DocumentTrouble = {
  one: "is too large to be read",
  many: "are too large to be read",
  remedy: "",
};
const TOO_MANY_ROWS: DocumentTrouble = {
  one: "has too many rows for them to be listed with the folder",
  many: "have too many rows for them to be listed with the folder",
  remedy: "",
};

/** Behind documents of the same name stands their folder: "bill.pdf (May)". */
const PDF = /^(.+?\.pdf(?: \(.+?\))?): /s;
const WORD = /^[^:]+: (.+?\.docx?) \(/s;
const IN_FOLDER = /^[^']+'(.+)'[^']+$/s;
const CALENDAR = /^[^:]+: (.+)$/s;

/** Warnings about one document each, and how they name it. Where no trouble is set, their words tell it. */
const OF_DOCUMENTS: Readonly<Record<string, readonly [name: RegExp, trouble?: DocumentTrouble]>> = {
  PDF_TEXT_LAYER_MISSING: [PDF],
  PDF_PARSE_FAILED: [PDF],
  PDF_READ_FAILED: [PDF, UNREADABLE],
  PDF_SIZE_LIMIT_EXCEEDED: [PDF, TOO_LARGE],
  WORD_PARSE_ERROR: [WORD],
  ICS_FILE_READ_ERROR: [CALENDAR, UNREADABLE],
  BLOCKIFY_FAILED: [IN_FOLDER],
  BLOCKIFY_SKIPPED: [IN_FOLDER],
  BLOCKIFY_SKIPPED_OVER_BUDGET: [IN_FOLDER, TOO_LARGE],
};

/** Nothing that a person could do anything about. */
const FOR_LOGS: ReadonlySet<string> = new Set(["VOLUME_IDENTITY_UNKNOWN"]);

/** As people want it. */
const NO_FLAWS: ReadonlySet<string> = new Set(["MBOX_DELETED_LEFT_OUT"]);

const DAMAGED_BOOKMARKS = (): Finding => ({
  text: "One of the browser’s files with bookmarks is damaged, and could not be read this time.",
  isFlaw: true,
});

const OTHERS: Readonly<Record<string, (count: number) => Finding>> = {
  CHROMIUM_BOOKMARKS_MALFORMED_JSON: DAMAGED_BOOKMARKS,
  CHROMIUM_BOOKMARKS_INVALID_BOOKMARK_DOCUMENT: DAMAGED_BOOKMARKS,
  CHROMIUM_BOOKMARKS_MISSING_ROOTS: DAMAGED_BOOKMARKS,
  DUPLICATE_FILENAMES: (count) => ({
    text: `${countOf(count, "name")} ${count === 1 ? "belongs" : "belong"} to several notes. Their titles tell them apart.`,
    isFlaw: false,
  }),
  PDF_NON_PDF_FILES_SKIPPED: (count) => ({
    text: `${countOf(count, "chosen file")} ${count === 1 ? "is no PDF document and was" : "are no PDF documents and were"} left out.`,
    isFlaw: true,
  }),
};

/** The document that a warning is about, and what is wrong with it. Nothing for other warnings. */
export function findDocumentTrouble({ code, message, cause = "" }: ImporterWarning) {
  const [pattern, known] = OF_DOCUMENTS[code] ?? [];
  const [start = "", name] = pattern?.exec(message) ?? [];
  if (name === undefined) return undefined;
  if (known) return { name, trouble: known };
  // Of a table in a folder, nothing else can be meant.
  if (code === "BLOCKIFY_SKIPPED" && /\.csv$/i.test(name)) return { name, trouble: TOO_MANY_ROWS };
  const words = code === "BLOCKIFY_SKIPPED" ? "no extractable text" : message.slice(start.length) + cause;
  return { name, trouble: recogniseDocumentTrouble(words) ?? UNREADABLE };
}

/** The other warnings, most of which importers write for people. */
export function explainImporterWarning(warning: ImporterWarning): readonly Finding[] {
  const { code, message, count } = warning;
  // Older reports name what only concerns the computer.
  if (FOR_LOGS.has(code) || isAboutMemory(warning)) return [];
  const explain = OTHERS[code];
  if (explain) return [explain(Number(/\d+/.exec(message)?.[0]))];
  const sentence = /[.!?]$/.test(message) ? message : `${message}.`;
  return [{ text: count > 1 ? `${sentence} (${count} times)` : sentence, isFlaw: !NO_FLAWS.has(code) }];
}
