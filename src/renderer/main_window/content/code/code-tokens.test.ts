/*
 * Checks the two steps from highlighted markup to drawable pieces: reading it must give back the
 * code unchanged, and cutting it at search matches must keep each colour. The first test uses the
 * real highlighter, the second tokens written by hand.
 */
import hljs from "highlight.js/lib/core";
import javascript from "highlight.js/lib/languages/javascript";
import { expect, it } from "vitest";
import { markTokens, readTokens } from "./code-tokens.ts";

hljs.registerLanguage("javascript", javascript);

it("keeps the code exactly, with the colours of its innermost parts", () => {
  // Quotes, angle brackets and ampersands get escaped by the highlighter. The entity in the last
  // comment is itself code, so exactly one level of escaping may be undone.
  const code = `const a = "<b class=\\"x\\">" + (n && "y"); // &amp;\n`;
  const tokens = readTokens(hljs.highlight(code, { language: "javascript" }).value);
  expect(tokens.map(({ text }) => text).join("")).toBe(code);
  expect(tokens.find(({ text }) => text === "const")?.scope).toBe("hljs-keyword");
  expect(tokens.find(({ text }) => text === '"y"')?.scope).toBe("hljs-string");
});

it("marks matches that begin in one token and end in another", () => {
  const tokens = [
    { text: "let", scope: "keyword" },
    { text: " ab", scope: "" },
  ];
  const pieces = [
    { text: "l", isMatch: false },
    { text: "et a", isMatch: true },
    { text: "b", isMatch: false },
  ];
  // The match "et a" covers parts of both tokens, so it comes out as two pieces, each with its own
  // colour.
  expect(markTokens(tokens, pieces)).toEqual([
    { text: "l", scope: "keyword", isMatch: false },
    { text: "et", scope: "keyword", isMatch: true },
    { text: " a", scope: "", isMatch: true },
    { text: "b", scope: "", isMatch: false },
  ]);
});
