/*
 * Checks which name a source gets from what was found, and how a pasted path is freed of quotes,
 * blanks and the form of an address.
 */
import { expect, it } from "vitest";
import { findImporter } from "./importers.ts";
import { cleanPath, type FoundExport, nameOfSource } from "./recognise-export.ts";

it.each<[string, Partial<FoundExport>, string, string]>([
  ["a folder of notes", { name: "Diary", isDirectory: true }, "markdown", "Diary"],
  ["an archive of notes", { name: "Diary.zip", isPacked: true }, "markdown", "Diary"],
  ["a packed graph", { name: "Roam-Export-17.zip", isPacked: true }, "roam-research", "Roam Research"],
  ["a folder of documents", { name: "a.pdf", folderName: "Letters" }, "pdf", "Letters"],
  ["a single note", { name: "a.md" }, "markdown", "Markdown"],
  ["an export", { name: "a7f3-2024", isDirectory: true }, "chatgpt", "ChatGPT"],
])("names %s as its owner would", (_what, found, kind, name) => {
  expect(nameOfSource(found as FoundExport, findImporter(kind)!)).toBe(name);
});

// The slash before a drive letter goes, but the one that starts "/home" stays. In the last case
// "%" begins no valid escape, so decoding throws and the text comes back as it was pasted.
it.each([
  [' "/home/a b" ', "/home/a b"],
  ["file:///home/a%20b", "/home/a b"],
  ["file:///C:/Exports", "C:/Exports"],
  ["file:///100%", "file:///100%"],
])("takes the path out of %s", (pasted, path) => expect(cleanPath(pasted)).toBe(path));
