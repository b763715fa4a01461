/*
 * Checks the shortcut for one-phrase searches against FTS5 itself: both search the same few texts
 * and must agree on ids, order and ranks. A second test pins down which expressions the shortcut
 * has to decline.
 */
import { expect, it } from "vitest";
import { comparedText } from "../../../../../shared/search/compared-text.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { findRarePhrase, rankPhrase } from "./phrase-matches.ts";
import type { RankedBlock } from "./text-ranking.ts";

/**
 * "harb our harbo bour" holds every three-letter piece of "harbour" but not the word, so finding
 * the pieces is not enough. "anana" stands in "bananananas" three times if overlaps count, and
 * once if they do not.
 */
const TEXTS = [
  ["The harbour, the old HARBOUR and the new harbour", ""],
  ["A harbour", "harbour\nHarbour"],
  ["harb our harbo bour", ""],
  ["bananananas", ""],
  ["a+b (c) [d] $1.00 ^x|y {2} \\n?*", ""],
  ["a\0bcd\u{1f600} mil\u212A and \u017Fugar", "🚢 harbour 🚢"],
  ["Milk and sugar, more milk", ""],
  ["", ""],
  ...Array.from({ length: 9 }, (_, index) => ["many ".repeat(index + 1), ""]),
] as const;

function fillVault(): QueryConnection {
  const vault = tempVault();
  addRow(vault, "datasource", { _id: 1 });
  addRow(vault, "datastore", { _id: 1, datasource: 1 });
  const json = { id_path: "[]", annotations_blocks: "", annotations_marks: "" };
  for (const [content, property_text] of TEXTS) {
    addRow(vault, "block", { datastore: 1, container: null, root_id: null, ...json, content, property_text });
  }
  return vault;
}

it("finds and ranks what FTS5 does", () => {
  const vault = fillVault();
  const phrases = ["harbour", "Harbour", "anana", "nana", "a+b (c) [d] $1.00 ^x|y {2} \\n?*", "abcd", "milk"];
  for (const phrase of [...phrases, "sugar", "many", "nothing", "and sugar"]) {
    const expression = `"${comparedText(phrase)}"`;
    const expected = vault.all<RankedBlock>(
      "SELECT rowid AS _id, rank FROM fts_block WHERE fts_block MATCH ? ORDER BY +rank, rowid",
      expression,
    );
    // Both sides calculate with floating-point numbers, whose last digits may differ.
    const matches = expected.map(({ _id, rank }) => ({ _id, rank: expect.closeTo(rank, 12) }));
    const search = { expression, scope: undefined };
    expect(findRarePhrase(vault, search), phrase).toEqual(matches);
    // Without the first match there are fewer ids than matches, so the ranks only agree if the
    // count comes from the last argument.
    const some = expected.slice(1).map(({ _id }) => _id);
    expect(rankPhrase(vault, search, some, expected.length), phrase).toEqual(matches.slice(1));
  }
});

// In turn: a phrase of a single three-letter piece, a prefix search, two phrases, and letters
// beyond ASCII.
it.each(['"kaj"', '"harbour"*', '"harbour" "milk"', '"größe"'])("leaves %s to FTS5", (expression) => {
  expect(findRarePhrase(fillVault(), { expression, scope: undefined })).toBeUndefined();
});
