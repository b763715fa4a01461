import { expect, it } from "vitest";
import { normalizeMarkdown } from "./normalize-markdown.ts";

it.each([
  "------=_NextPart_000_0012_01C3",
  "--_000_ABC123_--",
  "--0000000000001234abcd5678ef",
  "--Apple-Mail-1-2",
  "--===============1234567890==",
  "\uFFFC\uFFFC",
])("takes %j out of a text", (line) => {
  const { content, sanitization } = normalizeMarkdown(`One\n\n${line}\n\nTwo`, { emailId: "7" });
  expect(content.split(/\n+/)).toEqual(["One", "Two"]);
  expect(sanitization.removedLines).toEqual([line]);
  expect(sanitization.warnings).toEqual([
    `[email 7] Removed MIME/placeholder artifact from markdown: ${line}`,
  ]);
});

it.each([
  "-- \nAnn",
  "--- 2024 ---",
  "--verbose --port=80",
  "--dry-run",
  "----------------",
  "a\n\n\n\n  b",
  "a \uFFFC b",
])("leaves %j alone", (text) => {
  expect(normalizeMarkdown(text)).toMatchObject({ content: text, sanitization: { removedLines: [] } });
});

it("reads a paragraph with endless marks of blocks once", () => {
  expect(normalizeMarkdown(`${"\uFFFC".repeat(1_000_000)}a\uFFFC`).content).toBe("a\uFFFC");
});
