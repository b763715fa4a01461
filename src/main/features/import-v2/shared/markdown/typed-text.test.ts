/*
 * Checks how `cutTypedText` cuts unformatted text: at blank lines and fences, by size where a text
 * is long, and without loss of lines or words.
 */
import { expect, it } from "vitest";
import { cutTypedText } from "./typed-text.ts";

it("cuts a text at blank lines and around its code, and leaves each line as it is", () => {
  const text = "  1) one\n  * two\n\n\n# three\n```py\nif x:\n\n  y\n```\nfour\n~~~\nfive";
  expect(cutTypedText(text)).toEqual([
    { text: "  1) one\n  * two", language: null, isApart: false },
    { text: "# three", language: null, isApart: true },
    { text: "```py\nif x:\n\n  y\n```", language: "py", isApart: false },
    { text: "four", language: null, isApart: false },
    { text: "~~~\nfive", language: "", isApart: false },
  ]);
});

it("takes the paragraphs of a long text together, cuts endless ones, and loses nothing", () => {
  // These are 2,400,000 characters, and a 2000th of them is 1200, so a blank line ends a part only
  // that far behind its start. The run without blank lines is cut by the limit of 20,000.
  const log = "12:00 INFO one\n12:01 INFO two\n\n".repeat(50_000) + "12:02 INFO three\n".repeat(50_000);
  const parts = cutTypedText(log);
  expect(parts.length).toBeLessThan(2100);
  expect(Math.max(...parts.map(({ text }) => text.length))).toBeLessThan(21_000);
  const joined = parts.map(({ text, isApart }) => (isApart ? `\n\n${text}` : `\n${text}`)).join("");
  expect(joined.trim()).toBe(log.trim());
});

it("cuts a line only when no window could show it", () => {
  const line = "word ".repeat(100_000).trim();
  expect(cutTypedText(`a\n${line}`).map(({ text }) => text.length)).toEqual([1, line.length]);
  // One line of 2,500,000 characters gives pieces of up to 20,000, cut at blanks, until its end is
  // less than 1,000,000 away.
  const parts = cutTypedText(`\`\`\`\n${"word ".repeat(500_000)}\n\`\`\``);
  expect(parts.length).toBeGreaterThan(50);
  expect(parts.every(({ text }) => text.length <= 1_000_000)).toBe(true);
  expect(parts.flatMap(({ text }) => text.split(/\s+/)).filter((word) => word === "word")).toHaveLength(
    500_000,
  );
});
