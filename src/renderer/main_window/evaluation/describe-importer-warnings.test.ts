/*
 * Checks how warnings of importers become sentences: what each code and message is taken to mean,
 * which warnings are joined and which are dropped. The texts are matched by their beginnings or by
 * the names in them, so that most of the wording can change freely.
 */
import { expect, it } from "vitest";
import type { ImporterWarning } from "../../../../shared/imports/evaluation-report.ts";
import { describeImporterWarnings } from "./describe-importer-warnings.ts";

/**
 * Fills in a count of 1 unless the warning brings its own, and returns the bare texts.
 */
const tell = (...warnings: (Pick<ImporterWarning, "code" | "message"> & Partial<ImporterWarning>)[]) =>
  describeImporterWarnings({
    importerWarnings: warnings.map((warning) => ({ count: 1, ...warning })),
  } as never).map(({ text }) => text);

// The names are chosen to mislead: "password.pdf" is damaged, not locked, "a.pdf (May)" has
// brackets, and "it's.pdf" holds the same quote mark that encloses it in the message. For
// BLOCKIFY_FAILED the trouble is told by the cause, not by the message.
it.each([
  ["PDF_PARSE_FAILED", "a.pdf: No password given", undefined, /^“a.pdf” is protected by a password\. /],
  ["PDF_PARSE_FAILED", "password.pdf: Invalid PDF structure.", undefined, /^“password.pdf” is damaged/],
  ["PDF_TEXT_LAYER_MISSING", "a.pdf: PDF has no extractable text layer", undefined, /^“a.pdf” is scanned/],
  ["PDF_PARSE_FAILED", "a.pdf (May): No password given", undefined, /^“a.pdf \(May\)” is protected/],
  ["BLOCKIFY_FAILED", "Failed to blockify 'it's.pdf'; imported.", "No password given", /^“it's.pdf” is prot/],
  ["BLOCKIFY_SKIPPED", "Inline blockification of 'a.csv' produced no blocks.", undefined, /too many rows/],
  [
    "ICS_FILE_READ_ERROR",
    "Failed to read or parse ICS file: a.ics",
    undefined,
    /^“a.ics” could not be read\.$/,
  ],
  ["OTHER", "One page is odd", undefined, /^One page is odd\.$/],
])("says for people what %s means by “%s”", (code, message, cause, told) => {
  expect(tell({ code, message, ...(cause && { cause }) })).toEqual([expect.stringMatching(told)]);
});

it("names documents with the same trouble together, and keeps to itself what nobody can change", () => {
  const locked = (name: string) => ({ code: "PDF_PARSE_FAILED", message: `${name}: No password given` });
  // Warnings with these codes must leave no finding, even when they stand between two that are
  // joined.
  const forLogs = ["VOLUME_IDENTITY_UNKNOWN", "MEMORY_TELEMETRY_PARTIAL", "import.memory.rss_delta.warning"];
  const told = tell(locked("a.pdf"), ...forLogs.map((code) => ({ code, message: "?" })), locked("b.pdf"));
  expect(told).toEqual([expect.stringMatching(/^“a.pdf” and “b.pdf” are protected/)]);
});

it("names all entries that failed", () => {
  const failed = (entry: string) => ({
    code: "ENTRY_FAILED",
    message: `The contact “${entry}” could not be imported.`,
  });
  const odd = { code: "ODD", message: "The file “a.vcf” breaks off." };
  // A single failed entry keeps its message word for word.
  expect(tell(failed("Ann"), odd)).toEqual([failed("Ann").message, odd.message]);
  // More names than the findings that are shown at most, to prove that this limit doesn't cut the
  // names within one sentence.
  const names = Array.from({ length: 12 }, (_, index) => `Ann ${index}`);
  const [all, ...others] = tell(...names.map(failed), odd);
  for (const name of names) expect(all).toContain(`“${name}”`);
  expect(others).toEqual([odd.message]);
});
