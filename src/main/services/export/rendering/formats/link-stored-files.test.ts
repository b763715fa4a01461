/*
 * Checks that links to a stored file lead into the resources folder, in the text and in the source
 * of a callout, while other links stay.
 */
import { expect, it } from "vitest";
import { linkFilesOfRow } from "./link-stored-files.ts";

const FILE = `${"a".repeat(64)}.png`;
const METADATA = {
  component_entities: [{ entity_properties: { asset_uri: "a b.png", resource_uri: `res://${FILE}` } }],
  definitions: ["[sea]: <a b.png>"],
};

// "Sea" finds the definition of "sea", as names are compared in lower case. Neither z.md nor [x]
// belongs to a known file.
it.each([
  ["![x](<a b.png>) [y](z.md)", `![x](resources/${FILE}) [y](z.md)`],
  ["![x][Sea] and [sea], not [x]", `![x](resources/${FILE}) and [sea](resources/${FILE}), not [x]`],
  ['<img alt="x" src="a b.png">', `<img alt="x" src="resources/${FILE}">`],
])("has %j show the file where the export puts it", (written, linked) => {
  const link = (metadata: object, content = written) =>
    linkFilesOfRow({ content, metadata: JSON.stringify(metadata) }, { path: "Home.md" });
  expect(link(METADATA).content).toBe(linked);
  const callout = link({ ...METADATA, blockType: "callout", rawContent: `> [!note]\n> ${written}` }, "x");
  expect(JSON.parse(callout.metadata)).toMatchObject({ rawContent: `> [!note]\n> ${linked}` });
});
