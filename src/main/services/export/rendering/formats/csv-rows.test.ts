/*
 * Checks that a flattened CSV row keeps the content of a block as it is, while transformed_content
 * says it in readable form or stays empty.
 */
import { expect, it } from "vitest";
import type { TransformedTreeRow } from "../../working-database/rows.ts";
import { toFlattenedCsvRow } from "./csv-rows.ts";

const lineOf = (kind: string, normalized: object) => ({
  shape: ["list", "item", "contact-detail", kind],
  normalized,
  processed_data: { blockType: "contact-detail" },
});

it.each([
  ["1985-04-12", lineOf("birthday", { date: "1985-04-12" }), "Birthday: 12 April 1985"],
  ["item1", lineOf("group", { group: "item1" }), ""],
  [
    "Choir",
    { entity: { type: "Event", properties: { startDate: "2024-03-05T00:00:00Z", is_all_day: true } } },
    "Choir\nWhen: Tue, 5 March 2024",
  ],
  ["Start: 2024-03-05T00:00:00Z", { processed_data: { blockType: "calendar-details" } }, ""],
  ["~~a~~", {}, "a"],
])("says in a table what %s is", (content, metadata, expected) => {
  // Taking out the tildes stands in for the transformation: "~~a~~" becomes "a", and the other
  // contents have none to lose.
  const row = {
    content,
    metadata: JSON.stringify(metadata),
    transformed_content: content.replaceAll("~", ""),
  };
  const written = toFlattenedCsvRow(row as TransformedTreeRow, { datasource: "mbox", datastoreGuid: "d" });
  // Compares these two columns only. Content has to stay raw even where the readable text is
  // empty, as for "item1".
  expect(written).toMatchObject({ content, transformed_content: expected });
});
