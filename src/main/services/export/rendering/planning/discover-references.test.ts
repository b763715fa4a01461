/*
 * Checks that a wikilink naming an attached file yields no page reference, while links to pages
 * are kept, even from inside a table cell.
 */
import { expect, it } from "vitest";
import { discoverReferences } from "./discover-references.ts";

it("takes no file for a page that is missing", () => {
  const file = { resource_uri: `res://${"a".repeat(64)}.png`, filename: "sea.png", asset_uri: "sea.png" };
  const metadata = JSON.stringify({ component_entities: [{ entity_properties: file }] });
  const references = discoverReferences({ _id: 1, content: "![[sea.png|300]] [[Kyoto]]", metadata });
  expect(references.map(({ target_block_uid }) => target_block_uid)).toEqual(["Kyoto"]);
});

// The backslash that shields the bar in a table must not end up in the target.
it("knows the page that a link in a table leads to", () => {
  const references = discoverReferences({ _id: 1, content: "| [[Kyoto\\|the city]] |", metadata: null });
  expect(references).toMatchObject([{ target_block_uid: "Kyoto" }]);
});
