/*
 * Pins down which names `safeFileName` makes of difficult titles, and how `UniqueFileNames`
 * numbers clashing ones.
 */
import { expect, it } from "vitest";
import { safeFileName } from "./safe-file-name.ts";
import { UniqueFileNames } from "./unique-file-names.ts";

// "书" takes three bytes, so 79 of them and ".md" fill the 240 bytes exactly.
it.each([
  ["Notes of May", "Notes of May.md"],
  ["../../etc/passwd", "_.-..-etc-passwd.md"],
  ["a:b?\n", "a-b--.md"],
  ["invoice\u202Efdp", "invoicefdp.md"],
  ["con", "_con.md"],
  ["Aux.2024", "_Aux.2024.md"],
  ["console", "console.md"],
  ["to be continued... ", "to be continued.md"],
  ["..", ""],
  ["书".repeat(100), `${"书".repeat(79)}.md`],
])("names the file of %j so that every system takes it", (title, name) => {
  expect(safeFileName(title, ".md")).toBe(name);
});

it("gives names that differ on every system", () => {
  const names = new UniqueFileNames();
  const wanted = ["plan.md", "Plan.md", "plan-2.md", "PLAN.md", "Caf\u00e9", "Cafe\u0301"];
  // "PLAN.md" gets 3, because "Plan-2.md" has moved the counter on.
  expect(wanted.map((name) => names.take(name))).toEqual([
    "plan.md",
    "Plan-2.md",
    "plan-2-2.md",
    "PLAN-3.md",
    "Caf\u00e9",
    "Cafe\u0301-2",
  ]);
});
