/*
 * Writes awkward texts into a temporary vault and checks that the SQL in the `block_text` view
 * yields exactly what `comparedText` does. It then changes and deletes rows and has SQLite compare
 * the index with the view.
 */
import { expect, it } from "vitest";
import { comparedText, SIGNS_ALIKE } from "../../../../../shared/search/compared-text.ts";
import { addRow, tempVault } from "../testing/temp-vault.ts";

/**
 * NUL is left out, as `comparedSql` doesn't replace it either.
 */
const SIGNS = [...Object.values(SIGNS_ALIKE).join("").replace("\0", ""), " ", "-", "'", "a", "ü", "…", "😀"];

it("holds texts in the form in which searches compare them, whoever changes them", () => {
  const vault = tempVault();
  addRow(vault, "datastore", { _id: 1, datasource: addRow(vault, "datasource", {}) });
  // Every sign meets every other and itself, also beside a literal asterisk, which the SQL uses as
  // its own mark while it joins blanks.
  const texts = SIGNS.flatMap((one) => SIGNS.map((other) => `a${one}${other} ${one}*b${other}`));
  vault.transaction(() => {
    for (const text of texts) addRow(vault, "block", { datastore: 1, content: text, property_text: text });
  });

  const indexed = vault.all<{ content: string; property_text: string }>("SELECT * FROM block_text");

  expect(indexed.map(({ content }) => content)).toEqual(texts.map(comparedText));
  // Lines are compared one by one, since the view keeps the line breaks of properties.
  expect(indexed.map((row) => row.property_text)).toEqual(
    texts.map((text) => text.split("\n").map(comparedText).join("\n")),
  );
  // A third of the rows goes through the update trigger and a third through the delete trigger;
  // the rest stays as inserted.
  vault.run("UPDATE block SET content = property_text || '\u2011b', searched_text = '*' WHERE _id % 3 = 0");
  vault.run("DELETE FROM block WHERE _id % 3 = 1");
  // With rank 1, FTS5 also checks the index against its content view, and the statement fails
  // where a trigger removed other text than was indexed.
  vault.run("INSERT INTO fts_block(fts_block, rank) VALUES ('integrity-check', 1)");
});
